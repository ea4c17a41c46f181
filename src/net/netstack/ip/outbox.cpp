/*
 * Builds outgoing packets in one byte string and hands them to the owner's hooks in batches. Add
 * reserves room, lets its caller write the message there, and has finish put the header in front
 * or cut the message into fragments. The first packet of a batch sets a timer, whose callback is
 * Flush. Flush moves the batch to leaving_ before calling hooks, so whatever a hook queues goes to
 * waiting_.
 */
#include "net/netstack/ip/outbox.h"

#include "base/random.h"
#include "net/netstack/ip/bytes.h"

namespace net::netstack {
namespace {

constexpr std::size_t largestSpareBuffer = 1 << 20;

void writeChecksum(const Packet& packet, std::span<char> message) {
  const bool isUdp = packet.Protocol == Protocol::Udp;
  char* const field = message.data() + (isUdp ? 6 : packet.Protocol == Protocol::Tcp ? 16 : 2);
  // The field lies inside the payload that is summed, so it must be 0 first.
  Write16(field, 0);
  const std::uint16_t checksum = PayloadChecksum(packet);
  Write16(field, isUdp && checksum == 0 ? 0xffff : checksum);  // in UDP, 0 means that there is none
}

}  // namespace

Outbox::Outbox(Loop& loop, const Sizes& sizes, Hooks hooks)
    : limits_(sizes),
      hooks_(std::make_shared<Hooks>(std::move(hooks))),
      lastId_(RandomBelow(1LL << 32)),
      timer_(loop, [this] { Flush(); }) {}

// Returns the room behind a header.
std::span<char> Outbox::append(std::size_t headerSize, std::size_t size) {
  std::string& bytes = waiting_.Bytes;
  const std::size_t before = bytes.size();
  const std::size_t after = before + headerSize + size;
  // The new bytes are left unset: the message must fill its whole room, and WriteHeader clears the
  // rest. The span dies when the string grows, so nothing may be queued until finish is done.
  bytes.resize_and_overwrite(after, [=](char*, std::size_t) { return after; });
  return std::span(bytes).subspan(before + headerSize);
}

void Outbox::finish(Packet& packet, std::span<char> message, std::size_t mtu) {
  if (!timer_.IsSet()) timer_.SetAt({});
  packet.Payload = {message.data(), message.size()};
  // This precedes any splitting, because the checksum covers the whole message.
  writeChecksum(packet, message);
  ++lastId_;
  const std::size_t headerSize = HeaderSize(packet);
  if (headerSize + message.size() <= mtu) {
    WriteHeader(message.data() - headerSize, packet, lastId_);
    waiting_.Entries.push_back({packet.Destination, headerSize + message.size()});
    return;
  }

  // The payload is a view into waiting_.Bytes, which is now cut back and overwritten by the
  // fragments.
  const std::string whole(packet.Payload);
  waiting_.Bytes.resize(waiting_.Bytes.size() - headerSize - whole.size());
  packet.Fragment.emplace();
  // Offsets count in units of 8 bytes. With an MTU of 1420, IPv6 leaves 1372 bytes behind its 48
  // of headers, so each fragment but the last carries 1368.
  const std::size_t step = (mtu - HeaderSize(packet)) / 8 * 8;
  for (std::size_t offset = 0; offset < whole.size(); offset += step) {
    packet.Payload = std::string_view(whole).substr(offset, step);
    packet.Fragment = {lastId_, offset, offset + step >= whole.size()};
    AppendPacket(waiting_.Bytes, packet, lastId_);
    waiting_.Entries.push_back({packet.Destination, HeaderSize(packet) + packet.Payload.size()});
  }
}

void Outbox::Flush() {
  if (waiting_.Entries.empty()) return;
  const auto alive = shared_from_this();
  const auto hooks = hooks_;
  timer_.Cancel();
  std::swap(leaving_, waiting_);
  waiting_.Bytes.clear();
  waiting_.Entries.clear();

  std::string_view rest = leaving_.Bytes;
  for (const Entry& entry : leaving_.Entries) {
    // A hook may call Close, which resets hooks_ and so ends the sending; the local copy keeps the
    // running function alive.
    if (hooks_ && !entry.IsDropped) hooks->Send(rest.substr(0, entry.Size));
    rest.remove_prefix(entry.Size);
  }
  leaving_.Entries.clear();
  if (leaving_.Bytes.capacity() > largestSpareBuffer)
    std::exchange(leaving_, {});  // assigning would not free it
  if (hooks_) hooks->BatchEnded();
}

void Outbox::DropTo(const Ip& destination) {
  for (Batch* batch : {&waiting_, &leaving_})
    for (Entry& entry : batch->Entries) entry.IsDropped |= entry.Destination == destination;
}

void Outbox::Close() {
  // Entries in leaving_ mean that a hook is calling from Flush, whose batch a second Flush would
  // swap away.
  if (leaving_.Entries.empty()) Flush();
  hooks_.reset();
  timer_.Cancel();
  waiting_ = {};
}

}  // namespace net::netstack
