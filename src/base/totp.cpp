/*
 * Decodes the secret and leaves the comparison to liboath, which tries the current time step and
 * its neighbours.
 */
#include "base/totp.h"

#include <liboath/oath.h>

namespace {

constexpr unsigned period = 30;
constexpr std::size_t digits = 6;
constexpr std::size_t neighbours = 1;

// "" when the text is not base32.
std::string decode(const std::string& secret) {
  char* bytes = nullptr;
  std::size_t length = 0;
  // liboath allocates the buffer, so it is copied and then freed here.
  if (oath_base32_decode(secret.data(), secret.size(), &bytes, &length) != OATH_OK) return {};
  const std::string decoded(bytes, length);
  std::free(bytes);
  return decoded;
}

}  // namespace

bool IsTotpSecret(const std::string& secret) { return !decode(secret).empty(); }

bool CheckTotp(const std::string& secret, const std::string& code, UnixMs now) {
  const std::string key = decode(secret);
  // liboath takes the number of digits from the code's length, so another length would be checked
  // as another kind of code.
  if (key.empty() || code.size() != digits) return false;
  return oath_totp_validate(key.data(), key.size(), now / 1000, period, OATH_TOTP_DEFAULT_START_TIME,
                            neighbours, code.c_str()) >= 0;
}
