// ChaCha20-Poly1305 for several messages at once, by the processor's vector instructions where it has them.
// OpenSSL takes one after another, and more than twice as long for those of a packet's size.
//
// The time depends on nothing but the sizes.
#pragma once

#include "net/wireguard/crypto.h"

namespace net::wireguard {

// A message without associated data.
struct Envelope {
  const wireguard::Key* Key = nullptr;
  std::uint64_t Counter = 0;
  Buffer Sealed;  // the content, which is replaced in place, and its tag
  bool IsDone = false;
};

// It is fastest if neighbours have the same size. `cipher` takes what can't be done together.
void SealAll(std::span<Envelope> envelopes, Aead& cipher);

// Like SealAll. A message that is not done then is forged, and unchanged.
void OpenAll(std::span<Envelope> envelopes, Aead& cipher);

}  // namespace net::wireguard
