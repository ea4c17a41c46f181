#include "model/protocols.h"

#include <algorithm>

std::span<const ProtocolInfo> Protocols() {
  static constexpr ProtocolInfo protocols[] = {
      {.Name = "vmess", .ClientCredential = Credential::Id, .HasStream = true},
      {.Name = "vless", .ClientCredential = Credential::Id, .HasStream = true, .HasFallbacks = true},
      {.Name = "trojan", .ClientCredential = Credential::Password, .HasStream = true, .HasFallbacks = true},
      {.Name = "shadowsocks",
       .ClientCredential = Credential::Password,
       .HasStream = true,
       .ListensOn = Tcp | Udp},
      {.Name = "wireguard", .ClientCredential = Credential::Key, .HasStream = true, .ListensOn = Udp},
      {.Name = "hysteria",
       .ClientCredential = Credential::Auth,
       .HasStream = true,
       .RunsOverQuic = true,
       .ListensOn = Udp},
      {.Name = "http", .HasStream = true},
      {.Name = "mixed", .HasStream = true, .ListensOn = Tcp | Udp},
      {.Name = "tunnel", .HasStream = true, .ListensOn = Tcp | Udp},
      {.Name = "tun"},
      {.Name = "mtproto",
       .ClientCredential = Credential::Secret,
       .NodeVersion = "v3.5.0",
       .ListensOn = Tcp,
       .OwnServer = "MTProto"},
      {.Name = "amneziawg",
       .ClientCredential = Credential::Key,
       .NodeVersion = "v3.7.0",
       .ListensOn = Udp,
       .OwnServer = "AmneziaWG",
       .Relays = {.First = 65101, .Count = 435}},
      {.Name = "tuic",
       .ClientCredential = Credential::IdAndPassword,
       .RunsOverQuic = true,
       .NodeVersion = "v3.8.0",
       .ListensOn = Udp,
       .OwnServer = "TUIC",
       .Relays = {.First = 64001, .Count = 1000}},
      {.Name = "masque",
       .ClientCredential = Credential::Password,
       .ToldApartByEmail = true,
       .HasStream = true,
       .RunsOverQuic = true,
       .NodeVersion = "v3.9.1"},
  };
  return protocols;
}

const ProtocolInfo& ProtocolOf(std::string_view name) {
  static constexpr ProtocolInfo unknown{};
  const auto found = std::ranges::find(Protocols(), name, &ProtocolInfo::Name);
  return found == Protocols().end() ? unknown : *found;
}

bool IsServedByCore(std::string_view protocol) { return ProtocolOf(protocol).OwnServer.empty(); }

std::vector<std::string> ProtocolsWhere(const std::function<bool(const ProtocolInfo&)>& selects) {
  std::vector<std::string> names;
  for (const ProtocolInfo& protocol : Protocols())
    if (selects(protocol)) names.emplace_back(protocol.Name);
  return names;
}

std::vector<std::string> RelayedProtocols() {
  return ProtocolsWhere([](const ProtocolInfo& protocol) { return protocol.Relays.Count > 0; });
}

std::int64_t RelayPort(std::string_view protocol, std::int64_t inboundId) {
  const RelayPorts& ports = ProtocolOf(protocol).Relays;
  return ports.Count ? ports.First + (std::max<std::int64_t>(inboundId, 1) - 1) % ports.Count : 0;
}
