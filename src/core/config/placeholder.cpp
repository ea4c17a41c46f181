#include "core/config/placeholder.h"

#include "base/encoding/encoding.h"
#include "base/random.h"

namespace core {

std::string PlaceholderPassword(std::size_t bytes) {
  static const std::string secret = RandomBytes(32);
  return Base64Encode(secret.substr(0, bytes));
}

}  // namespace core
