// The charge adds what the core and the panel's own servers have counted to the rows, and enforces the limits
// of inbounds and clients. What nodes report is added with their reports (AddReportedTraffic in
// store/nodes/reports.h); the next charge compares that with the limits, too.
//
//   first write:   counters of inbounds and clients, delayed starts
//   second write:  renew clients -> resume and disable clients -> resume and disable inbounds
//   afterwards:    the core (before the next write), the protocol servers, the nodes, the pages
//
// The charge has the core catch up and notifies the pages itself. It never restarts the core and takes no
// inbound's or client's lock, so it may run while the core's configuration is built. A change that read an
// inbound before the charge wrote it is merged with that write; see InboundClients and InboundLocks.
//
// Thread-safe. Except for AddClientTraffic, never call it inside a write.
#pragma once

#include "changes/hooks.h"
#include "changes/locks.h"
#include "changes/traffic/uncharged.h"
#include "core/service.h"
#include "runtime/runtime.h"
#include "store/panel/settings.h"
#include "store/traffic/charge.h"

namespace changes {

class TrafficBatch;

class Charge {
 public:
  struct Sources {
    const ::Environment& Environment;
    db::Database& Database;
    store::Writer& Writer;
    const store::Settings& Settings;
    core::XrayService& Xray;
    runtime::Router& Router;
    InboundLocks& Locks;
  };
  Charge(Sources sources, Hooks hooks)
      : sources_(sources),
        hooks_(std::move(hooks)),
        uncharged_(sources.Xray.Counters(), sources.Environment,
                   [&database = sources.Database] { return database.Keep(); }) {}

  struct Outcome {
    bool ClientsDisabled = false;
  };

  // Charges traffic that was counted outside the core, and enforces the limits; with empty lists it only does
  // that. Outbounds among `tags`, and unknown tags and clients, are ignored. A client is named by its
  // TrafficID if that is set, otherwise by its Email.
  //
  // An error means that nothing was charged. A failure to enforce the limits is only logged, and the next
  // charge makes up for it. May wait a few seconds for nodes.
  Result<Outcome> AddTraffic(const std::vector<core::Traffic>& tags,
                             const std::vector<ClientTraffic>& clients);

  // See Hooks::EnforceLimits.
  void EnforceLimits();

  // Charges clients as part of the caller's write, for a caller that must record with it what was charged.
  // Enforces no limits. Make it the last step of the write.
  Result<void> AddClientTraffic(store::Write& write, const std::vector<ClientTraffic>& clients);

  // Takes what the panel's own servers have counted, to be charged with what the core has.
  void Take(core::CoreTraffic traffic) { uncharged_.Add(std::move(traffic)); }

  // Like AddTraffic, for all that is not booked yet, outbounds included. Returns whether that succeeded.
  // Failures are logged, and their traffic is charged by the next call, or by the next panel.
  bool SettleTraffic();

  // Like SettleTraffic, but enforces no limits.
  bool BookTraffic();

  // Books the last traffic, or leaves it to the next panel on disk. Fails if it is lost.
  Result<void> BookLastTraffic();

  // Drops what is counted and not charged yet, until the core is restarted. Call it when the clients' rows
  // have been replaced.
  void ForgetUncharged();

 private:
  Result<Outcome> run(const store::Writer::Work& count);
  Result<void> addUnbooked(store::Write& write);
  void addOutbounds(store::Write& write, std::vector<core::Traffic> tags);
  bool keepUnless(bool isBooked);
  Result<void> enforceLimits(store::Write& write, TrafficBatch& batch);

  // The effects of a committed batch.
  void tellCore(const TrafficBatch& batch);
  void tellReaders(const TrafficBatch& batch) const;
  void tellProtocolServers(const TrafficBatch& batch) const;
  void tellNodes(const TrafficBatch& batch);

  const Sources sources_;
  const Hooks hooks_;
  UnchargedTraffic uncharged_;
  std::atomic<std::chrono::steady_clock::time_point> mayKeepFrom_{};
};

}  // namespace changes
