#include "servers/mtproto/proxy/config.h"

#include <ctime>

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "servers/mtproto/proxy/toml.h"

namespace servers::mtproto {
namespace {

constexpr std::size_t keySize = 16;
constexpr std::size_t adTagDigits = 32;

Result<std::string> textOf(const json::value& value) {
  if (!value.is_string()) return Fail("it must be a text");
  return std::string(value.get_string());
}

Result<void> readFlag(const json::value& value, bool& flag) {
  if (!value.is_bool()) return Fail("it must be true or false");
  flag = value.get_bool();
  return {};
}

Result<void> readNumber(const json::value& value, std::int64_t most, auto& number) {
  if (!value.is_int64() || value.get_int64() < 1 || value.get_int64() > most)
    return Fail("it must be a number from 1 to {}", most);
  number = static_cast<std::remove_reference_t<decltype(number)>>(value.get_int64());
  return {};
}

Result<void> readEndpoint(const json::value& value, net::Endpoint& endpoint) {
  endpoint = TRY(net::Endpoint::Parse(TRY(textOf(value))));
  return {};
}

Result<void> readAddresses(const json::value& value, AddressChoice& choice) {
  constexpr std::string_view names[] = {"prefer-ipv4", "prefer-ipv6", "only-ipv4", "only-ipv6"};
  const auto* const name = std::ranges::find(names, TRY(textOf(value)));
  if (name == std::end(names)) return Fail("it must be one of {}", fmt::join(names, ", "));
  choice = static_cast<AddressChoice>(name - names);
  return {};
}

Result<void> readProxies(const json::value& value, std::optional<net::Endpoint>& upstream) {
  constexpr std::string_view scheme = "socks5://";
  const json::array* const proxies = value.if_array();
  if (!proxies || proxies->size() != 1) return Fail("it must be a list of one proxy");
  const std::string url = TRY(textOf(proxies->front()));
  if (!url.starts_with(scheme)) return Fail("the proxy must be of SOCKS5");
  upstream = TRY(net::Endpoint::Parse(std::string_view(url).substr(scheme.size())));
  return {};
}

// Ad tags need no public address, as they have no effect.
Result<void> readPublicAddress(Config&, const json::value& value) {
  return net::Ip::Parse(TRY(textOf(value)));
}

struct Setting {
  std::string_view Key;
  Result<void> (*Read)(Config& config, const json::value& value);
};

constexpr std::int64_t mostConnections = 1'000'000'000;

constexpr Setting settings[] = {
    {"bind-to", [](Config& config, const json::value& value) { return readEndpoint(value, config.BindTo); }},
    {"debug", [](Config& config, const json::value& value) { return readFlag(value, config.Debug); }},
    {"proxy-protocol-listener",
     [](Config& config, const json::value& value) { return readFlag(value, config.ProxyProtocolListener); }},
    {"prefer-ip",
     [](Config& config, const json::value& value) { return readAddresses(value, config.Addresses); }},
    {"public-ipv4", readPublicAddress},
    {"public-ipv6", readPublicAddress},
    {"api-bind-to",
     [](Config& config, const json::value& value) { return readEndpoint(value, config.ApiBindTo); }},
    {"api-token",
     [](Config& config, const json::value& value) -> Result<void> {
       config.ApiToken = TRY(textOf(value));
       return {};
     }},
    {"domain-fronting.host",
     [](Config& config, const json::value& value) -> Result<void> {
       config.DomainFronting.Host = TRY(textOf(value));
       return {};
     }},
    {"domain-fronting.port",
     [](Config& config, const json::value& value) {
       return readNumber(value, 65'535, config.DomainFronting.Port);
     }},
    {"domain-fronting.proxy-protocol",
     [](Config& config, const json::value& value) {
       return readFlag(value, config.DomainFronting.ProxyProtocol);
     }},
    {"network.proxies",
     [](Config& config, const json::value& value) { return readProxies(value, config.Upstream); }},
    {"throttle.max-connections",
     [](Config& config, const json::value& value) {
       return readNumber(value, mostConnections, config.MaxConnections);
     }},
    {"defense.pending-handshakes.max-per-ip",
     [](Config& config, const json::value& value) {
       return readNumber(value, mostConnections, config.MaxPendingPerIP);
     }},
};

Result<void> readSecret(const std::string& text, ClientTerms& terms) {
  const auto bytes = HexDecode(text);
  if (!bytes || bytes->size() < keySize + 2 || bytes->front() != '\xee')
    return Fail("it must be a fake-TLS secret in hex");
  terms.Key = bytes->substr(1, keySize);
  terms.Domain = LowerAscii(bytes->substr(1 + keySize));
  return {};
}

Result<void> readAdTag(const std::string& text, ClientTerms& terms) {
  if (text.size() != adTagDigits || !HexDecode(text)) return Fail("it must have {} hex digits", adTagDigits);
  terms.HasAdTag = true;
  return {};
}

Result<void> readQuota(const std::string& text, ClientTerms& terms) {
  const auto bytes = text.ends_with('B') ? ParseInteger(text.substr(0, text.size() - 1)) : std::nullopt;
  if (!bytes || *bytes < 1) return Fail("it must be a number of bytes, such as 5B");
  terms.Quota = *bytes;
  return {};
}

Result<void> readExpiry(const std::string& text, ClientTerms& terms) {
  std::tm parts{};
  const char* const end = ::strptime(text.c_str(), "%Y-%m-%dT%H:%M:%SZ", &parts);
  if (!end || *end) return Fail("it must be a time such as 2027-01-01T00:00:00Z");
  terms.Expires = UnixMs(::timegm(&parts)) * 1000;
  return {};
}

Result<void> readTerm(std::string_view name, const json::value& value, ClientTerms& terms) {
  const std::string text = TRY(textOf(value));
  if (name == "secret") return readSecret(text, terms);
  if (name == "ad_tag") return readAdTag(text, terms);
  if (name == "quota") return readQuota(text, terms);
  if (name == "expires") return readExpiry(text, terms);
  return Fail("it is unknown");
}

Result<void> checkClients(const ClientList& clients) {
  for (const auto& [name, terms] : clients)
    if (terms.Key.empty()) return Fail("{} has no secret", Quoted(name));
  return {};
}

Result<void> readEntry(const TomlEntry& entry, Config& config) {
  const std::vector<std::string>& path = entry.Path;
  if (path.size() == 2 && path[0] == "secrets")
    return readTerm("secret", entry.Value, config.Clients[path[1]]);
  if (path.size() == 2 && path[0] == "secret-ad-tags")
    return readTerm("ad_tag", entry.Value, config.Clients[path[1]]);
  if (path.size() == 3 && path[0] == "secret-limits" && (path[2] == "quota" || path[2] == "expires"))
    return readTerm(path[2], entry.Value, config.Clients[path[1]]);
  const auto* const setting = std::ranges::find(settings, Join(path, "."), &Setting::Key);
  if (setting == std::end(settings)) return Fail("it is unknown");
  return setting->Read(config, entry.Value);
}

}  // namespace

Result<Config> ReadConfig(std::string_view toml) {
  Config config;
  for (const TomlEntry& entry : TRY(ReadToml(toml)))
    TRY(Wrap(readEntry(entry, config), "line {}: {}", entry.Line, Join(entry.Path, ".")));
  TRY(checkClients(config.Clients));
  if (config.BindTo.Port == 0 || config.ApiBindTo.Port == 0 || config.ApiToken.empty())
    return Fail("bind-to, api-bind-to and api-token must be there");
  return config;
}

Result<ClientList> ReadClients(const json::object& secrets) {
  ClientList clients;
  for (const auto& [name, entry] : secrets) {
    ClientTerms& terms = clients[name];
    if (!entry.is_object()) return Fail("{} is no object", Quoted(std::string_view(name)));
    for (const auto& [term, value] : entry.get_object())
      TRY(Wrap(readTerm(term, value, terms), "{} of {}", std::string_view(term),
               Quoted(std::string_view(name))));
  }
  TRY(checkClients(clients));
  return clients;
}

}  // namespace servers::mtproto
