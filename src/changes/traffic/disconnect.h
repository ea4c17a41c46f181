// Takes clients out of the running core for a moment, and ends what they have open from the addresses beyond
// their limit, so that these apps must log in again. Nothing stored changes. Thread-safe.
#pragma once

#include "changes/hooks.h"
#include "changes/inbound_locks.h"
#include "core/connections/connections.h"
#include "runtime/runtime.h"
#include "store/writer.h"

namespace changes {

class Disconnector {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    runtime::Router& Router;
    InboundLocks& Locks;

    // See LiveCore::EndConnections.
    std::function<std::vector<core::Unended>(std::vector<core::Leaver> clients)> EndConnections = [](auto) {
      return std::vector<core::Unended>();
    };
  };
  Disconnector(Sources sources, Hooks hooks) : sources_(sources), hooks_(std::move(hooks)) {}

  using Banned = std::map<std::string, std::vector<std::string>>;  // addresses by email

  // Removes the clients from the inbound and adds them back 100 ms later, except those that were disabled
  // meanwhile. Does nothing for a node's inbound. Logs its failures, and has the core catch up if a client
  // can't be added back within a second. Takes the inbound's lock.
  void DisconnectClientsTemporarily(std::int64_t inboundId, const Banned& clients);

 private:
  struct Absent {
    std::string Email;
    std::vector<std::string> Addresses;  // those beyond its limit
    json::object Account;
    std::string Failure = {};  // of the last attempt to add it back
  };
  Result<void> disconnect(std::int64_t inboundId, const Banned& clients);
  Result<std::vector<Absent>> remove(runtime::Runtime& core, const Inbound& inbound, const Banned& clients);
  void endConnections(const Inbound& inbound, const std::vector<Absent>& absent) const;
  void addBack(runtime::Runtime& core, const Inbound& inbound, std::vector<Absent>& absent);

  const Sources sources_;
  const Hooks hooks_;
};

}  // namespace changes
