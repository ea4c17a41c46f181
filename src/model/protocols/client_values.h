// What a client is told about its own account, in share links and in whole configurations alike.
#pragma once

#include "base/json/json.h"
#include "model/clients/client.h"

// Writes a route number from 0 to 65535 into bytes 6 and 7 of a UUID, where the core's routing rules look for
// it. Returns the id unchanged if it is no UUID or the route is empty or invalid.
std::string ApplyVlessRoute(std::string_view id, std::string_view route);

// Returns the inbound's "encryption", or "none".
std::string_view VlessClientEncryption(const json::value& settings);

// Maps "", "none" and "zero" to "auto".
std::string_view NormalizeVmessSecurity(std::string_view security);

// Returns the cipher to tell apps of all kinds. Some make "zero" of "auto" where there is TLS, which the core
// refuses.
std::string_view VmessCipher(std::string_view cipher, std::string_view security);

// Returns the keep-alive in seconds for formats that have no ranges: of a range its lower bound, even if that
// is 0. Returns nullopt if the client has none.
std::optional<std::int64_t> KeepAliveForScalarExport(const Client& client);
