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

// Whether a row of client_traffics is past its time or has used up its quota, also by what a master told
// lately. In SQL; binds the present and the oldest time at which a master counts (store/traffic/masters.h).
inline constexpr const char* DepletedCond =
    "((expiry_time > 0 AND expiry_time <= ?) OR (total > 0 AND up >= total - down) OR (total > 0 AND EXISTS ("
    "SELECT 1 FROM client_global_traffics AS told WHERE told.email = client_traffics.email "
    "AND told.updated_at >= ? AND told.up >= client_traffics.total - told.down)))";

// Those of the emails that are depleted.
Result<std::vector<std::string>> DepletedEmails(db::Handle& handle, const std::vector<std::string>& emails,
                                                UnixMs now);

// Clients that are over for good: by their own counters, and without a renewal.
Result<std::vector<std::string>> EmailsOverForGood(db::Handle& handle, UnixMs now);

}  // namespace store
