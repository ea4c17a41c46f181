// Where clients stand in their traffic resets.
#pragma once

#include "store/writer.h"

namespace store {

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
