#include "core/config/dns_servers.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "net/address_guard.h"

namespace core {
namespace {

struct DnsEndpoint {
  std::string Host;
  std::int64_t Port = 0;
};

// Returns the port of a type that takes another one only from the address, or nullopt: the usual one is 53.
std::optional<std::int64_t> portOfType(std::string_view address) {
  constexpr std::pair<std::string_view, std::int64_t> types[] = {{"https", 443}, {"h2c", 443}};
  const std::size_t end = address.find("://");
  for (const auto& [type, port] : types)
    if (end != address.npos && EqualIgnoringCase(Trim(address.substr(0, end)), type)) return port;
  return std::nullopt;
}

// "tcp://[fd00::53]:5353/path", with or without each of its parts.
DnsEndpoint splitAddressHostPort(std::string_view address) {
  const std::int64_t usual = portOfType(address).value_or(53);
  std::string rest = Trim(address);
  if (const std::size_t scheme = rest.find("://"); scheme != rest.npos) rest.erase(0, scheme + 3);
  rest.resize(std::min(rest.find('/'), rest.size()));
  if (const std::size_t bracket = rest.find(']'); rest.starts_with('[') && bracket != rest.npos) {
    const std::string_view after = std::string_view(rest).substr(bracket + 1);
    return {rest.substr(1, bracket - 1),
            after.starts_with(':') ? ParseInteger(after.substr(1)).value_or(usual) : usual};
  }
  const std::size_t colon = rest.find(':');
  if (colon == rest.npos || colon != rest.rfind(':')) return {rest, usual};  // a name, or a bare IPv6 address
  return {rest.substr(0, colon), ParseInteger(rest.substr(colon + 1)).value_or(usual)};
}

std::int64_t explicitPort(const json::value& server) {
  const std::int64_t port = PositiveInteger(server, "port");
  return port < 65536 ? port : 0;
}

// Returns nullopt for host names and public addresses.
std::optional<DnsEndpoint> endpointIn(const json::value& server) {
  const std::string address(server.is_string() ? std::string_view(server.get_string())
                                               : FindText(server, "address"));
  DnsEndpoint endpoint = splitAddressHostPort(address);
  if (const std::int64_t port = explicitPort(server); port > 0 && !portOfType(address)) endpoint.Port = port;
  const auto ip = net::Address::Parse(endpoint.Host);
  if (!ip || !net::IsBlockedIP(*ip)) return std::nullopt;
  return DnsEndpoint{ip->Text(), endpoint.Port};
}

}  // namespace

DnsServersByPort PrivateDnsServers(const json::value& dns) {
  DnsServersByPort byPort;
  for (const json::value& server : Elements(dns, "servers"))
    if (const auto endpoint = endpointIn(server)) byPort[endpoint->Port].insert(endpoint->Host);
  return byPort;
}

}  // namespace core
