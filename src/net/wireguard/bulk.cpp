#include "net/wireguard/bulk.h"

namespace net::wireguard {

void SealAll(std::span<Envelope> envelopes, Aead& cipher) {
  for (Envelope& one : envelopes) {
    one.IsDone = true;
    cipher.Seal(*one.Key, one.Counter, one.Sealed.first(one.Sealed.size() - sizeof(Tag)), {}, one.Sealed);
  }
}

void OpenAll(std::span<Envelope> envelopes, Aead& cipher) {
  for (Envelope& one : envelopes) {
    const Buffer content = one.Sealed.first(one.Sealed.size() - sizeof(Tag));
    const Buffer tag = one.Sealed.last(sizeof(Tag));
    Tag claimed;
    std::ranges::copy(tag, claimed.begin());
    one.IsDone = cipher.Open(*one.Key, one.Counter, one.Sealed, {}, content);
    if (one.IsDone) continue;
    cipher.Seal(*one.Key, one.Counter, content, {}, one.Sealed);  // which undoes it
    Copy(claimed, tag);
  }
}

}  // namespace net::wireguard
