/*
 * Answers questions about an inbound from its settings, which SettingsWithoutClients parses member
 * by member to spare the work for the clients. The other functions take such a parsed value.
 */
#include "model/inbounds/settings.h"

#include "base/json/json_members.h"

namespace {

constexpr std::int64_t lastPort = 65535;

}  // namespace

json::value SettingsWithoutClients(std::string_view text) {
  const auto members = SplitJsonObject(text);
  if (!members) return nullptr;
  json::object settings;
  // A member whose value doesn't parse becomes null and doesn't spoil the others.
  for (const RawMember& member : *members)
    if (member.Key != "clients") settings[member.Key] = ParseJson(member.Value).value_or(nullptr);
  return settings;
}

bool RunsInKernel(std::string_view protocol, const json::value& settings) {
  // Only the JSON value true counts, not 1 or "true".
  return protocol == "amneziawg" && At(At(settings, "server"), "kernelMode") == true;
}

bool MtprotoRoutesThroughXray(std::string_view protocol, const json::value& settings) {
  return protocol == "mtproto" && At(settings, "routeThroughXray") == true;
}

std::int64_t RouteXrayPort(const json::value& settings) {
  const std::int64_t port = PositiveInteger(settings, "routeXrayPort");
  // 65535 is returned as it is, 65536 becomes 0.
  return port <= lastPort ? port : 0;
}

// An empty "accounts" array hides a filled "users", so the result is then true.
bool LacksSocksAccounts(std::string_view protocol, const json::value& settings) {
  if ((protocol != "mixed" && protocol != "socks") || FindText(settings, "auth") != "password") return false;
  // The core also takes them as "users", unless "accounts" is there.
  return Elements(settings, FindArray(settings, "accounts") ? "accounts" : "users").empty();
}
