#include "subscription/routing/clash_check.h"

#include <set>
#include <unordered_map>

#include "base/json/json_members.h"
#include "base/text/pattern.h"
#include "base/text/text.h"
#include "net/address_guard.h"

namespace subscription {
namespace {

using Names = std::set<std::string, std::less<>>;

constexpr std::string_view groupTypes[] = {"select", "url-test", "fallback", "load-balance", "relay"};
constexpr std::string_view providerTypes[] = {"http", "file", "inline"};
constexpr std::string_view behaviors[] = {"domain", "ipcidr", "classical"};
constexpr std::string_view formats[] = {"", "yaml", "text", "mrs"};

bool isAmong(const auto& words, std::string_view word) { return std::ranges::count(words, word) > 0; }

// Values of rules -------------------------------------------------------------------------------------------

bool isAnything(std::string_view) { return true; }
bool isGiven(std::string_view value) { return !value.empty(); }
bool isPrefix(std::string_view value) { return value.contains('/') && net::Prefix::Parse(value); }
bool isTransport(std::string_view value) {
  return EqualIgnoringCase(value, "tcp") || EqualIgnoringCase(value, "udp");
}

// Such as "80/443/8000-8999".
bool isRanges(std::string_view value) {
  const auto isNumber = [](const std::string& text) { return ParseInteger(Trim(text)).value_or(-1) >= 0; };
  const auto isRange = [&](const std::string& part) {
    const std::vector<std::string> ends = Split(part, '-');
    return ends.size() <= 2 && std::ranges::all_of(ends, isNumber);
  };
  return !value.empty() && std::ranges::all_of(Split(value, '/'), isRange);
}

// A pattern of ours can't look around or back, as those of mihomo can.
bool isExpression(std::string_view value) {
  return value.contains("(?") || value.contains("\\1") || Pattern::Compile(value);
}

struct RuleType {
  std::string_view Name;
  bool (*Fits)(std::string_view value);
};

constexpr RuleType ruleTypes[] = {
    {"DOMAIN", isAnything},
    {"DOMAIN-SUFFIX", isAnything},
    {"DOMAIN-KEYWORD", isAnything},
    {"DOMAIN-WILDCARD", isAnything},
    {"DOMAIN-REGEX", isExpression},
    {"GEOSITE", isGiven},
    {"GEOIP", isGiven},
    {"SRC-GEOIP", isGiven},
    {"IP-ASN", isAnything},
    {"SRC-IP-ASN", isAnything},
    {"IP-CIDR", isPrefix},
    {"IP-CIDR6", isPrefix},
    {"SRC-IP-CIDR", isPrefix},
    {"IP-SUFFIX", isPrefix},
    {"SRC-IP-SUFFIX", isPrefix},
    {"SRC-PORT", isRanges},
    {"DST-PORT", isRanges},
    {"IN-PORT", isRanges},
    {"IN-TYPE", isGiven},
    {"IN-USER", isAnything},
    {"IN-NAME", isAnything},
    {"DSCP", isRanges},
    {"UID", isRanges},
    {"NETWORK", isTransport},
    {"PROCESS-NAME", isAnything},
    {"PROCESS-NAME-WILDCARD", isAnything},
    {"PROCESS-NAME-REGEX", isExpression},
    {"PROCESS-PATH", isAnything},
    {"PROCESS-PATH-WILDCARD", isAnything},
    {"PROCESS-PATH-REGEX", isExpression},
    {"MATCH", isAnything},
};

constexpr std::string_view combinations[] = {"AND", "OR", "NOT", "SUB-RULE"};

// The value of these may have commas, so they take no options.
bool hasLongValue(std::string_view type) { return isAmong(combinations, type) || type.ends_with("-REGEX"); }

// Rules -----------------------------------------------------------------------------------------------------

struct Known {
  Names Targets;
  const json::object* RuleProviders = nullptr;
  const json::object* SubRules = nullptr;
};

// Returns what stands in the outermost parentheses; nullopt if they don't match.
std::optional<std::vector<std::string_view>> inParentheses(std::string_view text) {
  std::vector<std::string_view> found;
  std::size_t start = 0;
  int depth = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '(' && depth++ == 0) start = at + 1;
    if (text[at] != ')') continue;
    if (--depth < 0) return std::nullopt;
    if (depth == 0) found.push_back(text.substr(start, at - start));
  }
  return depth == 0 ? std::optional(found) : std::nullopt;
}

