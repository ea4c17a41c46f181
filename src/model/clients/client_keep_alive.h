// Which keep-alive the clients of an inbound may have: seconds for WireGuard, also a range for AmneziaWG.
// Clients of other protocols may carry anything.
#pragma once

#include "model/clients/client.h"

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
