// The charge, through which all traffic reaches the counters, and which then enforces the limits:
//
//   first write:   counters of inbounds and clients, delayed starts
//   second write:  renew clients -> disable depleted clients -> disable depleted inbounds
//   afterwards:    the core (before the next write), the protocol servers, the nodes, the pages
//
// The charge sets the restart flag and notifies the pages itself. It never restarts the core and takes no
// inbound's or client's lock, so it may run while the core's configuration is built. A change that read an
// inbound before the charge wrote it is merged with that write; see InboundClients and InboundLocks.
//
// Thread-safe. Except for AddClientTraffic, never call it inside a write.
#pragma once

#include "base/tasks.h"
#include "changes/hooks.h"
#include "changes/inbound_locks.h"
#include "changes/traffic/former_emails.h"
#include "core/service.h"
#include "runtime/runtime.h"
#include "store/commit_watch.h"
#include "store/panel/settings.h"

namespace changes {

class TrafficBatch;

class Charge {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    const store::Settings& Settings;
    core::XrayService& Xray;
    runtime::Router& Router;
    InboundLocks& Locks;
  };
  Charge(Sources sources, Hooks hooks) : sources_(sources), hooks_(std::move(hooks)) {}

  struct Outcome {
    bool ClientsDisabled = false;
  };

  // Charges traffic that was counted outside the core, and enforces the limits; with empty lists it only does
  // that. Outbounds among `tags`, and unknown tags and clients, are ignored. A client is named by its
  // TuicTrafficID if that is set, otherwise by its Email.
  //
  // An error means that nothing was charged. A failure to enforce the limits is only logged, and the next
  // charge makes up for it. May wait a few seconds for nodes.
  Result<Outcome> AddTraffic(const std::vector<core::Traffic>& tags,
                             const std::vector<ClientTraffic>& clients);

  // Charges clients as part of the caller's write, for a caller that must record with it what was charged.
  // Enforces no limits. Make it the last step of the write.
  Result<void> AddClientTraffic(store::Write& write, const std::vector<ClientTraffic>& clients);

  // Like AddTraffic, for what has been read from the core and not booked yet, outbounds included. Failures
  // are logged, and their traffic is charged by the next call.
  void SettleTraffic();

  // Like SettleTraffic, but enforces no limits. Returns whether everything is booked.
  bool BookCoreTraffic();

  // Charges what the core counts for `from` to `to` from now on. Call it from Write::OnCommit of the rename.
  void FollowRename(const std::string& from, const std::string& to) { formerEmails_.NoteRename(from, to); }

  // Returns whether any charge has disabled clients or inbounds since the last call. Their connections are
  // still open.
  bool TakeClientsDisabled() { return clientsDisabled_.exchange(false); }

  // Returns whether any charge since the last call has switched more clients than the core can take one by
  // one. It has set the restart flag instead.
  bool TakeLeftToRebuild() { return leftToRebuild_.exchange(false); }

 private:
  Result<Outcome> run(const store::Writer::Work& count);
  Result<void> addTraffic(store::Write& write, const std::vector<core::Traffic>& tags,
                          const std::vector<ClientTraffic>& clients);
  Result<void> addUnbooked(store::Write& write);
  bool bookOutbounds();
  Result<void> enforceLimits(store::Write& write, TrafficBatch& batch);

  // The effects of a committed batch.
  void tellCore(const TrafficBatch& batch);
  void tellReaders(const TrafficBatch& batch) const;
  void tellProtocolServers(const TrafficBatch& batch) const;
  void tellNodes(const TrafficBatch& batch);
  void restartNodes(std::vector<std::int64_t> nodeIds);

  const Sources sources_;
  const Hooks hooks_;
  std::atomic<bool> clientsDisabled_ = false;
  std::atomic<bool> leftToRebuild_ = false;
  store::CommitWatch booking_;  // used in the writer's turn
  FormerEmails formerEmails_;  // used in the writer's turn
  Tasks nodeRestarts_;
};

}  // namespace changes
