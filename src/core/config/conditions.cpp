#include "core/config/conditions.h"

#include "base/json/json_members.h"

namespace core {

bool IsCondition(std::string_view member) {
  constexpr std::string_view others[] = {"type",        "enabled",     "comment",       "ruleTag",
                                         "outboundTag", "balancerTag", "domainMatcher", "webhook"};
  return std::ranges::count(others, member) == 0;
}

std::vector<std::string> PortsOf(const json::value& rule) {
  const json::value& ports = At(rule, "port");
  return ports.is_number() ? std::vector{CompactJson(ports)} : TextsOf(ports);
}

}  // namespace core
