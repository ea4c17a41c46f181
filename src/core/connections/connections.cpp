#include "core/connections/connections.h"

#include "core/config/socket_files.h"
#include "model/ports.h"
#include "model/stream/rules.h"
#include "model/stream/transports.h"

namespace core {
namespace {

// Looks at the text alone, as the settings may hold thousands of clients.
bool hasFallbacks(std::string_view settings) {
  constexpr std::string_view key = "\"fallbacks\"";
  const std::size_t at = settings.find(key);
  if (at == settings.npos) return false;
  const std::string_view list = settings.substr(at + key.size());
  const std::size_t first = list.find_first_not_of(" \t\r\n:[");
  return first != list.npos && list[first] == '{';
}

// Visitors of a fallback are nobody's clients, and a proxy in front may tell the core another source.
bool namesAll(const InboundConfig& inbound, const json::value& stream) {
  const StreamTransport* transport = FindTransport(FindText(stream, "network"));
  const json::object* options = FindObject(stream, "sockopt");
  return !(transport && transport->IsSplit) && !AcceptsProxyProtocol(stream) &&
         !(options && !Elements(*options, "trustedXForwardedFor").empty()) &&
         !hasFallbacks(inbound.Settings.Text);
}

}  // namespace

Door DoorOf(const InboundConfig& inbound) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  // Only these protocols need their settings to tell, which may hold thousands of clients.
  const bool isListed = inbound.Protocol == "shadowsocks" || inbound.Protocol == "tunnel";
  const json::value settings =
      isListed ? ParseJson(inbound.Settings.Text).value_or(nullptr) : json::value(nullptr);
  return {.Tag = inbound.Tag,
          .Protocol = inbound.Protocol,
          .Port = inbound.Port,
          .SocketPath = SocketPathOf(inbound),
          .Transports = StreamUsesUdp(stream) ? Udp : InboundTransports(inbound.Protocol, stream, settings),
          .AcceptsProxyProtocol = AcceptsProxyProtocol(stream),
          .NamesAll = namesAll(inbound, stream)};
}

bool EndsWithItsUser(const Door& door) { return door.Protocol == "wireguard"; }

std::chrono::seconds FadingTime(const Door& door) {
  using namespace std::chrono_literals;
  // An association of Shadowsocks, over which nothing comes any more, is kept for 5 min.
  return door.Protocol == "shadowsocks" ? 300s : 40s;
}

}  // namespace core
