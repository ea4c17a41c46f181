// What the fields of a client may hold. Checked before anything is stored.
#pragma once

#include "model/clients/client.h"

// All checks of a client that somebody creates or changes, in their order.
Result<void> ValidateClientFields(const Client& client);

// Those of the renewal alone, for clients that were stored by earlier versions.
Result<void> ValidateClientRenewal(const Client& client);
Result<void> ValidateClientResetMax(std::int64_t resetMax);
Result<void> ValidateClientTrafficReset(const std::string& mode, std::int64_t day);

// After the checks: no mode means "never", and days lie in 1 to 31.
void NormalizeClientTrafficReset(Client& client);
std::int64_t NormalizeTrafficResetDay(std::int64_t day);
