// Copies clients of one inbound into another: new clients with credentials of their own, all else as the
// originals have it. Original and copy are served in the same subscription.
#pragma once

#include "changes/clients/inbound_clients.h"

namespace changes {

struct CopyClientsResult {
  std::vector<std::string> Added;  // their new emails
  std::vector<std::string> Errors;  // one for each client that could not be copied
};

struct CopyRequest {
  std::int64_t From = 0;
  std::int64_t To = 0;
  std::vector<std::string> Emails;  // none: all
  std::string Flow;  // of the copies, where the inbound can carry it
};

Result<CopyClientsResult> CopyInboundClients(db::Database& database, InboundClients& inbounds,
                                             const CopyRequest& request);

}  // namespace changes
