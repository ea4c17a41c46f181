// Copies clients from one inbound to another. A copy is a new client with its own email and credentials, and
// otherwise equals the original, including its subscription id.
#pragma once

#include "changes/client_locks.h"
#include "changes/clients/inbound_clients.h"

namespace changes {

struct CopyClientsResult {
  std::vector<std::string> Added;  // the emails of the copies
};

struct CopyRequest {
  std::int64_t From = 0;
  std::int64_t To = 0;
  std::vector<std::string> Emails;  // the clients to copy; empty for all
  std::string Flow;  // for the copies, if the target inbound supports a flow
};

// An original without a subscription id is given one first. Unlike the services of this folder, this function
// doesn't notify the pages.
Result<CopyClientsResult> CopyInboundClients(db::Database& database, InboundClients& inbounds,
                                             ClientLocks& locks, const CopyRequest& request);

}  // namespace changes
