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

// Which keep-alive the clients of an inbound may have: seconds for WireGuard, also a range for AmneziaWG.
// Clients of other protocols may carry anything.
Result<void> ValidateClientKeepAlive(std::string_view protocol, const Client& client);
Result<void> ValidateClientsKeepAlive(std::string_view protocol, const std::vector<Client>& clients);

// The same for changes of a stored inbound: a number that earlier versions let in may stay with the client
// that has it. `email` is the client's stored email in case that it changes, or "".
Result<void> ValidateClientKeepAliveAgainstExisting(std::string_view protocol,
                                                    const std::vector<Client>& existing,
                                                    std::string_view email, const Client& client);
Result<void> ValidateClientsKeepAliveAgainstExisting(std::string_view protocol,
                                                     const std::vector<Client>& clients,
                                                     const std::vector<Client>& existing);
