#include "core/config/own_outbounds.h"

#include "base/encoding/hash.h"

namespace core {
namespace {

constexpr std::string_view copyMark = "~copy-";
constexpr std::size_t hashLength = 12;

}  // namespace

std::string CopyOf(std::string_view tag, std::string_view difference) {
  return fmt::format("{}{}:{}", copyMark, Sha256Hex(difference).substr(0, hashLength), tag);
}

std::string_view OperatorsTag(std::string_view tag) {
  constexpr std::size_t start = copyMark.size() + hashLength + 1;
  return tag.starts_with(copyMark) && tag.size() > start ? tag.substr(start) : tag;
}

}  // namespace core
