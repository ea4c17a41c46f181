// Takes clients out of the running core for a moment, so that their apps must log in again. The core keeps
// open connections alive; only fail2ban ends those. Nothing stored changes. Thread-safe.
#pragma once

#include "changes/hooks.h"
#include "changes/inbound_locks.h"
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
  };
  Disconnector(Sources sources, Hooks hooks) : sources_(sources), hooks_(std::move(hooks)) {}

  // Removes the clients from the inbound and adds them back 100 ms later, except those that were disabled
  // meanwhile. Does nothing for a node's inbound. Logs its failures, and sets the restart flag if a client
  // can't be added back within a second. Takes the inbound's lock.
  void DisconnectClientsTemporarily(std::int64_t inboundId, const std::vector<std::string>& emails);

 private:
  struct Absent {
    std::string Email;
    json::object Account;
    std::string Failure = {};  // of the last attempt to add it back
  };
  Result<void> disconnect(std::int64_t inboundId, const std::vector<std::string>& emails);
  Result<std::vector<Absent>> remove(runtime::Runtime& core, const Inbound& inbound,
                                     const std::vector<std::string>& emails);
  void addBack(runtime::Runtime& core, const Inbound& inbound, std::vector<Absent>& absent);

  const Sources sources_;
  const Hooks hooks_;
};

}  // namespace changes
