#include "core/config/own_outbounds.h"

namespace core {
namespace {

constexpr std::string_view twinMark = "tolvi-public:";

}  // namespace

std::string PublicTwinOf(std::string_view tag) { return std::string(twinMark).append(tag); }

std::string_view OperatorsTag(std::string_view tag) {
  return tag.starts_with(twinMark) ? tag.substr(twinMark.size()) : tag;
}

}  // namespace core
