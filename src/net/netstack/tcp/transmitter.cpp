#include "net/netstack/tcp/transmitter.h"

#include "net/netstack/ip/bytes.h"

namespace net::netstack {
namespace {

constexpr std::uint8_t ownWindowShift = 8;
constexpr std::size_t largestUnscaledWindow = 0xffff;

std::size_t headersFor(const Ip& address) { return Segment::HeaderSize + (address.IsV4() ? 20 : 40); }

// Returns the option with the blocks that are in use, or nothing.
std::string sackOptionOf(std::span<const SackBlock> islands) {
  std::string option;
  for (const SackBlock& island : islands) {
    if (island.Begin == island.End) break;
    if (option.empty()) option = {1, 1, 5, 2};
    option.resize(option.size() + 8);
    Write32(&option[option.size() - 8], island.Begin);
    Write32(&option[option.size() - 4], island.End);
    option[3] += 8;
  }
  return option;
}

}  // namespace

std::size_t Transmitter::LargestPayload() const {
  return mtu_ - headersFor(path_.Remote.Ip) - (hasTimestamps_ ? Segment::TimestampSize : 0);
}

Terms Transmitter::ownTerms() const {
  const std::size_t size = outbox_.Limits().LargestFromPeers - headersFor(path_.Remote.Ip);
  return {static_cast<std::uint16_t>(size), ownWindowShift, true};
}

void Transmitter::SendSyn() { send(Segment::Syn, Sequence, ownTerms().Write()); }

void Transmitter::AnswerSyn(const Terms& asked) {
  Terms terms = ownTerms();
  if (!asked.WindowShift) terms.WindowShift.reset();
  terms.AllowsSack = asked.AllowsSack;
  terms.Timestamp = asked.Timestamp;
  send(Segment::Syn | Segment::Ack, Sequence, terms.Write());
}

void Transmitter::Agree(const Terms& peer) {
  ++Sequence;
  toldWindowEnd_ = Received.Next + Received.Window;
  if (peer.WindowShift) windowShift_ = ownWindowShift;
  reportsIslands_ = peer.AllowsSack;
  hasTimestamps_ = peer.Timestamp.has_value();
  Received.Timestamp = peer.Timestamp.value_or(0);
}

std::string Transmitter::timestampOption() const {
  return hasTimestamps_ ? TimestampOption(Received.Timestamp) : "";
}

void Transmitter::SendAck() {
  std::string options = timestampOption();
  const auto islands = std::span(Received.Islands).first(hasTimestamps_ ? MostIslands : 1 + MostIslands);
  if (reportsIslands_) options += sackOptionOf(islands);
  send(Segment::Ack, Sequence, options);
}

void Transmitter::SendReset() { send(Segment::Rst | Segment::Ack, Sequence); }

void Transmitter::Send(std::uint32_t sequence, std::uint8_t flags, const SendBuffer& buffer,
                       std::uint64_t offset, std::size_t size) {
  send(flags | Segment::Ack, sequence, timestampOption(), size,
       [&](std::span<char> room) { buffer.Copy(offset, room); });
}

void Transmitter::send(std::uint8_t flags, std::uint32_t sequence, std::string_view options) {
  send(flags, sequence, options, 0, [](std::span<char>) {});
}

template <class Write>
void Transmitter::send(std::uint8_t flags, std::uint32_t sequence, std::string_view options, std::size_t size,
                       const Write& write) {
  const std::size_t window = std::min<std::size_t>(Received.Window >> windowShift_, largestUnscaledWindow);
  const Segment header{.Path = {path_.Remote, path_.Local},
                       .Sequence = sequence,
                       .Acknowledged = flags & Segment::Ack ? Received.Next : 0,
                       .Flags = flags,
                       .Window = static_cast<std::uint16_t>(window),
                       .Options = options};
  const std::size_t headerSize = Segment::HeaderSize + options.size();
  outbox_.Add(
      path_.Local.Ip, path_.Remote.Ip, Protocol::Tcp, headerSize + size,
      [&](std::span<char> segment) {
        header.WriteHeader(segment.data());
        write(segment.subspan(headerSize));
      },
      mtu_);
  toldWindowEnd_ = Received.Next + (window << windowShift_);
  Received.IsAckDue = false;
}

}  // namespace net::netstack
