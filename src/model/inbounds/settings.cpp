#include "model/inbounds/settings.h"

namespace {

constexpr double lastPort = 65535;

bool isTrue(const json::value* value) { return value && *value == true; }

}  // namespace

json::value SettingsWithoutClients(std::string_view text) {
  const auto members = SplitJsonObject(text);
  if (!members) return nullptr;
  json::object settings;
  for (const RawMember& member : *members)
    if (member.Key != "clients") settings[member.Key] = ParseJson(member.Value).value_or(nullptr);
  return settings;
}

bool RunsInKernel(std::string_view protocol, const json::value& settings) {
  const json::object* server = FindObject(settings, "server");
  return protocol == "amneziawg" && server && isTrue(server->if_contains("kernelMode"));
}

bool MtprotoRoutesThroughXray(std::string_view protocol, const json::value& settings) {
  return protocol == "mtproto" && isTrue(FindMember(settings, "routeThroughXray"));
}

std::int64_t RouteXrayPort(const json::value& settings) {
  const json::value* member = FindMember(settings, "routeXrayPort");
  const double port = member && member->is_number() ? member->to_number<double>() : 0;
  return port > 0 && port <= lastPort ? static_cast<std::int64_t>(port) : 0;
}

bool LacksSocksAccounts(std::string_view protocol, const json::value& settings) {
  if ((protocol != "mixed" && protocol != "socks") || FindText(settings, "auth") != "password") return false;
  // The core also takes them as "users", unless "accounts" is there.
  return Elements(settings, FindArray(settings, "accounts") ? "accounts" : "users").empty();
}
