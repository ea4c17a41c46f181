#include "core/config/users.h"

#include <algorithm>

#include "base/json/json_members.h"
#include "core/config/canonical.h"

namespace core {
namespace {

std::string_view nameKey(const InboundConfig& inbound) { return HasAccounts(inbound) ? "user" : "email"; }

std::string textOf(std::string_view object, std::string_view key) {
  const auto members = SplitJsonObject(object);
  if (!members) return "";
  const auto member = std::ranges::find(*members, key, &RawMember::Key);
  const auto text = member == members->end() ? Fail("no member") : ParseJson(member->Value);
  return text && text->is_string() ? std::string(text->get_string()) : "";
}

}  // namespace

std::string_view UsersKey(const InboundConfig& inbound) {
  return inbound.Protocol == "wireguard" ? "peers" : "clients";
}

bool HasAccounts(const InboundConfig& inbound) {
  return inbound.Protocol == "socks" || inbound.Protocol == "http" || inbound.Protocol == "mixed";
}

std::string EmailIn(std::string_view client) { return textOf(client, "email"); }

void VisitUsers(const InboundConfig& inbound,
                const std::function<void(const std::string& name, std::string_view user)>& visit) {
  const auto members = SplitJsonObject(inbound.Settings.Text);
  if (!members) return;
  const std::string_view key = HasAccounts(inbound) ? "accounts" : UsersKey(inbound);
  const auto list = std::ranges::find(*members, key, &RawMember::Key);
  const auto users = list == members->end() ? Fail("no users") : SplitJsonArray(list->Value);
  if (!users) return;
  for (const std::string_view user : *users)
    if (const std::string name = textOf(user, nameKey(inbound)); !name.empty()) visit(name, user);
}

RawJson RenameUsers(const InboundConfig& inbound,
                    const std::function<std::string(const std::string& name)>& nameOf) {
  const std::string& settings = inbound.Settings.Text;
  std::string renamed;
  std::size_t copied = 0;
  VisitUsers(inbound, [&](const std::string& name, std::string_view text) {
    const std::string now = nameOf(name);
    if (now == name) return;
    json::object user = ParseJsonObject(text).value();
    user[nameKey(inbound)] = now;
    const auto start = static_cast<std::size_t>(text.data() - settings.data());
    renamed.append(settings, copied, start - copied);
    AppendJson(renamed, user);
    copied = start + text.size();
  });
  return {copied == 0 ? settings : renamed.append(settings, copied)};
}

std::vector<std::string> UsersInRules(const RawJson& routing) {
  std::vector<std::string> users;
  RenameInRules(routing, "user", [&](const std::string& user) {
    users.push_back(user);
    return std::vector{user};
  });
  return users;
}

RawJson RenameInRules(const RawJson& routing, std::string_view condition,
                      const std::function<std::vector<std::string>(const std::string& text)>& next) {
  auto section = ParseJsonObject(routing.Text);
  if (!section) return routing;
  bool isChanged = false;
  for (json::value& rule : Elements(*section, "rules")) {
    json::value* const list = rule.is_object() ? UnifyKey(rule.get_object(), condition) : nullptr;
    if (!list) continue;
    const std::vector<std::string> before = TextsOf(*list);
    std::vector<std::string> after;
    for (const std::string& text : before)
      for (std::string& one : next(text))
        if (std::ranges::find(after, one) == after.end()) after.push_back(std::move(one));
    if (after == before) continue;
    *list = json::value_from(after);
    isChanged = true;
  }
  return isChanged ? RawJson{CompactJson(*section)} : routing;
}

}  // namespace core
