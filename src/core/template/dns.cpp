#include "core/template/dns.h"

#include "base/text/text.h"
#include "net/address_guard.h"

namespace core {
namespace {

// Types -----------------------------------------------------------------------------------------------------

bool isText(const json::value& value) { return value.is_string(); }
bool isFlag(const json::value& value) { return value.is_bool(); }
bool isNumber(const json::value& value) { return value.is_int64() && value.get_int64() >= 0; }
bool isPort(const json::value& value) { return isNumber(value) && value.get_int64() <= 65535; }
bool isList(const json::value& value) { return value.is_array(); }
bool isObject(const json::value& value) { return value.is_object(); }
bool isTexts(const json::value& value) {
  return isText(value) || (isList(value) && std::ranges::all_of(value.get_array(), isText));
}

struct Member {
  std::string_view Key;
  bool (*Fits)(const json::value&);
};

constexpr Member ofSection[] = {
    {"servers", isList},
    {"hosts", isObject},
    {"clientIp", isText},
    {"tag", isText},
    {"queryStrategy", isText},
    {"script", isText},
    {"disableCache", isFlag},
    {"serveStale", isFlag},
    {"serveExpiredTTL", isNumber},
    {"disableFallback", isFlag},
    {"disableFallbackIfMatch", isFlag},
    {"enableParallelQuery", isFlag},
    {"useSystemHosts", isFlag},
};
constexpr Member ofServer[] = {
    {"port", isPort},
    {"clientIp", isText},
    {"tag", isText},
    {"queryStrategy", isText},
    {"domains", isTexts},
    {"expectIPs", isTexts},
    {"expectedIPs", isTexts},
    {"unexpectedIPs", isTexts},
    {"skipFallback", isFlag},
    {"finalQuery", isFlag},
    {"disableCache", isFlag},
    {"serveStale", isFlag},
    {"serveExpiredTTL", isNumber},
    {"timeoutMs", isNumber},
};

Result<void> checkTypes(const json::value& object, std::span<const Member> members,
                        const std::string& place) {
  for (const Member& member : members) {
    const json::value* value = FindMember(object, member.Key);
    if (value && !value->is_null() && !member.Fits(*value))
      return Fail("invalid DNS config: {}{} has a value of the wrong type", place, member.Key);
  }
  return {};
}

// Content ---------------------------------------------------------------------------------------------------

Result<void> validateServer(const std::string& label, const json::value& server) {
  if (server.is_string()) {
    if (Trim(server.get_string()).empty()) return Fail("{} is empty", label);
    return {};
  }
  if (!server.is_object()) return Fail("{} must be a string or an object", label);
  if (!FindObject(server, "address") && Trim(FindText(server, "address")).empty())
    return Fail("{} needs a non-empty \"address\"", label);
  return {};
}

Result<void> validateClientIP(const std::string& label, const json::value& owner) {
  const std::string_view ip = FindText(owner, "clientIp");
  if (!ip.empty() && !net::Address::Parse(ip)) return Fail("{} clientIp must be an IP address", label);
  return {};
}

Result<void> validate(const json::value& dns) {
  TRY(checkTypes(dns, ofSection, ""));
  const auto servers = Elements(dns, "servers");
  for (std::size_t i = 0; i < servers.size(); ++i)
    TRY(checkTypes(servers[i], ofServer, fmt::format("servers[{}].", i)));
  if (servers.empty()) return Fail("\"servers\" must list at least one DNS server");

  const auto label = [](std::size_t i) { return fmt::format("DNS server #{}", i + 1); };
  for (std::size_t i = 0; i < servers.size(); ++i) TRY(validateServer(label(i), servers[i]));
  TRY(validateClientIP("dns", dns));
  for (std::size_t i = 0; i < servers.size(); ++i) TRY(validateClientIP(label(i), servers[i]));
  return {};
}

}  // namespace

Result<std::optional<json::object>> ParseDNS(std::string_view text) {
  if (Trim(text).empty()) return std::nullopt;
  json::value dns = TRY(Wrap(ParseJson(text), "invalid DNS JSON"));
  if (dns.is_array()) dns = json::object{{"servers", json::value(std::move(dns))}};
  if (!dns.is_object()) return Fail("DNS config must be a JSON object or an array of servers");
  TRY(validate(dns));
  return std::move(dns.get_object());
}

}  // namespace core
