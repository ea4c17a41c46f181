// The four messages of WireGuard, byte for byte as they are before any obfuscation.
#pragma once

#include "net/wireguard/crypto.h"

namespace net::wireguard {

enum class Kind { Initiation, Response, CookieReply, Transport };

inline constexpr std::size_t largestDatagram = 65'507;  // of UDP over IPv4

// TAI64N: seconds and nanoseconds, big-endian, so that a later one compares as greater.
using Timestamp = std::array<std::uint8_t, 12>;

template <class Plain>
using Sealed = std::array<std::uint8_t, sizeof(Plain) + sizeof(Tag)>;

struct Initiation {
  Little32 Type;
  Little32 Sender;
  Key Ephemeral;
  Sealed<Key> Static;
  Sealed<Timestamp> Time;
  Tag Mac1;
  Tag Mac2;
};

struct Response {
  Little32 Type;
  Little32 Sender;
  Little32 Receiver;
  Key Ephemeral;
  Tag Proof;  // the empty text, sealed
  Tag Mac1;
  Tag Mac2;
};

struct CookieReply {
  Little32 Type;
  Little32 Receiver;
  LongNonce Nonce;
  Sealed<Tag> Cookie;
};

// The sealed content follows it.
struct TransportHeader {
  Little32 Type;
  Little32 Receiver;
  Little64 Counter;
};

static_assert(sizeof(Initiation) == 148 && sizeof(Response) == 92 && sizeof(CookieReply) == 64 &&
              sizeof(TransportHeader) == 16);

// What a transport message adds to its content.
inline constexpr std::size_t transportOverhead = sizeof(TransportHeader) + sizeof(Tag);

// For a transport message this is the least size.
constexpr std::size_t SizeOf(Kind kind) {
  constexpr std::size_t sizes[] = {sizeof(Initiation), sizeof(Response), sizeof(CookieReply),
                                   transportOverhead};
  return sizes[static_cast<int>(kind)];
}

}  // namespace net::wireguard
