// Each incomplete packet stands in partials_ and, under its source, in bySource_. memory_ is the sum of what
// they take.
#include "net/netstack/ip/reassembly.h"

namespace net::netstack {
namespace {

constexpr std::chrono::seconds patience{15};
constexpr std::size_t mostPerSource = 16;
constexpr std::size_t mostPieces = 128;  // enough for the largest packet at an MTU of 576
constexpr std::size_t mostMemory = 8 << 20;
constexpr std::size_t overhead = 256;  // of a piece or a packet, in bytes

}  // namespace

// Keeps the pieces free of overlaps, so that Received equals Size exactly when no gap is left. An
// exact duplicate changes nothing and counts as success.
bool Reassembly::Partial::Insert(const Fragment& place, std::string_view bytes) {
  const auto endOf = [](const auto& piece) { return piece.first + piece.second.size(); };
  const std::size_t end = place.Offset + bytes.size();
  const auto next = Pieces.lower_bound(place.Offset);
  const bool isDuplicate = next != Pieces.end() && next->first == place.Offset && next->second == bytes;
  if (isDuplicate) return true;

  if (Pieces.size() == mostPieces || end > Size.value_or(LargestPayload(Source))) return false;
  // Nothing may lie behind the last fragment, and no piece may reach into the next: 1488 bytes at
  // offset 1480 end at 2968 and contradict a piece at 2960.
  if (next != Pieces.end() && (place.IsLast || next->first < end)) return false;
  if (next != Pieces.begin() && endOf(*std::prev(next)) > place.Offset) return false;
  if (place.IsLast) Size = end;
  Pieces.emplace_hint(next, place.Offset, bytes);
  Received += bytes.size();
  return true;
}

// Counts the packet itself as one more piece: two pieces of 1480 bytes take 2960 + 3 * 256 = 3728.
std::size_t Reassembly::Partial::Memory() const { return Received + overhead * (Pieces.size() + 1); }

std::optional<std::string> Reassembly::Add(const Packet& fragment, Moment now) {
  // An empty piece would fill no gap, yet make Insert refuse the real one at its offset.
  if (fragment.Payload.empty()) return std::nullopt;
  // All packets get the same patience, so the front one expires first. This runs only when a
  // fragment arrives, and before it is stored, so memory_ can exceed the limit by what that
  // fragment adds.
  while (!partials_.empty() && (partials_.front().Deadline <= now || memory_ > mostMemory))
    drop(partials_.begin());

  const Position partial = findOrStart(fragment, now);
  // Insert changes what Memory returns, so the old amount is taken out first and the new one added
  // after it.
  memory_ -= partial->Memory();
  const bool fits = partial->Insert(*fragment.Fragment, fragment.Payload);
  memory_ += partial->Memory();
  // While the last fragment is missing, Size is empty and thus unequal. A contradicting fragment
  // goes on to drop the whole packet.
  if (fits && partial->Size != partial->Received) return std::nullopt;

  std::optional<std::string> whole;
  if (fits) {
    whole.emplace().reserve(partial->Received);
    for (const auto& [offset, bytes] : partial->Pieces) *whole += bytes;
  }
  drop(partial);
  return whole;
}

void Reassembly::DropFrom(const Ip& source) {
  while (bySource_.contains(source)) drop(bySource_[source].back());
}

Reassembly::Position Reassembly::findOrStart(const Packet& fragment, Moment now) {
  std::vector<Position>& known = bySource_[fragment.Source];
  for (const Position partial : known) {
    if (partial->Id == fragment.Fragment->Id && partial->Destination == fragment.Destination &&
        partial->Protocol == fragment.Protocol)
      return partial;
  }
  // This leaves 15 entries, so drop does not erase the vector that `known` refers to.
  if (known.size() == mostPerSource) drop(known.front());
  partials_.push_back(
      {fragment.Source, fragment.Destination, fragment.Protocol, fragment.Fragment->Id, now + patience});
  memory_ += partials_.back().Memory();
  return known.emplace_back(std::prev(partials_.end()));
}

// An empty vector is erased with its key, which also ends the loop in DropFrom. Source and Memory
// are read before the packet is destroyed.
void Reassembly::drop(Position partial) {
  const auto known = bySource_.find(partial->Source);
  std::erase(known->second, partial);
  if (known->second.empty()) bySource_.erase(known);
  memory_ -= partial->Memory();
  partials_.erase(partial);
}

}  // namespace net::netstack
