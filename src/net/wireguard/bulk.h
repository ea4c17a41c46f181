// Seals and opens several messages, in place.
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

void SealAll(std::span<Envelope> envelopes, Aead& cipher);

// A message that is not done then is forged, and unchanged.
void OpenAll(std::span<Envelope> envelopes, Aead& cipher);

}  // namespace net::wireguard
