// What the IP limit needs to know about clients.
#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "db/handle.h"

namespace store {

// How many addresses a client may use at once, by email.
using IpLimits = std::unordered_map<std::string, std::int64_t>;

// Returns the clients that have a limit.
Result<IpLimits> GetIpLimits(db::Handle& handle);

// Returns those of the emails that belong to clients.
Result<std::unordered_set<std::string>> KnownEmails(db::Handle& handle,
                                                    const std::vector<std::string>& emails);

}  // namespace store
