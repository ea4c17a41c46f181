/*
 * Collects fragments by association and packet number until a datagram is whole. Feed relies on
 * packets that passed IsValid, as it uses FragID as an index and reads the address of a lone
 * fragment unchecked. Stale partials go only when a further packet comes in.
 */
#include "servers/tuic/reassembler.h"

namespace servers::tuic {
namespace {

constexpr std::size_t mostPartials = 32;
constexpr std::chrono::seconds patience(10);

}  // namespace

// A FragTotal of 0 fails too, as no FragID is below it.
bool IsValid(const Packet& packet) {
  return packet.FragID < packet.FragTotal && packet.Address.has_value() == (packet.FragID == 0);
}

std::optional<Reassembler::Datagram> Reassembler::Feed(const Packet& packet, net::Moment now) {
  std::erase_if(partials_, [&](const auto& partial) { return partial.second.UpdatedAt + patience < now; });
  const Key key(packet.AssocID, packet.PktID);
  if (packet.FragTotal == 1) {
    partials_.erase(key);
    return Datagram{*packet.Address, packet.Data};
  }

  auto place = partials_.find(key);
  if (place == partials_.end()) {
    if (partials_.size() >= mostPartials) dropOldest();
    place = partials_.emplace(key, Partial()).first;
    place->second.Fragments.resize(packet.FragTotal);
  }
  Partial& partial = place->second;
  const auto drop = [&] {
    partials_.erase(place);
    return std::nullopt;
  };
  if (partial.Fragments.size() != packet.FragTotal) return drop();
  std::optional<std::string>& fragment = partial.Fragments[packet.FragID];
  // A repeated fragment is ignored and doesn't renew UpdatedAt. Different data under the same
  // number spoils the whole datagram, as nothing tells which is right.
  if (fragment && *fragment == packet.Data) return std::nullopt;
  if (fragment || partial.Size + packet.Data.size() > largestPacket_) return drop();

  fragment = packet.Data;
  partial.Size += packet.Data.size();
  partial.UpdatedAt = now;
  if (packet.Address) partial.Target = *packet.Address;
  if (++partial.Received < packet.FragTotal) return std::nullopt;

  // The result views `joined_`, not the partial, which is erased before the return.
  joined_.clear();
  for (const auto& each : partial.Fragments) joined_ += *each;
  const Address target = std::move(partial.Target);
  partials_.erase(place);
  return Datagram{target, joined_};
}

// Most partial datagrams have lost a fragment, and are never completed.
void Reassembler::dropOldest() {
  // Feed calls this only with a full map, so there is an element to erase.
  partials_.erase(
      std::ranges::min_element(partials_, {}, [](const auto& partial) { return partial.second.UpdatedAt; }));
}

void Reassembler::Forget(std::uint16_t assocID) {
  std::erase_if(partials_, [&](const auto& partial) { return partial.first.first == assocID; });
}

}  // namespace servers::tuic
