#include "outbounds/trials/tcp.h"

#include "base/json/json_members.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/ports.h"

namespace outbounds {
namespace {

constexpr std::chrono::seconds patience(5);

bool isOneOf(std::string_view text, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](auto word) { return EqualIgnoringCase(text, word); });
}

void addServer(std::vector<std::string>& endpoints, const json::value& server) {
  const std::string_view host = FindText(server, "address");
  const std::int64_t port = IntegerOf(At(server, "port"));
  if (!host.empty() && port > 0) endpoints.push_back(JoinHostPort(host, port));
}

}  // namespace

// Servers listen as an inbound with the same stream would. Of those that do it on both, UDP is dialled.
bool IsOverUdp(const json::object& outbound) {
  const std::string protocol = LowerAscii(FindText(outbound, "protocol"));
  return InboundTransports(protocol, At(outbound, "streamSettings"), nullptr) & Udp;
}

std::vector<std::string> EndpointsOf(const json::object& outbound) {
  const std::string protocol = LowerAscii(FindText(outbound, "protocol"));
  const json::value& settings = At(outbound, "settings");
  std::vector<std::string> endpoints;
  const bool hasServers = isOneOf(protocol, {"http", "socks", "trojan", "shadowsocks"});
  const bool hasVnext = isOneOf(protocol, {"vless", "vmess"});
  if (hasServers || hasVnext)
    for (const json::value& server : Elements(settings, hasVnext ? "vnext" : "servers"))
      addServer(endpoints, server);
  // Without such a list, the only server stands right in the settings.
  if (endpoints.empty() && (hasServers || hasVnext || isOneOf(protocol, {"hysteria", "masque"})))
    addServer(endpoints, settings);
  if (protocol == "wireguard")
    for (const json::value& peer : Elements(settings, "peers"))
      if (const auto endpoint = FindText(peer, "endpoint"); !endpoint.empty())
        endpoints.emplace_back(endpoint);
  return endpoints;
}

TestOutboundResult TestOverTcp(const Context& caller, const json::object& outbound) {
  TestOutboundResult result{.Tag = std::string(FindText(outbound, "tag")), .Mode = "tcp"};
  if (isOneOf(FindText(outbound, "protocol"), {"blackhole", "freedom"}) || result.Tag == "blocked") {
    result.Error = "Outbound has no testable endpoint";
    return result;
  }
  const std::vector<std::string> endpoints = EndpointsOf(outbound);
  if (endpoints.empty()) {
    result.Error = "No testable endpoint";
    return result;
  }
  result.Endpoints = ConnectToAll(caller.WithTimeout(patience), endpoints);
  for (const TestEndpointResult& endpoint : result.Endpoints) {
    if (!endpoint.Success) continue;
    result.Delay = result.Success ? std::min(result.Delay, endpoint.Delay) : endpoint.Delay;
    result.Success = true;
  }
  if (!result.Success) result.Error = result.Endpoints.front().Error;
  return result;
}

}  // namespace outbounds