// The rules within a combination, such as "((DOMAIN,a.org),(NETWORK,udp))".
std::optional<std::vector<std::string_view>> innerRules(std::string_view value) {
  auto rules = inParentheses(value);
  if (!rules || rules->empty()) return std::nullopt;
  const bool isWhole = rules->size() == 1 && rules->front().size() + 2 == value.size();
  return isWhole ? inParentheses(rules->front()) : rules;
}

// Fails unless a rule of this type can have the value. `depth` counts the combinations around it.
Result<void> validateValue(std::string_view type, std::string_view value, const Known& known, int depth = 0) {
  constexpr int deepest = 16;
  const auto invalid = [&] { return Fail("invalid Clash rule value {}", Quoted(value)); };
  if (type == "RULE-SET") {
    if (known.RuleProviders && known.RuleProviders->contains(value)) return {};
    return Fail("Clash rule references unknown rule-provider {}", Quoted(value));
  }
  if (!isAmong(combinations, type)) {
    const auto found = std::ranges::find(ruleTypes, type, &RuleType::Name);
    if (found == std::end(ruleTypes)) return Fail("unknown Clash rule type {}", Quoted(type));
    return found->Fits(value) ? Result<void>() : invalid();
  }

  const std::string enclosed = fmt::format("({})", value);
  const auto rules = innerRules(type == "SUB-RULE" ? enclosed : value);
  const bool takesOne = type == "NOT" || type == "SUB-RULE";
  if (!rules || (takesOne && rules->size() != 1) || depth == deepest) return invalid();
  for (const std::string_view rule : *rules) {
    const std::size_t comma = rule.find(',');
    const std::string_view inner = rule.substr(0, comma);
    if (comma == rule.npos || inner == "MATCH" || inner == "SUB-RULE") return invalid();
    const std::string_view rest = rule.substr(comma + 1);
    TRY(validateValue(inner, isAmong(combinations, inner) ? rest : rest.substr(0, rest.find(',')), known,
                      depth + 1));
  }
  return {};
}

Result<void> validateFields(const std::vector<std::string>& fields, const Known& known) {
  const std::string& type = fields[0];
  const std::size_t target = ClashTargetPosition(fields);
  if (target == 0) return Fail("invalid Clash rule target");
  const bool isKnown = type == "SUB-RULE" ? known.SubRules && known.SubRules->contains(fields[target])
                                          : known.Targets.contains(fields[target]);
  if (!isKnown) return Fail("Clash rule references unknown proxy or group {}", Quoted(fields[target]));
  return validateValue(type, Join({fields.begin() + 1, fields.begin() + target}, ","), known);
}

Result<void> validateRule(const json::value& element, const Known& known) {
  const json::string* rule = element.if_string();
  if (!rule || Trim(*rule).empty()) return Fail("Clash rules must contain non-empty strings");
  const std::vector<std::string> fields = ClashRuleFields(*rule);
  if (fields.size() < 2) return Fail("invalid Clash rule {}", Quoted(*rule));
  if (fields[0] == "RULE-SET" && fields.size() < 3)
    return Fail("invalid Clash RULE-SET rule {}", Quoted(*rule));
  const auto checked = validateFields(fields, known);
  return checked ? checked : Fail("{} in {}", checked.error().Text, Quoted(*rule));
}

// Intervals of groups and providers -------------------------------------------------------------------------

Result<void> validateInterval(std::string_view name, const json::value& owner) {
  const std::string_view interval = FindText(owner, "interval");
  std::string digits(interval);
  std::erase(digits, '_');  // YAML has numbers such as 86_400
  if (digits.empty() || ParseInteger(digits)) return {};
  return Fail("Clash interval {} of {} is no number of seconds", Quoted(interval), Quoted(name));
}

// Groups ----------------------------------------------------------------------------------------------------

