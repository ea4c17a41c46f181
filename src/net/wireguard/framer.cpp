#include "net/wireguard/framer.h"

namespace net::wireguard {

void Framer::Configure(const Obfuscation& obfuscation) {
  obfuscation_ = obfuscation;
  if (obfuscation.HeaderKey.IsZero()) protection_.reset();
  else protection_.emplace(obfuscation.HeaderKey);
}

void Framer::MakeDecoys(UnixMs now, const std::function<void(Bytes datagram)>& send) {
  for (const auto& chain : obfuscation_.Chains)
    if (chain) send(chain->Render(buffer_, random_, now));

  const Range sizes = {obfuscation_.JunkMin, std::max(obfuscation_.JunkMin + 1, obfuscation_.JunkMax) - 1};
  for (std::uint32_t i = 0; i < obfuscation_.JunkCount; ++i) {
    const Buffer junk = Buffer(buffer_).first(random_.Pick(Use::Decoy, sizes));
    random_.Fill(Use::Decoy, junk);
    send(junk);
  }
}

Bytes Framer::FrameHandshake(Kind kind, Bytes message, TrailerLimit limit) {
  const std::size_t prefix = obfuscation_.Of(kind).Prefix;
  const std::size_t trailer =
      obfuscation_.RandomTrailers ? drawTrailer(Use::Trailer, prefix + message.size(), limit) : 0;
  const Buffer datagram = Room(prefix + message.size() + trailer);
  random_.Fill(Use::Prefix, datagram.first(prefix));
  const Buffer body = datagram.subspan(prefix, message.size());
  Copy(message, body);
  random_.Fill(Use::Trailer, datagram.last(trailer));
  toggleProtection(datagram, body);
  return datagram;
}

std::size_t Framer::LargestPacket() const {
  return largestDatagram - obfuscation_.Of(Kind::Transport).Prefix - transportOverhead;
}

Framer::Size Framer::DrawTransportSize(std::size_t packet, TrailerLimit& limit) {
  const std::size_t padded = std::min(packet + drawPadding(packet, limit), LargestPacket());
  const std::size_t prefix = obfuscation_.Of(Kind::Transport).Prefix;
  return {prefix + transportOverhead + padded, padded + sizeof(Tag)};
}

void Framer::FrameTransport(Bytes packet, std::uint32_t receiver, std::uint64_t counter, Buffer datagram) {
  const std::size_t prefix = obfuscation_.Of(Kind::Transport).Prefix;
  random_.Fill(Use::Prefix, datagram.first(prefix));
  const Buffer message = datagram.subspan(prefix);
  const TransportHeader header = {DrawType(Kind::Transport), receiver, counter};
  Copy(BytesOf(header), message);
  toggleProtection(datagram, message.first(sizeof header));

  const Buffer content = message.subspan(sizeof header);
  Copy(packet, content);
  std::ranges::fill(content.subspan(packet.size()), 0);
}

Framer::Mask Framer::MaskOf(Bytes datagram) {
  Mask mask = {};
  toggleProtection(datagram, mask);
  return mask;
}

bool Framer::Fits(Kind kind, Bytes datagram, const Mask& mask) const {
  const Disguise& disguise = obfuscation_.Of(kind);
  const std::size_t least = disguise.Prefix + SizeOf(kind);
  const bool mayBeLonger = kind == Kind::Transport || obfuscation_.RandomTrailers;
  if (datagram.size() < least || (datagram.size() > least && !mayBeLonger)) return false;
  return disguise.Types.Contains(Little32::Read(&datagram[disguise.Prefix]) ^ Little32::Read(mask.data()));
}

Framer::Transport Framer::ReadTransport(Bytes datagram, const Mask& mask) const {
  const Bytes message = datagram.subspan(obfuscation_.Of(Kind::Transport).Prefix);
  Transport transport = {.Sealed = message.subspan(sizeof(TransportHeader))};
  std::ranges::transform(mask, message, BytesOf(transport.Header).begin(), std::bit_xor());
  return transport;
}

void Framer::toggleProtection(Bytes datagram, Buffer message) {
  if (protection_) protection_->Apply(datagram.first<12>(), message);
}

std::size_t Framer::drawTrailer(Use use, std::size_t size, TrailerLimit limit) {
  // A peer raises the limit by what it sends, but must not make us send more than our own MTU allows.
  TrailerLimit highest;
  highest.RaiseTo(obfuscation_.Of(Kind::Transport).Prefix + transportOverhead + mtu_);
  const std::size_t below = std::min({limit.Size, highest.Size, largestDatagram});
  return size < below ? random_.Pick(use, {0, static_cast<std::uint32_t>(below - size - 1)}) : 0;
}

std::size_t Framer::drawPadding(std::size_t packetSize, TrailerLimit& limit) {
  const std::size_t unpadded = obfuscation_.Of(Kind::Transport).Prefix + transportOverhead + packetSize;
  limit.RaiseTo(unpadded);
  const std::size_t room = mtu_ - std::min(packetSize, mtu_);
  if (obfuscation_.ContentPadding.High)
    return std::min<std::size_t>(random_.Pick(Use::Padding, obfuscation_.ContentPadding), room);
  if (obfuscation_.RandomTrailers) return drawTrailer(Use::Padding, unpadded, limit);
  return std::min((16 - packetSize % 16) % 16, room);
}

}  // namespace net::wireguard
