// Creates, updates, enables and deletes inbounds, with the rows that depend on them:
//
//   checks -> one write: the inbound, its clients, traffic rows and hosts -> the servers
//
// Before the write, an enabled inbound of this panel is tried on the core or the panel's own server. A
// refusal is returned at the end of the write, because the panel's own checks have clearer words for the
// faults that both find.
//
// A failure leaves every table as it was, and its text is meant for the operator. After the commit no error
// is returned: a node that was not reached stays dirty and is synchronized later, and what the core can't
// take live is owed to it. The operations notify the pages themselves, except for the traffic resets
// and SetFallbacks.
//
// Thread-safe. Must not be called with an inbound's lock held or inside a write.
#pragma once

#include "changes/hooks.h"
#include "changes/inbounds/draft.h"
#include "changes/inbounds/own_server.h"
#include "changes/locks.h"
#include "changes/sender.h"
#include "core/template/template.h"
#include "core/trial/trials.h"
#include "model/inbounds/inbound.h"
#include "net/served_certificates.h"
#include "runtime/runtime.h"
#include "store/clients/told_clients.h"
#include "store/directory/sync.h"
#include "store/inbounds/ports.h"
#include "store/inbounds/tags.h"

namespace changes {

struct BulkDelInboundReport {
  std::int64_t Id = 0;
  std::string Reason;

  static std::span<const Field> Fields();
};
struct BulkDelInboundResult {
  std::int64_t Deleted = 0;
  std::vector<BulkDelInboundReport> Skipped;

  static std::span<const Field> Fields();
};

inline constexpr ErrorKind StateChanged;

class Inbounds {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    const store::Settings& Settings;
    store::ClientTables& Tables;
    const core::Trials& Trials;
    runtime::Router& Router;
    InboundLocks& Locks;
    changes::ClientLocks& ClientLocks;
    net::ServedCertificates& Certificates;
    const ::Environment& Environment;

    // Returns what the host lacks to serve AmneziaWG inbounds in its kernel. May take 20 s.
    std::function<std::vector<std::string>()> KernelModeLacks = [] { return std::vector<std::string>(); };

    // Tells whether one of the panel's own servers holds a port.
    changes::HoldsPort HoldsPort = [](auto, auto) { return false; };

    // Returns the port of loopback through which the core reaches AmneziaWG outbounds.
    std::function<std::int64_t()> EgressPort = [] { return store::UsualAmneziaWGEgressPort; };
  };
  Inbounds(Sources sources, Hooks hooks, Clock clock)
      : sources_(sources), hooks_(std::move(hooks)), clock_(std::move(clock)) {}

  // Returns the inbound as stored. `inbound.ClientStats` may hold initial traffic rows for its clients. TLS
  // certificates that a master sends are not validated. `told` is what it says beside.
  Result<Inbound> AddInbound(Inbound inbound, Sender sender, const store::ToldClients& told = {});

  // Returns the inbound as stored. Its node, owner and counters never change; its clients and enabled state
  // change only if a master is the sender. Clients that a master takes off their last inbound are deleted
  // after a while. Fails with db::NotFound if there is no such inbound, and with StateChanged if `state` is
  // neither "" nor the inbound's runtime::StateOf: the sender doesn't know what it would overwrite.
  Result<Inbound> UpdateInbound(Inbound inbound, Sender sender, const std::string& state = "",
                                const store::ToldClients& told = {});

  // The inbound's clients stay in the directory; if a master deletes their last inbound, only for a while.
  // Idempotent: for an unknown id it deletes any leftover rows.
  Result<void> DelInbound(std::int64_t id, Sender sender = Sender::Panel);

  // Deletes each inbound in its own write. Those that fail are listed in the result.
  BulkDelInboundResult DelInbounds(const std::vector<std::int64_t>& ids);

  // Takes the clients who are out of traffic or expired, and won't be renewed, out of one inbound, or out of
  // all for nullopt. Unlike after BulkClients::DelDepleted, they stay in the directory with what they have
  // used, and an inbound that loses its last client is deleted. No route leads here.
  Result<void> DelDepletedClients(std::optional<std::int64_t> inboundId);

  Result<void> SetInboundEnable(std::int64_t id, bool enable);

