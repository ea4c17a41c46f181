/*
 * Turns what the AmneziaWG servers report about their peers into rows for display. Each served
 * inbound from the database is converted to a server instance, whose diagnosis yields one row per
 * client; the rows of all inbounds are then filtered, sorted and cut to the wanted count. A second
 * entry point returns the raw diagnosis of a single inbound. Nothing is kept between calls.
 */
#include "runtime/servers/amneziawg_activity.h"

#include <limits>

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "store/inbounds/rows.h"
#include "store/inbounds/served.h"

namespace runtime {
namespace {

// In milliseconds. The comparison is strict, so a handshake exactly 180,000 ms old no longer
// counts as online.
constexpr UnixMs onlineWindow = 180'000;

// A plain cast would turn a counter above 2^63 - 1 into a negative number.
std::int64_t clamped(std::uint64_t bytes) {
  constexpr std::uint64_t most = std::numeric_limits<std::int64_t>::max();
  return static_cast<std::int64_t>(std::min(bytes, most));
}

// Expects `filter` in lower case already, as only the peer's texts are lowered here. They are
// joined by spaces, so a filter with a space may match the end of one and the start of the next.
bool matches(const PeerActivity& peer, const std::string& filter) {
  return LowerUnicode(Join({peer.Email, peer.Tag, peer.Interface, peer.Endpoint, peer.AllowedIPs}, " "))
      .contains(filter);
}

}  // namespace

std::span<const Field> PeerActivity::Fields() {
  static constexpr Field fields[] = {
      Key<&PeerActivity::Interface>("interface"), Key<&PeerActivity::Tag>("tag"),
      Key<&PeerActivity::InboundId>("inboundId"), Key<&PeerActivity::Email>("email"),
      Key<&PeerActivity::Endpoint>("endpoint"),   Key<&PeerActivity::AllowedIPs>("allowedIPs"),
      Key<&PeerActivity::Handshake>("handshake"), Key<&PeerActivity::Up>("up"),
      Key<&PeerActivity::Down>("down"),           Key<&PeerActivity::Online>("online"),
  };
  return fields;
}

std::vector<PeerActivity> GetPeerActivity(db::Handle& handle, const servers::amneziawg::Servers& servers,
                                          std::size_t count, std::string_view filter, UnixMs now) {
  std::vector<PeerActivity> peers;
  const auto inbounds = store::GetServedInbounds(handle, "amneziawg");
  if (logger::WarnIfFailed(inbounds, "amneziawg logs: list inbounds failed")) return peers;
  for (const Inbound& inbound : *inbounds) {
    // A failed conversion and an inbound without an instance both end as nullopt, so neither keeps
    // the other inbounds from being listed.
    const auto instance = servers::amneziawg::InstanceFromInbound(inbound).value_or(std::nullopt);
    if (!instance) continue;
    for (auto& client : servers.Diagnose(instance->Id, instance->Peers).Clients)
      peers.push_back({.Interface = instance->InterfaceName(),
                       .Tag = instance->Tag,
                       .InboundId = instance->Id,
                       .Email = std::move(client.Email),
                       .Endpoint = std::move(client.Endpoint),
                       .AllowedIPs = std::move(client.AllowedIPs),
                       .Handshake = client.LastHandshake,
                       .Up = clamped(client.RxBytes),
                       .Down = clamped(client.TxBytes),
                       .Online = client.Connected() && now - client.LastHandshake < onlineWindow});
  }
  const std::string wanted = LowerUnicode(Trim(filter));
  // Must precede the cut below, or matches beyond the first `count` peers would be lost.
  if (!wanted.empty()) std::erase_if(peers, [&](const PeerActivity& peer) { return !matches(peer, wanted); });
  std::ranges::sort(peers, [](const PeerActivity& a, const PeerActivity& b) {
    // Handshakes are compared b to a, emails a to b: 900, 500, 0 is the order, and equal times go
    // by email.
    return std::tie(b.Handshake, a.Email) < std::tie(a.Handshake, b.Email);
  });
  if (peers.size() > count) peers.resize(count);
  return peers;
}

Result<servers::amneziawg::Diagnostics> GetAmneziaWGDiagnostics(db::Handle& handle,
                                                                const servers::amneziawg::Servers& servers,
                                                                std::int64_t inboundId) {
  const Inbound inbound = TRY(store::GetInbound(handle, inboundId));
  if (inbound.Protocol != "amneziawg") return Fail("inbound {} is not an AmneziaWG inbound", inboundId);
  const auto instance = servers::amneziawg::InstanceFromInbound(inbound).value_or(std::nullopt);
  return instance ? servers.Diagnose(inboundId, instance->Peers) : servers::amneziawg::Diagnostics();
}

}  // namespace runtime
