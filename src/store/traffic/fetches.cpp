/*
 * Stamps fetch times into traffic rows, which it finds through the emails of the clients that have
 * each subscription id.
 */
#include "store/traffic/fetches.h"

namespace store {

Result<void> SetLastSubFetches(Write& write, const std::unordered_map<std::string, UnixMs>& timesBySubId) {
  for (const auto& [subId, time] : timesBySubId)
    TRY(
        write.Execute("UPDATE client_traffics SET last_sub_fetch = ? WHERE email IN (SELECT email FROM "
                      "clients WHERE sub_id = ?)",
                      time, subId));
  return {};
}

}  // namespace store
