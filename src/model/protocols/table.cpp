#include "model/protocols/table.h"

#include <algorithm>

namespace {

constexpr Identity id{"id", &Client::ID};
constexpr Identity password{"password", &Client::Password};
constexpr Identity auth{"auth", &Client::Auth};
constexpr Identity publicKey{"publicKey", &Client::PublicKey};
constexpr Identity secret{"secret", &Client::Secret};

}  // namespace

std::span<const ProtocolInfo> Protocols() {
  static constexpr ProtocolInfo protocols[] = {
      {.Name = "vmess",
       .ClientCredential = Credential::Id,
       .ToldApartBy = &id,
       .HasClients = true,
       .HasStream = true,
       .UsersChangeLive = true,
       .NodeCanHost = true},
      {.Name = "vless",
       .ClientCredential = Credential::Id,
       .ToldApartBy = &id,
       .HasClients = true,
       .HasStream = true,
       .UsersChangeLive = true,
       .NodeCanHost = true},
      {.Name = "trojan",
       .ClientCredential = Credential::Password,
       .ToldApartBy = &password,
       .HasClients = true,
       .HasStream = true,
       .UsersChangeLive = true,
       .NodeCanHost = true},
      {.Name = "shadowsocks",
       .ClientCredential = Credential::Password,
       .ToldApartBy = &password,
       .HasClients = true,
       .HasStream = true,
       .UsersChangeLive = true,
       .NodeCanHost = true},
      {.Name = "wireguard",
       .ClientCredential = Credential::Key,
       .ToldApartBy = &publicKey,
       .HasClients = true,
       .HasStream = true,
       .UsersChangeLive = true,
       .NodeCanHost = true},
      {.Name = "hysteria",
       .ClientCredential = Credential::Auth,
       .ToldApartBy = &auth,
       .HasClients = true,
       .HasStream = true,
       .UsersChangeLive = true,
       .NodeCanHost = true},
      {.Name = "http"},
      {.Name = "mixed"},
      {.Name = "tunnel", .HasStream = true},
      {.Name = "tun"},
      {.Name = "mtproto",
       .ClientCredential = Credential::Secret,
       .ToldApartBy = &secret,
       .ServedBy = Server::Mtproto,
       .HasClients = true,
       .NodeCanHost = true,
       .NodeVersion = "v3.5.0"},
      {.Name = "amneziawg",
       .ClientCredential = Credential::Key,
       .ToldApartBy = &publicKey,
       .ServedBy = Server::AmneziaWG,
       .HasClients = true,
       .NodeCanHost = true,
       .NodeVersion = "v3.7.0"},
      {.Name = "tuic",
       .ClientCredential = Credential::IdAndPassword,
       .ToldApartBy = &id,
       .ServedBy = Server::Tuic,
       .HasClients = true,
       .NodeCanHost = true,
       .NodeVersion = "v3.8.0"},
      {.Name = "masque",
       .ClientCredential = Credential::Password,
       .HasClients = true,
       .HasStream = true,
       .UsersChangeLive = true,
       .NodeCanHost = true,
       .NodeVersion = "v3.9.1"},
  };
  return protocols;
}

const ProtocolInfo* FindProtocol(std::string_view name) {
  const auto found = std::ranges::find(Protocols(), name, &ProtocolInfo::Name);
  return found == Protocols().end() ? nullptr : &*found;
}

bool IsServedByCore(std::string_view protocol) {
  const ProtocolInfo* info = FindProtocol(protocol);
  return !info || info->ServedBy == Server::Core;
}
