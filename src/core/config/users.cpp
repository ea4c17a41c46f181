#include "core/config/users.h"

#include <algorithm>

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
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

// Returns the inbound's settings with those users replaced for whom `next` returns others.
RawJson replaceUsers(
    const InboundConfig& inbound,
    const std::function<std::optional<json::object>(const std::string& name, std::string_view user)>& next) {
  const std::string& settings = inbound.Settings.Text;
  std::string replaced;
  std::size_t copied = 0;
  VisitUsers(inbound, [&](const std::string& name, std::string_view text) {
    const std::optional<json::object> user = next(name, text);
    if (!user) return;
    const auto start = static_cast<std::size_t>(text.data() - settings.data());
    replaced.append(settings, copied, start - copied);
    AppendJson(replaced, *user);
    copied = start + text.size();
  });
  return {copied == 0 ? settings : replaced.append(settings, copied)};
}

bool dropTakenReverse(const std::set<std::string, std::less<>>& taken, json::object& client) {
  const std::string_view tag = FindText(At(client, "reverse"), "tag");
  if (tag.empty() || !taken.contains(tag)) return false;
  logger::Warning("client {} gets no reverse proxy, as there is another outbound called {}",
                  Quoted(FindText(client, "email")), Quoted(tag));
  client.erase("reverse");
  return true;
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
  return replaceUsers(inbound, [&](const std::string& name, auto text) -> std::optional<json::object> {
    const std::string now = nameOf(name);
    if (now == name) return std::nullopt;
    json::object user = ParseJsonObject(text).value();
    user[nameKey(inbound)] = now;
    return user;
  });
}

void DropTakenReverse(const Config& config, json::object& client) {
  if (client.contains("reverse")) dropTakenReverse(OutboundTags(config), client);
}

void DropTakenReverses(const Config& config, InboundConfig& inbound) {
  if (!inbound.Settings.Text.contains("\"reverse\"")) return;
  const auto taken = OutboundTags(config);
  inbound.Settings = replaceUsers(inbound, [&](auto&, auto text) -> std::optional<json::object> {
    if (!text.contains("\"reverse\"")) return std::nullopt;
    json::object user = ParseJsonObject(text).value();
    return dropTakenReverse(taken, user) ? std::optional(std::move(user)) : std::nullopt;
  });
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
