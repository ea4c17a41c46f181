#include "core/config/rule_tags.h"

#include "base/json/json_members.h"
#include "core/config/canonical.h"

namespace core {

std::string UniqueTags::Take(const std::string& wanted) {
  std::string tag = wanted;
  while (tag.empty() || !Taken.insert(tag).second) tag = fmt::format("{}#{}", wanted, ++Number);
  return tag;
}

std::string TagRule(json::object& rule, UniqueTags& tags) {
  const std::string tag = tags.Take(std::string(TextOf(UnifyKey(rule, "ruleTag"))));
  rule["ruleTag"] = tag;
  return tag;
}

RawJson WithRuleTags(const RawJson& routing) {
  auto section = ParseJsonObject(routing.Text);
  if (!section || Elements(*section, "rules").empty()) return routing;
  UniqueTags tags;
  for (json::value& rule : Elements(*section, "rules"))
    if (json::object* members = rule.if_object()) TagRule(*members, tags);
  return {CompactJson(*section)};
}

}  // namespace core
