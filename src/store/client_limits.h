// Limits and state of many clients at once, in the directory and in their traffic rows alike.
#pragma once

#include "store/writer.h"

namespace store {

struct ClientLimits {
  std::string Email;
  std::optional<UnixMs> ExpiryTime;  // absent: as it is
  std::optional<std::int64_t> Total;
};
Result<void> SetClientLimits(Write& write, const std::vector<ClientLimits>& clients);

Result<void> SetClientsEnabled(Write& write, const std::vector<std::string>& emails, bool enable);
Result<void> SetClientsAdTag(Write& write, const std::vector<std::string>& emails, const std::string& adTag);

// Whether a row of client_traffics has used up its quota, also by what a master told lately, or is past its
// time. In SQL, without values to bind.
std::string DepletedCond(UnixMs now);

// Those of the emails that are depleted.
Result<std::vector<std::string>> DepletedEmails(db::Handle& handle, const std::vector<std::string>& emails,
                                                UnixMs now);

// Clients that are over for good: by their own counters, and without a renewal.
Result<std::vector<std::string>> EmailsOverForGood(db::Handle& handle, UnixMs now);

}  // namespace store
