// What the IP limit needs to know about clients and their inbounds.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "db/handle.h"

namespace store {

// Whether any client has an IP limit.
Result<bool> HasLimitIp(db::Handle& handle);

struct IpLimit {
  std::int64_t Addresses = 0;  // 0 or below is unlimited
  std::int64_t InboundId = 0;  // the lowest among the client's inbounds
  bool IsInboundEnabled = false;
};

using IpLimits = std::unordered_map<std::string, IpLimit>;  // by email

// Omits emails that are on no inbound. A client with an entry but without an attachment is found too, at the
// cost of parsing all settings once. That search leaves out the emails in `knownGone`.
Result<IpLimits> FindIpLimits(db::Handle& handle, const std::vector<std::string>& emails,
                              const std::unordered_set<std::string>& knownGone);

// Returns those of the emails whose traffic row is disabled, or all if the inbound is disabled or gone.
Result<std::vector<std::string>> DisabledOnInbound(db::Handle& handle, std::int64_t inboundId,
                                                   const std::vector<std::string>& emails);

}  // namespace store
