#include "core/config/conditions.h"

#include <algorithm>

namespace core {

bool IsCondition(std::string_view member) {
  constexpr std::string_view others[] = {"type",        "enabled",     "comment",       "ruleTag",
                                         "outboundTag", "balancerTag", "domainMatcher", "webhook"};
  return std::ranges::count(others, member) == 0;
}

}  // namespace core
