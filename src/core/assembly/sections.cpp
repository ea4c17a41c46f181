#include "core/assembly/sections.h"

#include <filesystem>
#include <set>

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/assembly/draft.h"
#include "core/config/canonical.h"

namespace core {
namespace {

// Returns the member as an object, which replaces null and what is missing. Returns null if it has another
// type.
json::object* unifiedObject(json::object& object, std::string_view key) {
  UnifyKey(object, key);
  return SectionObject(object[key]);
}

void switchOn(json::object* policy, std::initializer_list<std::string_view> switches) {
  if (!policy) return;
  for (const std::string_view key : switches) {
    UnifyKey(*policy, key);
    (*policy)[key] = true;
  }
}

// Collects the policy levels in an inbound's settings, which its users or the inbound itself may have.
void collectLevels(const json::value& settings, std::set<std::string>& levels) {
  if (const json::array* elements = settings.if_array())
    for (const json::value& element : *elements) collectLevels(element, levels);
  const json::object* object = settings.if_object();
  if (!object) return;
  for (const auto& [key, value] : *object)
    if (!value.is_number()) collectLevels(value, levels);
    else if (EqualIgnoringCase(key, "level") || EqualIgnoringCase(key, "userLevel"))
      levels.insert(CompactJson(value));
}

// Returns the last component of a Unix or Windows path, or "" if it is not a file name.
std::string fileName(std::string path) {
  std::ranges::replace(path, '\\', '/');
  while (path.ends_with('/')) path.pop_back();
  const std::string name = path.substr(path.rfind('/') + 1);
  return name == "." || name == ".." ? "" : name;
}

bool hasScript(const json::value& section) { return !FindText(section, "script").empty(); }

bool hasDNSDomains(const json::value& server) {
  return !Elements(server, "domains").empty() || !FindText(server, "domains").empty();
}

}  // namespace

void ResolveXrayLogPaths(json::value& log, const std::string& folder) {
  json::object* section = log.if_object();
  if (!section) return;
  for (const std::string_view key : {"access", "error"}) {
    json::value* path = UnifyKey(*section, key);
    if (!path || !path->is_string()) continue;
    const std::string given = Trim(path->get_string());
    if (given.empty() || EqualIgnoringCase(given, "none")) continue;
    const std::string name = fileName(given);
    *path = name.empty() ? "none" : (std::filesystem::path(folder) / name).lexically_normal().string();
  }
}

void KeepDownloadsInPlace(Config& config) {
  json::value geodata = ParseJson(config.Geodata.Text).value_or(nullptr);
  const json::value env = ParseJson(config.Env.Text).value_or(nullptr);
  json::value* assets = geodata.is_object() ? UnifyKey(geodata.get_object(), "assets") : nullptr;
  if (!assets || !assets->is_array()) return;
  const bool isElsewhere = FindMember(env, "XRAY_LOCATION_ASSET") || FindMember(env, "xray.location.asset");
  const auto mayGo = [&](json::value& asset) {
    if (!asset.is_object()) return false;
    return isElsewhere || !LowerAscii(TextOf(UnifyKey(asset.get_object(), "file"))).ends_with(".dat");
  };
  json::array& list = assets->get_array();
  const auto kept = std::remove_if(list.begin(), list.end(), mayGo);
  if (kept != list.end())
    logger::Warning("geodata: the core downloads only .dat files, and only into the panel's folder for them");
  list.erase(kept, list.end());
  config.Geodata.Text = SortedJson(geodata);
}

void EnsureAPIServices(json::value& api) {
  json::object* section = api.if_object();
  if (!section) return;
  const json::array* stored = FindArray(*section, "services");
  json::array services = stored ? *stored : json::array();
  for (const json::value service : {"HandlerService", "StatsService", "RoutingService"})
    if (std::ranges::find(services, service) == services.end()) services.push_back(service);
  (*section)["services"] = std::move(services);
  // On a Unix socket nobody would answer the panel.
  if (TextOf(UnifyKey(*section, "listen")).starts_with('/')) section->erase("listen");
}

void EnsureStats(RawJson& stats) {
  if (stats.Text.empty() || stats.Text == "null") stats.Text = "{}";
}

void EnsureStatsPolicy(json::value& policy, const std::vector<InboundConfig>& inbounds) {
  json::object* section = SectionObject(policy);
  if (!section) return;
  std::set<std::string> used{"0"};
  for (const InboundConfig& inbound : inbounds)
    if (const Result<json::value> settings = ParseJson(inbound.Settings.Text)) collectLevels(*settings, used);
  switchOn(unifiedObject(*section, "system"),
           {"statsInboundUplink", "statsInboundDownlink", "statsOutboundUplink", "statsOutboundDownlink"});
  json::object* levels = unifiedObject(*section, "levels");
  if (!levels) return;
  for (const std::string& level : used) levels->emplace(level, nullptr);
  for (auto& level : *levels)
    switchOn(SectionObject(level.value()), {"statsUserUplink", "statsUserDownlink", "statsUserOnline"});
}

void StripDisabledRules(json::value& routing) {
  json::array* rules = FindArray(routing, "rules");
  if (!rules) return;
  const auto isOff = [](const json::value& rule) { return At(rule, "enabled") == false && !IsApiRule(rule); };
  rules->erase(std::remove_if(rules->begin(), rules->end(), isOff), rules->end());
  for (json::value& rule : *rules)
    if (json::object* object = rule.if_object()) {
      object->erase("enabled");
      object->erase("comment");
    }
}

bool IsApiRule(const json::value& rule) {
  if (FindText(rule, "outboundTag") != "api") return false;
  if (FindText(rule, "inboundTag") == "api") return true;
  return std::ranges::any_of(Elements(rule, "inboundTag"),
                             [](const json::value& tag) { return tag == "api"; });
}

bool RoutingScriptRefused(const json::value& routing) {
  return hasScript(routing) &&
         (!At(routing, "domainStrategy").is_null() || !Elements(routing, "rules").empty());
}

bool DnsScriptRefused(const json::value& dns) {
  if (!hasScript(dns)) return false;
  for (const std::string_view key : {"disableFallback", "disableFallbackIfMatch", "enableParallelQuery"})
    if (At(dns, key) == true) return true;
  return std::ranges::any_of(Elements(dns, "servers"), [](const json::value& server) {
    return At(server, "skipFallback") == true || At(server, "finalQuery") == true || hasDNSDomains(server);
  });
}

void DropRefusedScript(json::value& section, std::string_view name, bool (*isRefused)(const json::value&)) {
  if (!isRefused(section)) return;
  logger::Warning("{}: ignoring \"script\" {}, xray-core refuses it beside this {} section's other settings",
                  name, FindText(section, "script"), name);
  section.get_object().erase("script");
}

}  // namespace core