Result<void> validateMembers(const json::value& group, const Names& known) {
  const json::value* members = FindMember(group, "proxies");
  if (!members) return {};
  const std::string name = Quoted(FindText(group, "name"));
  if (!members->is_array()) return Fail("Clash proxy-group {} proxies must be a list", name);
  for (const json::value& member : members->get_array()) {
    if (!member.is_string() || Trim(member.get_string()).empty())
      return Fail("Clash proxy-group {} contains an invalid proxy reference", name);
    if (!known.contains(std::string_view(member.get_string())))
      return Fail("Clash proxy-group {} references unknown proxy or group {}", name,
                  Quoted(member.get_string()));
  }
  return {};
}

// Whether a group has members, be they listed or found.
bool isFilled(const json::value& group, const json::object* proxyProviders) {
  const auto isOn = [&](std::string_view key) { return At(group, key) == true; };
  if (!Elements(group, "proxies").empty() || isOn("include-all") || isOn("include-all-proxies")) return true;
  if (isOn("include-all-providers")) return proxyProviders && !proxyProviders->empty();
  return !Elements(group, "use").empty();
}

Result<void> validateGroup(const json::value& group, const json::object* proxyProviders, const Names& known) {
  const std::string name = Quoted(FindText(group, "name"));
  TRY(validateMembers(group, known));
  TRY(validateInterval(FindText(group, "name"), group));
  if (const std::string_view type = FindText(group, "type"); !isAmong(groupTypes, type))
    return Fail("Clash proxy-group {} has the unknown type {}", name, Quoted(type));
  for (const json::value& used : Elements(group, "use"))
    if (!used.is_string() || !proxyProviders || !proxyProviders->contains(used.get_string()))
      return Fail("Clash proxy-group {} references unknown proxy-provider {}", name, CompactJson(used));
  if (!isFilled(group, proxyProviders)) return Fail("Clash proxy-group {} is empty", name);
  return {};
}

// Fails if a group is among its own members, or among theirs.
Result<void> validateOrder(std::span<const json::value> groups) {
  std::unordered_map<std::string_view, std::vector<std::string_view>> parents;
  std::unordered_map<std::string_view, int> open;  // how many members of each group may lead to a circle
  for (const json::value& group : groups) open[FindText(group, "name")] = 0;
  for (const json::value& group : groups)
    for (const json::value& member : Elements(group, "proxies"))
      if (const std::string_view name = member.get_string(); open.contains(name)) {
        parents[name].push_back(FindText(group, "name"));
        ++open[FindText(group, "name")];
      }

  std::vector<std::string_view> done;
  for (const auto& [name, count] : open)
    if (count == 0) done.push_back(name);
  for (std::size_t at = 0; at < done.size(); ++at)
    for (const std::string_view parent : parents[done[at]])
      if (--open[parent] == 0) done.push_back(parent);
  for (const json::value& group : groups)
    if (const std::string_view name = FindText(group, "name"); open[name])
      return Fail("Clash proxy-group {} leads into a circle of groups", Quoted(name));
  return {};
}

// Rule providers --------------------------------------------------------------------------------------------

Result<void> validateProvider(std::string_view name, const json::value& provider, const Names& known) {
  for (const auto& [key, words] :
       {std::pair<std::string_view, std::span<const std::string_view>>("type", providerTypes),
        {"behavior", behaviors},
        {"format", formats}})
    if (const std::string_view word = FindText(provider, key); !isAmong(words, word))
      return Fail("Clash rule-provider {} has the unknown {} {}", Quoted(name), key, Quoted(word));
  TRY(validateInterval(name, provider));
  if (const std::string proxy = Trim(FindText(provider, "proxy")); !proxy.empty() && !known.contains(proxy))
    return Fail("Clash rule-provider {} references unknown proxy or group {}", Quoted(name), Quoted(proxy));
  return {};
}

// Other sections --------------------------------------------------------------------------------------------

constexpr std::string_view modes[] = {"rule", "global", "direct"};
constexpr std::string_view logLevels[] = {"debug", "info", "warning", "error", "silent"};
constexpr std::string_view dnsModes[] = {"normal", "fake-ip", "redir-host"};
constexpr std::string_view dnsLists[] = {"nameserver",     "default-nameserver",      "fallback",
                                         "fake-ip-filter", "proxy-server-nameserver", "direct-nameserver"};
