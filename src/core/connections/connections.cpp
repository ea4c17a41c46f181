#include "core/connections/connections.h"

#include "core/config/socket_files.h"
#include "model/ports.h"
#include "model/stream/client_values.h"
#include "model/stream/rules.h"

namespace core {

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
          .HopsPorts = !HysteriaHopPorts(stream).empty()};
}

bool EndsWithItsUser(const Door& door) { return door.Protocol == "wireguard"; }

std::chrono::seconds FadingTime(const Door& door) {
  using namespace std::chrono_literals;
  // An association of Shadowsocks, over which nothing comes any more, is kept for 5 min.
  return door.Protocol == "shadowsocks" ? 300s : 40s;
}

}  // namespace core
