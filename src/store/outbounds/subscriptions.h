// The rows of outbound subscriptions. Lists are ordered by priority, then by id.
#pragma once

#include "model/outbound_subscription.h"
#include "store/writer.h"

namespace store {

Result<std::vector<OutboundSubscription>> ListOutboundSubscriptions(db::Handle& handle);

Result<std::vector<OutboundSubscription>> GetEnabledOutboundSubscriptions(db::Handle& handle);

// Fails with db::NotFound if there is no such subscription.
Result<OutboundSubscription> GetOutboundSubscription(db::Handle& handle, std::int64_t id);

// Returns the enabled subscriptions that were never fetched or not since their interval, as id and remark.
Result<std::vector<std::tuple<std::int64_t, std::string>>> GetDueOutboundSubscriptions(db::Handle& handle,
                                                                                       UnixMs now);

// Returns the first of "sub1-", "sub2-" and so on that no other subscription uses.
Result<std::string> NextDefaultSubPrefix(db::Handle& handle, std::int64_t exceptFor = 0);

// Adds the subscription at the end, with the next default prefix if it has none. Returns the whole row.
Result<OutboundSubscription> InsertOutboundSubscription(Write& write, OutboundSubscription subscription);

// Changes what the operator enters, and leaves the order and all that was fetched. Fails with db::NotFound if
// there is no such subscription.
Result<void> UpdateOutboundSubscription(Write& write, OutboundSubscription subscription);

// Succeeds if there is no such subscription.
Result<void> DeleteOutboundSubscription(Write& write, std::int64_t id);

enum class Toward { Start, End };

// Swaps the subscription with its neighbour, if it has one there.
Result<void> MoveOutboundSubscription(Write& write, std::int64_t id, Toward end);

// Stores the outcome of a fetch from `url`, which is the URL that the row had before. Returns false, and
// changes nothing, if the subscription was deleted or got another URL meanwhile.
Result<bool> StoreFetchedOutbounds(Write& write, const OutboundSubscription& fetched, const std::string& url);

// Like StoreFetchedOutbounds, for a fetch that failed.
Result<bool> StoreFetchError(Write& write, std::int64_t id, const std::string& url, const std::string& error);

}  // namespace store