constexpr std::string_view sniffed[] = {"HTTP", "TLS", "QUIC"};

Result<void> validateWord(const auto& section, std::string_view key,
                          std::span<const std::string_view> words) {
  const json::value& value = At(section, key);
  const auto isValue = [&](std::string_view word) { return EqualIgnoringCase(TextOf(&value), word); };
  if (value.is_null() || std::ranges::any_of(words, isValue)) return {};
  return Fail("Clash {} has the unknown value {}", key, CompactJson(value));
}

// Operators copy these sections from elsewhere. Only finds usual slips, as newer apps may know more options.
Result<void> validateOtherSections(const json::object& document) {
  for (const std::string_view key : {"dns", "sniffer", "hosts", "rule-providers", "proxy-providers"})
    if (const json::value& section = At(document, key); !section.is_null() && !section.is_object())
      return Fail("Clash {} must be a map", key);
  TRY(validateWord(document, "mode", modes));
  TRY(validateWord(document, "log-level", logLevels));

  const json::value& dns = At(document, "dns");
  TRY(validateWord(dns, "enhanced-mode", dnsModes));
  for (const std::string_view key : dnsLists)
    if (const json::value& list = At(dns, key); !list.is_null() && !list.is_array())
      return Fail("Clash dns {} must be a list", key);

  if (const json::object* protocols = FindObject(At(document, "sniffer"), "sniff"))
    for (const auto& protocol : *protocols)
      if (std::ranges::none_of(sniffed, [&](auto word) { return EqualIgnoringCase(protocol.key(), word); }))
        return Fail("Clash sniffer has the unknown protocol {}", Quoted(protocol.key()));
  return {};
}

}  // namespace

std::vector<std::string> ClashRuleFields(std::string_view rule) {
  std::vector<std::string> fields = Split(rule, ',');
  for (std::string& field : fields) field = Trim(field);
  std::ranges::transform(fields[0], fields[0].begin(), [](unsigned char c) { return std::toupper(c); });
  return fields;
}

std::size_t ClashTargetPosition(const std::vector<std::string>& fields) {
  const auto isOption = [](std::string_view field) {
    return EqualIgnoringCase(field, "no-resolve") || EqualIgnoringCase(field, "src");
  };
  std::size_t at = fields.size() - 1;
  if (hasLongValue(fields[0])) return at;
  while (at > 0 && isOption(fields[at])) --at;
  return std::min<std::size_t>(at, fields[0] == "MATCH" ? 1 : 2);
}

Result<void> ValidateClashRouteGraph(const json::object& document) {
  TRY(validateOtherSections(document));
  const auto groups = Elements(document, "proxy-groups");
  Known known{.Targets = {"DIRECT", "REJECT", "REJECT-DROP", "PASS", "COMPATIBLE"},
              .RuleProviders = FindObject(document, "rule-providers"),
              .SubRules = FindObject(document, "sub-rules")};
  for (const auto& named : {Elements(document, "proxies"), groups})
    for (const json::value& one : named)
      if (const std::string_view name = FindText(one, "name"); !known.Targets.emplace(name).second)
        return Fail("Clash proxy or proxy-group name {} is duplicated", Quoted(name));
  known.Targets.emplace("REJECT-TINYGIF");  // see ReplaceRetiredClashTargets

  for (const json::value& group : groups)
    TRY(validateGroup(group, FindObject(document, "proxy-providers"), known.Targets));
  TRY(validateOrder(groups));
  known.Targets.emplace("GLOBAL");  // made of all the others
  if (known.RuleProviders)
    for (const auto& [name, provider] : *known.RuleProviders)
      TRY(validateProvider(name, provider, known.Targets));
  for (const json::value& rule : Elements(document, "rules")) TRY(validateRule(rule, known));
  if (known.SubRules)
    for (const auto& [name, rules] : *known.SubRules)
      for (const json::value& rule : Elements(*known.SubRules, name)) TRY(validateRule(rule, known));
  return {};
}

}  // namespace subscription
