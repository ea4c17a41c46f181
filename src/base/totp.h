// One-time codes of two-factor login: six digits that change every 30 seconds.
#pragma once

#include <string>

#include "base/time.h"

// Whether the secret is base32 text that codes can be made of. Letter case, blanks and padding don't matter.
bool IsTotpSecret(const std::string& secret);

// Accepts the codes of the neighbouring half minutes too, as clocks differ. A blank secret has no right code.
bool CheckTotp(const std::string& secret, const std::string& code, UnixMs now);
