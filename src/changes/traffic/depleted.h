// Takes the clients that are depleted or expired for good out of inbounds. Unlike BulkClients::DelDepleted,
// it leaves them in the directory, and deletes the inbounds that lose their last client.
#pragma once

#include "changes/inbounds/inbounds.h"

namespace changes {

class DepletedClients {
 public:
  struct Sources {
    store::Writer& Writer;
    store::ClientTables& Tables;
    core::Template& Template;  // its routing rules forget the deleted inbounds
    runtime::Router& Router;
    changes::ClientLocks& ClientLocks;
  };
  DepletedClients(Sources sources, Hooks hooks) : sources_(sources), hooks_(std::move(hooks)) {}

  // Cleans one inbound, or all for nullopt, in one write, and deletes the traffic rows of those clients that
  // no inbound lists any more. Clients with a renewal rule stay. Failures after the commit are only logged.
  // Thread-safe.
  Result<void> DelDepletedClients(std::optional<std::int64_t> inboundId);

 private:
  struct Removal {
    std::vector<std::int64_t> Shortened;
    std::vector<Inbound> Deleted;
  };
  Result<Removal> remove(store::Write& write, std::optional<std::int64_t> inboundId);
  void forget(const Inbound& inbound);

  const Sources sources_;
  const Hooks hooks_;
};

}  // namespace changes
