#include "core/config/own_outbounds.h"

#include "base/encoding/hash.h"

namespace core {

std::string OwnTagOf(std::string_view tag, std::string_view difference) {
  return fmt::format("~{}:{}", difference.empty() ? "" : Sha256Hex(difference).substr(0, 12), tag);
}

std::string_view OperatorsTag(std::string_view tag) {
  const std::size_t colon = tag.find(':');
  return tag.starts_with('~') && colon != tag.npos ? tag.substr(colon + 1) : tag;
}

}  // namespace core
