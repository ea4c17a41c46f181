// Turns WireGuard messages into the datagrams of AmneziaWG and back: random prefix, type ranges, header
// protection, trailers and padding, and the decoys before an initiation.
//
// Every datagram that it returns lies in the same buffer and is valid until the next one is made.
#pragma once

#include <functional>
#include <vector>

#include "net/wireguard/config.h"

namespace net::wireguard {

// The datagram size that random trailers stay below. Each peer has one; it grows with the transport messages
// exchanged, so that short messages come to look like the long ones.
struct TrailerLimit {
  std::size_t Size = 500;

  void RaiseTo(std::size_t size) { Size = std::max(Size, size); }
};

class Framer {
 public:
  // The start of the keystream that protects a datagram; all zeros without header protection.
  using Mask = std::array<std::uint8_t, sizeof(TransportHeader)>;

  // `mtu` is the size of the largest IP packet inside the tunnel. It limits the padding.
  Framer(Random& random, std::size_t mtu) : random_(random), mtu_(mtu), buffer_(largestDatagram) {}

  void Configure(const Obfuscation& obfuscation);

  std::uint32_t DrawType(Kind kind) { return random_.Pick(Use::Type, obfuscation_.Of(kind).Types); }

  // Makes the chain packets and then the junk packets, and calls `send` with each.
  void MakeDecoys(UnixMs now, const std::function<void(Bytes datagram)>& send);

  // `message` is an initiation, a response or a cookie reply, complete with type and macs.
  Bytes FrameHandshake(Kind kind, Bytes message, TrailerLimit limit);

  // The most bytes that FrameTransport takes.
  std::size_t LargestPacket() const;

  struct Size {
    std::size_t Datagram;
    std::size_t Sealed;  // of its end: the content, and room for the tag
  };

  // How long the transport message for a packet of this size is to be. Raises `limit`.
  Size DrawTransportSize(std::size_t packet, TrailerLimit& limit);

  // Writes the message into a datagram of the size that was drawn. Its end is yet to be sealed, in place. An
  // empty packet makes a keep-alive.
  void FrameTransport(Bytes packet, std::uint32_t receiver, std::uint64_t counter, Buffer datagram);

  // A buffer for a datagram of this size.
  Buffer Room(std::size_t size) { return Buffer(buffer_).first(size); }

  // The datagram must have at least transportOverhead bytes.
  Mask MaskOf(Bytes datagram);

  // Whether length and type fit this kind. A datagram can fit several kinds.
  bool Fits(Kind kind, Bytes datagram, const Mask& mask) const;

  // Copies the handshake message out of a datagram that fits its kind.
  template <class Message>
  Message ReadHandshake(Kind kind, Bytes datagram) {
    Message message;
    Copy(datagram.subspan(obfuscation_.Of(kind).Prefix, sizeof message), BytesOf(message));
    toggleProtection(datagram, BytesOf(message));
    return message;
  }

  struct Transport {
    TransportHeader Header;
    Bytes Sealed;  // part of the datagram
  };

  // The datagram must fit Kind::Transport.
  Transport ReadTransport(Bytes datagram, const Mask& mask) const;

 private:
  void toggleProtection(Bytes datagram, Buffer message);
  std::size_t drawTrailer(Use use, std::size_t size, TrailerLimit limit);
  std::size_t drawPadding(std::size_t packetSize, TrailerLimit& limit);

  Random& random_;
  const std::size_t mtu_;
  Obfuscation obfuscation_;
  std::optional<Keystream> protection_;
  std::vector<std::uint8_t> buffer_;
};

}  // namespace net::wireguard
