#include "subscription/routing/clash_rules.h"

#include <set>

#include "base/text/text.h"
#include "subscription/routing/clash_check.h"
#include "subscription/yaml/yaml.h"

namespace subscription {
namespace {

using Names = std::set<std::string, std::less<>>;

constexpr std::string_view routingKeys[] = {"proxy-groups", "rule-providers", "rules"};
constexpr std::string_view dnsKeys[] = {"dns", "sniffer"};
constexpr std::string_view retiredTarget = "REJECT-TINYGIF";

// Returns "" for anything but a string.
std::string trimmedText(const json::value& value) {
  return value.is_string() ? Trim(value.get_string()) : "";
}

bool hasClashMatchRule(const json::array& rules) {
  return std::ranges::any_of(rules, [](const json::value& rule) {
    const std::string text = trimmedText(rule);
    return EqualIgnoringCase(Trim(text.substr(0, text.find(','))), "MATCH");
  });
}

json::array linesToClashRules(std::string_view text) {
  json::array rules;
  for (const std::string& line : Split(text, '\n'))
    if (const std::string rule = Trim(line); !rule.empty() && !rule.starts_with('#'))
      rules.emplace_back(rule);
  return rules;
}

void mergeClashRules(json::object& document, json::array rules) {
  if (rules.empty()) return;
  if (!hasClashMatchRule(rules))
    for (const json::value& existing : Elements(document, "rules")) rules.push_back(existing);
  document["rules"] = std::move(rules);
}

json::array mergeClashProxyGroups(std::span<const json::value> existing, const json::array& incoming) {
  json::array groups;
  Names taken = {""};
  for (const json::value& group : incoming)
    if (taken.insert(ClashProxyGroupName(group)).second) groups.push_back(group);
  for (const json::value& group : existing)
    if (taken.insert(ClashProxyGroupName(group)).second) groups.push_back(group);
  return groups;
}

Result<void> validateRemoteRules(const json::value& rules) {
  if (!rules.is_array()) return Fail("remote Clash rules must be a list");
  for (const json::value& rule : rules.get_array())
    if (trimmedText(rule).empty()) return Fail("remote Clash rules must contain non-empty strings");
  return {};
}

Result<void> validateRemoteGroups(const json::value& groups) {
  if (!groups.is_array()) return Fail("remote Clash proxy-groups must be a list");
  Names names = {"DIRECT", "REJECT", "REJECT-DROP", "PASS", "PASS-RULE", "COMPATIBLE"};  // mihomo's own
  for (const json::value& group : groups.get_array()) {
    const std::string name = ClashProxyGroupName(group);
    if (name.empty() || Trim(FindText(group, "type")).empty())
      return Fail("remote Clash proxy-groups must contain named group maps with a type");
    if (!names.insert(name).second)
      return Fail("remote Clash proxy-group name {} is duplicated", Quoted(name));
    if (const json::value* use = FindMember(group, "use"); use && *use != json::array())
      return Fail("remote Clash proxy-group {} cannot use proxy-providers", Quoted(name));
  }
  return {};
}

Result<void> validateRemoteProviders(const json::value& providers) {
  if (!providers.is_object()) return Fail("remote Clash rule-providers must be a map");
  for (const auto& [name, provider] : providers.get_object()) {
    if (Trim(name).empty()) return Fail("remote Clash rule-provider name must not be empty");
    if (!provider.is_object()) return Fail("remote Clash rule-provider {} must be a map", Quoted(name));
  }
  return {};
}

// The names of the document's proxies and groups.
Names definedNames(const json::object& document) {
  Names names;
  for (const std::string_view key : {"proxies", "proxy-groups"})
    for (const json::value& named : Elements(document, key)) names.insert(Trim(FindText(named, "name")));
  names.erase("");
  return names;
}

}  // namespace

void MergeClashRulesYAML(json::object& document, std::string_view text) {
  // Untrimmed first: a block that is indented as a whole means something else without its first indent.
  auto parsed = ParseYaml(text);
  if (!parsed) parsed = ParseYaml(Trim(text));
  if (!parsed || !parsed->is_structured()) return mergeClashRules(document, linesToClashRules(text));
  if (parsed->is_array()) return mergeClashRules(document, std::move(parsed->get_array()));
  for (auto& section : parsed->get_object()) {
    if (section.key() != "rules") document[section.key()] = std::move(section.value());
    else if (json::array* rules = section.value().if_array()) mergeClashRules(document, std::move(*rules));
  }
}

bool HasClashRoutingKey(const json::object& remote) {
  return std::ranges::any_of(routingKeys, [&](std::string_view key) { return remote.contains(key); });
}

Result<void> MergeRemoteClashRules(json::object& document, const json::object& remote, RemoteDns dns) {
  if (remote.empty()) return Fail("remote Clash routing source must be a YAML map");
  if (const json::value* groups = FindMember(remote, "proxy-groups")) {
    TRY(validateRemoteGroups(*groups));
    json::array merged = mergeClashProxyGroups(Elements(document, "proxy-groups"), groups->get_array());
    document["proxy-groups"] = std::move(merged);
  }
  if (const json::value* providers = FindMember(remote, "rule-providers")) {
    TRY(validateRemoteProviders(*providers));
    document["rule-providers"] = *providers;
  }
  if (const json::value* rules = FindMember(remote, "rules")) {
    TRY(validateRemoteRules(*rules));
    mergeClashRules(document, rules->get_array());
  }
  if (dns == RemoteDns::Allowed)
    for (const std::string_view key : dnsKeys)
      if (const json::object* section = FindObject(remote, key)) document[key] = *section;
  return {};
}

void ReplaceRetiredClashTargets(json::object& document) {
  if (definedNames(document).contains(retiredTarget)) return;
  for (json::value& group : Elements(document, "proxy-groups"))
    for (json::value& member : Elements(group, "proxies"))
      if (trimmedText(member) == retiredTarget) member = "REJECT";
  for (json::value& rule : Elements(document, "rules")) {
    if (!rule.is_string() || !std::string_view(rule.get_string()).contains(retiredTarget)) continue;
    std::vector<std::string> fields = ClashRuleFields(rule.get_string());
    std::string& target = fields[ClashTargetPosition(fields)];
    if (target != retiredTarget) continue;
    target = "REJECT";
    rule = Join(fields, ",");
  }
}

std::string ClashProxyGroupName(const json::value& group) { return Trim(FindText(group, "name")); }

}  // namespace subscription
