// Counters of clients go back to zero.
//
// Whoever is reset may connect again by its traffic row. What masters and nodes told about it is forgotten.
#pragma once

#include "store/writer.h"

namespace store {

// The traffic of their groups stays what it was. Answers the number of rows.
Result<std::int64_t> ResetClientTraffics(Write& write, const std::vector<std::string>& emails);

// Of everybody, with the groups.
Result<std::int64_t> ResetAllClientTraffics(Write& write);

Result<std::vector<std::string>> EmailsWithTraffic(db::Handle& handle);

Result<void> StampTrafficReset(Write& write, const std::vector<std::int64_t>& inboundIds, UnixMs moment);
Result<void> StampTrafficResetOfAll(Write& write, UnixMs moment);

// Where clients stand in their traffic resets.
struct ClientResetCycle {
  std::string Email;
  std::int64_t TrafficResetDay = 0;
  bool Enable = false;
  std::int64_t Total = 0;  // bytes, 0 is unlimited
  std::int64_t Used = 0;

  bool Depleted() const { return Total > 0 && Used >= Total; }
};
Result<std::vector<ClientResetCycle>> GetClientsByTrafficReset(db::Handle& handle, const std::string& mode);

// The clients, or those among the emails, whom their quota switched off and not the operator. Ask before
// their counters are zeroed.
Result<std::vector<std::string>> QuotaDisabledEmails(db::Handle& handle);
Result<std::vector<std::string>> QuotaDisabledEmails(db::Handle& handle,
                                                     const std::vector<std::string>& emails);

}  // namespace store
