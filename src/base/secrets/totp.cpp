/*
 * Decodes a base32 secret and has liboath compare a code with those of the current time step and
 * its neighbours.
 */
#include "base/secrets/totp.h"

#include <liboath/oath.h>

namespace {

constexpr unsigned period = 30;
constexpr std::size_t digits = 6;
constexpr std::size_t neighbours = 1;

// "" when the text is not base32.
std::string decodeSecret(const std::string& secret) {
  char* bytes = nullptr;
  std::size_t length = 0;
  if (oath_base32_decode(secret.data(), secret.size(), &bytes, &length) != OATH_OK) return {};
  // liboath allocated the buffer, so it is copied and then freed here.
  const std::string decoded(bytes, length);
  std::free(bytes);
  return decoded;
}

}  // namespace

bool IsTotpSecret(const std::string& secret) { return !decodeSecret(secret).empty(); }

std::optional<std::int64_t> CheckTotp(const std::string& secret, const std::string& code, UnixMs now) {
  const std::string key = decodeSecret(secret);
  if (key.empty() || code.size() != digits) return {};
  int distance = 0;
  const int checked = oath_totp_validate2(key.data(), key.size(), now / 1000, period,
                                          OATH_TOTP_DEFAULT_START_TIME, neighbours, &distance, code.c_str());
  if (checked < 0) return {};
  // The distance is signed, so a code keeps its number: that of step 2 gives 2 + 0 at second 65
  // and 3 - 1 at second 95.
  return now / 1000 / period + distance;
}
