#include "core/config/own_outbounds.h"

namespace core {
namespace {

constexpr std::string_view publicMark = "tolvi-public:", privateMark = "tolvi-private:";

}  // namespace

std::string PublicTwinOf(std::string_view tag) { return std::string(publicMark).append(tag); }
std::string PrivateTwinOf(std::string_view tag) { return std::string(privateMark).append(tag); }

std::string_view OperatorsTag(std::string_view tag) {
  for (const std::string_view mark : {publicMark, privateMark})
    if (tag.starts_with(mark)) return tag.substr(mark.size());
  return tag;
}

}  // namespace core
