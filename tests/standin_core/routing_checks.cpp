/*
 * Checks the routing and DNS sections in two steps. LoadRouting and LoadDns look at each entry by
 * itself: tags, ports, addresses, and geodata lists, which are looked up in the files of the asset
 * folder. CreateRouting takes the whole document because it checks links: from rules to balancers,
 * and from balancers to an observatory. Nothing is kept between calls, and the first failure ends
 * a check.
 */
#include "standin_core/routing_checks.h"

#include <regex>
#include <set>

#include "base/files/files.h"
#include "base/text/text.h"

namespace standin {
namespace {

// Takes the place of the file when hasList can't read it: only these codes then count as present,
// and only for the two standard files.
bool isCommonList(std::string_view file, std::string_view code) {
  if (file == "geoip.dat") return IsOneOf(code, {"private", "cn", "ru", "ir"});
  return file == "geosite.dat" &&
         IsOneOf(code, {"private", "cn", "category-ads", "category-ads-all", "category-ru", "category-ir",
                        "google", "openai", "netflix", "apple", "meta", "speedtest"});
}

// An entry of the file begins with its code, as protobuf field 1.
bool hasList(const std::string& file, const std::string& code) {
  // main sets this variable to the program's folder unless the environment has it already.
  const char* folder = std::getenv("XRAY_LOCATION_ASSET");
  const Result<std::string> bytes = ReadFile(fmt::format("{}/{}", folder ? folder : ".", file));
  if (!bytes) return isCommonList(file, code);
  // The tag byte of a protobuf field 1 with a length is 10, the newline character, and the length
  // follows. So "cn" is sought as the bytes 10, 2, 'c', 'n', and the length keeps it from matching
  // the start of a longer code. Both sides are lowered so that case doesn't matter.
  return LowerAscii(*bytes).contains(std::string{'\n', static_cast<char>(code.size())} + LowerAscii(code));
}

// Returns whether the entry names a list, and fails if that is missing. `kind` is "geoip" or "geosite".
Result<bool> namesList(const std::string& entry, const std::string& kind) {
  // "geosite:cn@ads" gives the file geosite.dat and the code "cn", as the attribute after "@" is
  // cut off; "ext:my.dat:cn" gives my.dat and "cn". Anything else, including a list of the other
  // kind, returns false and is left to the caller.
  const std::vector<std::string> parts = Split(entry, ':');
  const bool isExternal = parts.size() == 3 && IsOneOf(parts.front(), {"ext", "ext-ip", "ext-domain"});
  if (!isExternal && (parts.size() != 2 || parts.front() != kind)) return false;
  const std::string file = isExternal ? parts[1] : kind + ".dat";
  std::string code = Split(parts.back(), '@').front();
  if (code.starts_with('!')) code.erase(0, 1);
  if (!hasList(file, code)) return Fail("{} is not in {}", entry, file);
  return true;
}

Result<void> loadDomains(const json::object& parent, std::string_view key) {
  // Only a missing list fails. The returned bool is dropped, since an entry that names no list is
  // an ordinary pattern.
  for (const std::string& entry : Texts(parent, key)) TRY(namesList(entry, "geosite"));
  return {};
}

Result<void> loadAddresses(const json::object& parent, std::string_view key) {
  for (std::string entry : Texts(parent, key)) {
    if (entry.starts_with('!')) entry.erase(0, 1);
    if (!TRY(namesList(entry, "geoip")) && !IsRange(entry))
      return Fail("{} is no IP address or range", entry);
  }
  return {};
}

Result<void> loadPorts(const json::object& rule, std::string_view key) {
  for (const std::string& range : CommaList(FindText(rule, key)))
    for (const std::string& end : Split(range, '-'))
      if (const std::int64_t port = ParseInteger(Trim(end)).value_or(-1); port < 0 || port > 65535)
        return Fail("{} is no port or range of ports", range);
  return {};
}

// Tags alone make no condition, and neither does a member that is null or an empty list.
bool hasCondition(const json::object& rule) {
  return std::ranges::any_of(rule, [](const json::key_value_pair& member) {
    const json::value& value = member.value();
    return !value.is_null() && value != json::array() &&
           IsOneOf(member.key(),
                   {"domain", "domains", "ip", "port", "network", "source", "sourceip", "user", "inboundtag",
                    "protocol", "attrs", "sourceport", "localip", "localport", "process", "vlessroute"});
  });
}

Result<void> checkExpression(std::string expression) {
  if (expression.starts_with("(?i)")) expression.erase(0, 4);  // std::regex has no such flag
  try {
    // Built only to see whether the constructor throws; the object is dropped at once.
    std::regex{expression};
    return {};
  } catch (const std::regex_error&) {
    return Fail("{} is no regular expression", Quoted(expression));
  }
}

}  // namespace

Result<void> LoadRouting(const json::object& routing) {
  TRY(CheckKinds(routing, json::kind::array, {"rules", "balancers"}));
  for (const json::object* rule : Objects(routing, "rules")) {
    // CreateRouting relies on this: a rule without an outboundTag has a balancerTag to look up.
    if (FindText(*rule, "outboundTag").empty() && FindText(*rule, "balancerTag").empty())
      return Fail("a rule has neither outboundTag nor balancerTag");
    for (const char* key : {"domain", "domains"}) TRY(loadDomains(*rule, key));
    for (const char* key : {"ip", "source", "sourceIP", "localIP"}) TRY(loadAddresses(*rule, key));
    for (const char* key : {"port", "sourcePort", "localPort"}) TRY(loadPorts(*rule, key));
  }
  for (const json::object* balancer : Objects(routing, "balancers")) {
    if (FindText(*balancer, "tag").empty() || Texts(*balancer, "selector").empty())
      return Fail("a balancer needs a tag and a selector");
    const std::string_view strategy = FindText(Member(*balancer, "strategy"), "type");
    // The empty text stands for a balancer that names no strategy.
    if (!IsOneOf(strategy, {"", "random", "roundrobin", "leastping", "leastload"}))
      return Fail("unknown strategy {}", Quoted(strategy));
  }
  return {};
}

Result<void> LoadDns(const json::object& dns) {
  for (const json::object* server : Objects(dns, "servers")) {
    if (!Has(*server, "address")) return Fail("a DNS server has no address");
    // A DNS server's domains follow the same rules as those of routing, so a missing geosite list
    // is refused here too.
    TRY(loadDomains(*server, "domains"));
  }
  return {};
}

Result<void> CreateRouting(const json::object& document) {
  const json::object& routing = Member(document, "routing");
  const bool isObserved = Has(document, "observatory") || Has(document, "burstObservatory");
  // Filled completely before the rules are tested. The views point into the document, which
  // outlives the set.
  std::set<std::string_view> balancers;
  for (const json::object* balancer : Objects(routing, "balancers")) {
    balancers.insert(FindText(*balancer, "tag"));
    // These two strategies choose by measured results, which an observatory has to deliver. A
    // fallbackTag brings the same need, whatever the strategy.
    const bool measures =
        IsOneOf(FindText(Member(*balancer, "strategy"), "type"), {"leastping", "leastload"});
    if ((measures || !FindText(*balancer, "fallbackTag").empty()) && !isObserved)
      return Fail("the balancer {} needs an observatory", FindText(*balancer, "tag"));
  }
  for (const json::object* rule : Objects(routing, "rules")) {
    if (!hasCondition(*rule)) return Fail("app/router: a rule with no effective fields");
    // Only "regexp:" entries are compiled, without their prefix of 7 characters.
    for (const std::string& domain : Texts(*rule, "domain"))
      if (domain.starts_with("regexp:")) TRY(checkExpression(domain.substr(7)));
    const std::string_view balancer = FindText(*rule, "balancerTag");
    // With an outboundTag the rule passes without a look at its balancer.
    if (FindText(*rule, "outboundTag").empty() && !balancers.contains(balancer))
      return Fail("app/router: balancer {} not found", balancer);
  }
  return {};
}

}  // namespace standin
