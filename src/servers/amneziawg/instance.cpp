#include "servers/amneziawg/instance.h"

#include "base/text.h"
#include "model/protocols/tunnel_addresses.h"
#include "net/address_guard.h"

namespace servers::amneziawg {
namespace {

// An element of "clients".
struct Entry {
  std::string Email;
  bool Enable = false;
  std::string PublicKey;
  std::string PreSharedKey;
  std::vector<std::string> AllowedIPs;
  std::string ForwardedPorts;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Entry::Email>("email"),           Key<&Entry::Enable>("enable"),
        Key<&Entry::PublicKey>("publicKey"),   Key<&Entry::PreSharedKey>("preSharedKey"),
        Key<&Entry::AllowedIPs>("allowedIPs"), Key<&Entry::ForwardedPorts>("forwardedPorts"),
    };
    return fields;
  }
};

Result<std::vector<Peer>> readPeers(const json::value& settings) {
  std::vector<Peer> peers;
  for (const json::value& element : Elements(settings, "clients")) {
    if (!element.is_object()) return Fail("a client is not an object");
    Entry entry = TRY(FromJson<Entry>(element.get_object()));
    if (entry.Enable && !entry.PublicKey.empty() && !entry.AllowedIPs.empty())
      peers.push_back({std::move(entry.Email), std::move(entry.PublicKey), std::move(entry.PreSharedKey),
                       std::move(entry.AllowedIPs), std::move(entry.ForwardedPorts)});
  }
  return peers;
}

// Returns nullopt if the subnet has no such address.
std::optional<std::string> firstHostOf(const std::string& subnet, std::size_t addressSize) {
  const auto prefix = net::Prefix::Parse(subnet);
  if (!prefix || !IsPrefix(subnet) || prefix->Network.Bytes.size() != addressSize) return std::nullopt;
  const int hostBits = static_cast<int>(addressSize) * 8 - prefix->Bits;
  if (hostBits == 0) return std::nullopt;
  std::string bytes = prefix->Network.Bytes;
  for (int bit = 0; bit < hostBits; ++bit)
    bytes[addressSize - 1 - static_cast<std::size_t>(bit) / 8] &= static_cast<char>(~(1 << bit % 8));
  bytes.back() = static_cast<char>(bytes.back() | 1);
  return fmt::format("{}/{}", net::Address{bytes}.Text(), prefix->Bits);
}

}  // namespace

std::vector<std::string> Instance::Addresses() const {
  const std::string subnet =
      fmt::format("{}/{}", Server.SubnetIP, Server.SubnetCIDR > 0 ? Server.SubnetCIDR : 24);
  std::vector<std::string> addresses{firstHostOf(subnet, 4).value_or(subnet)};
  if (Server.IPv6Enabled)
    if (auto address = firstHostOf(Server.IPv6Subnet, 16)) addresses.push_back(*std::move(address));
  return addresses;
}

Result<std::optional<Instance>> InstanceFromInbound(const Inbound& inbound) {
  if (inbound.Protocol != "amneziawg") return Fail("its protocol is {}", Quoted(inbound.Protocol));
  const json::value settings = TRY(ParseJson(inbound.Settings.Text));
  auto server = TRY(AmneziaWGServerOf(settings));
  if (!server) return Fail("its settings have no server");
  std::vector<Peer> peers = TRY(readPeers(settings));
  if (peers.empty()) return std::nullopt;
  return Instance{.Id = inbound.Id,
                  .Tag = inbound.Tag,
                  .Listen = inbound.Listen,
                  .Port = inbound.Port,
                  .Server = *std::move(server),
                  .Peers = std::move(peers)};
}

}  // namespace servers::amneziawg
