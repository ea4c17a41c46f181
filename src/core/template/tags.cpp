#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/template/edits.h"

namespace core {
namespace {

json::array* changeableRules(json::value& config) {
  json::object* routing = FindObject(config, "routing");
  return routing ? FindArray(*routing, "rules") : nullptr;
}

void dropWhatIsNoRule(json::array& rules) {
  rules.erase(
      std::remove_if(rules.begin(), rules.end(), [](const json::value& rule) { return !rule.is_object(); }),
      rules.end());
}

// The settings of loopback outbounds that lead to the inbound.
std::vector<json::object*> loopbacksTo(json::value& config, std::string_view tag) {
  std::vector<json::object*> found;
  for (json::value& outbound : Elements(config, "outbounds")) {
    json::object* settings = FindObject(outbound, "settings");
    if (settings && EqualIgnoringCase(FindText(outbound, "protocol"), "loopback") &&
        FindText(*settings, "inboundTag") == tag)
      found.push_back(settings);
  }
  return found;
}

}  // namespace

bool RenameInboundTag(json::value& config, std::string_view from, std::string_view to) {
  bool changed = false;
  if (json::array* rules = changeableRules(config)) {
    for (json::value& rule : *rules) {
      std::vector<std::string> tags = TextsOf(At(rule, "inboundTag"));
      if (std::ranges::find(tags, from) == tags.end()) continue;
      std::ranges::replace(tags, from, std::string(to));
      rule.get_object()["inboundTag"] = json::value_from(tags);
      changed = true;
    }
    if (changed) dropWhatIsNoRule(*rules);
  }
  for (json::object* settings : loopbacksTo(config, from)) {
    (*settings)["inboundTag"] = to;
    changed = true;
  }
  return changed;
}

bool RemoveInboundTag(json::value& config, std::string_view tag) {
  bool changed = false;
  if (json::array* rules = changeableRules(config)) {
    json::array kept;
    for (json::value& rule : *rules) {
      std::vector<std::string> tags = TextsOf(At(rule, "inboundTag"));
      if (std::erase(tags, tag) > 0) {
        changed = true;
        if (tags.empty()) continue;
        rule.get_object()["inboundTag"] = json::value_from(tags);
      }
      kept.push_back(std::move(rule));
    }
    *rules = std::move(kept);
    if (changed) dropWhatIsNoRule(*rules);
  }
  for (json::object* settings : loopbacksTo(config, tag)) {
    settings->erase("inboundTag");
    changed = true;
  }
  return changed;
}

bool RenameUser(json::value& config, std::string_view from, std::string_view to) {
  json::array* rules = changeableRules(config);
  if (!rules) return false;
  bool changed = false;
  for (json::value& rule : *rules) {
    // The core takes a text for a list with commas.
    if (const std::string_view list = FindText(rule, "user"); !list.empty()) {
      std::vector<std::string> users = Split(list, ',');
      if (std::ranges::find(users, from) == users.end()) continue;
      rule.get_object()["user"] = json::value_from(users);
    }
    for (json::value& user : Elements(rule, "user"))
      if (user.is_string() && user.get_string() == from) {
        user = to;
        changed = true;
      }
  }
  return changed;
}

}  // namespace core
