#include "servers/amneziawg/instance.h"

#include "base/text/text.h"

namespace servers::amneziawg {
namespace {

// An element of "clients".
struct Entry : Peer {
  bool Enable = false;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Entry::Email>("email"),           Key<&Entry::Enable>("enable"),
        Key<&Entry::PublicKey>("publicKey"),   Key<&Entry::PresharedKey>("preSharedKey"),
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
      peers.push_back(std::move(entry));
  }
  return peers;
}

}  // namespace

Result<std::optional<Instance>> InstanceFromInbound(const Inbound& inbound) {
  if (inbound.Protocol != "amneziawg") return Fail("its protocol is {}", Quoted(inbound.Protocol));
  const json::value settings = TRY(ParseJson(inbound.Settings.Text));
  auto server = TRY(AmneziaWGServerOf(settings));
  if (!server) return Fail("its settings have no server");
  TRY(ValidateInterfaces(*server));  // they may come from a backup, and end in commands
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