  // Sets the inbound's position in subscriptions. 0 is stored as 1.
  Result<void> SetInboundSubSortIndex(std::int64_t id, std::int64_t index);

  // Resets the inbound's own counters, not its clients', here and on its node.
  Result<void> ResetInboundTraffic(std::int64_t id);

  // Like ResetInboundTraffic, for all inbounds and all nodes.
  Result<void> ResetAllTraffics();

  // Notices when a certificate of this panel's inbounds was renewed, or is now trusted by an authority or no
  // longer, and updates what subscriptions tell of it. If apps that know the new one would refuse the old
  // one, the core gets it first; otherwise the core reads the files within an hour.
  void FollowCertificates();

  // Has subscriptions tell of the certificates that the files hold now. Call it before a core starts: what it
  // reads is then the same, or newer, which FollowCertificates notices.
  void NoteCertificates();

  // Returns why a new certificate couldn't be followed the last time, or "".
  std::string CertificateTrouble() const { return certificateTrouble_.Get(); }

  // Replaces the inbound's fallbacks: the destinations of connections that are not its own.
  Result<void> SetFallbacks(std::int64_t id, std::vector<InboundFallback> fallbacks);

 private:
  // Values from the panel's settings, read before a write begins.
  struct Surroundings {
    store::BuiltInPorts Ports;
    store::ReservedTags Tags;
    std::vector<std::string> KernelModeLacks;  // only for an inbound that wants to go there
  };
  // The draft replaces `old` unless that is null.
  Result<Surroundings> readSurroundings(const Draft& draft, const Inbound* old) const;

  // Fails if the core or the panel's own server couldn't run with the draft, which replaces `old` unless that
  // is null. What was broken before may stay so. It takes seconds, so ask before the write, but heed the
  // answer after the write's own checks, which tell more clearly what is wrong.
  Result<void> tryToServe(Draft& draft, const Inbound* old) const;
  Result<void> tryServers(const core::Candidate& inbound, const core::Candidate* before) const;

  Result<void> insert(store::Write& write, Draft& draft, std::vector<Client> clients,
                      const Surroundings& surroundings);
  Result<void> start(std::int64_t id);

  Result<Inbound> update(Inbound wanted, Sender sender, const std::string& state,
                         const store::ToldClients& told, std::vector<std::int64_t>& parents);
  Result<void> complete(Draft& draft, const Inbound& old, const SettingsDocument& oldSettings,
                        Sender sender) const;
  Result<std::vector<Inbound>> replaceWithClients(store::Write& write, const Inbound& old,
                                                  const SettingsDocument& oldSettings, Draft& draft,
                                                  const Surroundings& surroundings);
  Result<void> replace(store::Write& write, const Inbound& old, const SettingsDocument& oldSettings,
                       Draft& draft, const Surroundings& surroundings);
  void applyUpdate(const Inbound& old, const Inbound& inbound);
  void applySpread(const std::vector<Inbound>& inbounds);
  void applyFallbacks(std::int64_t id);
  void applyFallbacksOf(const std::vector<std::int64_t>& parents);

  void noteCertificates(Inbound& inbound) const;
  Result<void> followCertificates(std::int64_t id);
  Result<void> replaceCertificates(const Inbound& before, const Inbound& now);

  using NodeAction = std::function<void()>;  // deletes the inbound on its node; empty if not needed
  Result<NodeAction> remove(std::int64_t id, Sender sender, std::vector<std::int64_t>& parents);
  Result<bool> erase(store::Write& write, const Inbound& inbound, std::vector<std::int64_t>& parents) const;
  void stop(const Inbound& inbound, runtime::Runtime* target);

  struct Depletion {
    std::vector<Inbound> Shortened;  // those that keep some of their clients
    std::vector<Inbound> Deleted;
    std::vector<std::int64_t> Parents;  // whose fallbacks led to deleted ones
  };
  Result<Depletion> takeOutDepleted(store::Write& write, const std::vector<std::int64_t>& ids) const;

  static constexpr int nodesAtOnce = 32;

  const Sources sources_;
  const Hooks hooks_;
  const Clock clock_;
  Guarded<std::set<std::int64_t>> unread_;  // see follow_certificates.cpp
  Guarded<std::string> certificateTrouble_;
};

}  // namespace changes
