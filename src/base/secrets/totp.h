// One-time codes of two-factor login: six digits that change every 30 seconds.
#pragma once

#include <optional>
#include <string>

#include "base/time/time.h"

// Whether the secret is valid, non-empty base32. Case, spaces and padding are ignored.
bool IsTotpSecret(const std::string& secret);

// Returns the number of the 30-second step to which a right code belongs, or nullopt for a wrong one. Also
// accepts the previous and the next code, to allow for clock skew. An empty secret matches no code.
std::optional<std::int64_t> CheckTotp(const std::string& secret, const std::string& code, UnixMs now);
