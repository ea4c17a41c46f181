// The operator's switch for enforcing the clients' IP limits through fail2ban.
#pragma once

#include "base/process/environment.h"

inline bool IsFail2BanEnabled(const Environment& environment) {
  return environment.Find("TOLVI_ENABLE_FAIL2BAN").value_or("true") == "true";
}
