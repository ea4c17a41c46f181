// Whoever has a subscription id gets the servers of all clients that have it, and to a Telegram account the
// panel's bot tells the links of all who have that.
#pragma once

#include "nodes/sync/report.h"
#include "nodes/sync/stored_node.h"

namespace nodes {

// Lets no client whom the node reports take the subscription id of somebody who isn't on that node: a hacked
// one could offer its server to strangers. He keeps the id that he has here, or gets a new one if he is new.
// Equal ids that are stored already stay. Returns the emails of the clients whose reported ids were changed.
// Also finds StrangersAccounts for `here`.
Result<std::set<std::string>> KeepSubIdsApart(db::Handle& handle, StoredNode& here,
                                              const std::vector<InboundRow*>& inbounds);

}  // namespace nodes
