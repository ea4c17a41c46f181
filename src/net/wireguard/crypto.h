// The primitives of WireGuard: BLAKE2s, X25519 and ChaCha20-Poly1305.
//
// No object is thread-safe. Wrong input is reported in the return value. A failure of OpenSSL itself (no
// memory, an algorithm is disabled on this machine) throws std::runtime_error.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "base/encoding/hash.h"
#include "net/wireguard/bytes.h"

struct evp_cipher_ctx_st;
struct evp_mac_ctx_st;
struct evp_pkey_st;

namespace net::wireguard {

using Key = std::array<std::uint8_t, 32>;
using Tag = std::array<std::uint8_t, 16>;
using LongNonce = std::array<std::uint8_t, 24>;

struct HashOfKey {
  std::size_t operator()(const Key& key) const { return std::hash<std::string_view>()(AsText(key)); }
};

// Sets the bytes to zero in a way that the compiler can't leave out.
void Wipe(Buffer bytes);

// A key that is wiped when it is destroyed and compared in constant time. It begins as all zeros.
struct Secret : Key {
  Secret() : Key{} {}
  Secret(const Secret&) = default;
  Secret& operator=(const Secret&) = default;
  ~Secret() { Wipe(*this); }

  bool operator==(const Secret& other) const { return EqualInConstantTime(AsText(*this), AsText(other)); }
  bool IsZero() const { return *this == Secret(); }
};

// BLAKE2s-256 of the concatenated parts.
Key Hash(std::initializer_list<Bytes> parts);

// HKDF with HMAC-BLAKE2s. Fills the outputs in order; `chain` may be one of them.
void DeriveKeys(const Secret& chain, Bytes input, std::initializer_list<Secret*> outputs);

struct FreeInOpenSsl {
  void operator()(evp_cipher_ctx_st* context) const;
  void operator()(evp_mac_ctx_st* context) const;
  void operator()(evp_pkey_st* key) const;
};

// Keyed BLAKE2s with 16 bytes of output.
class Mac {
 public:
  explicit Mac(Bytes key);

  Tag Of(Bytes message);

 private:
  std::unique_ptr<evp_mac_ctx_st, FreeInOpenSsl> context_;
};

// An X25519 key pair. Creating one costs as much as one call of Agree, about 50 microseconds.
class KeyPair {
 public:
  explicit KeyPair(const Secret& privateKey);

  const Key& Public() const { return public_; }

  // Returns the shared secret, or nullopt if `other` is a point of low order.
  std::optional<Secret> Agree(const Key& other) const;

 private:
  std::unique_ptr<evp_pkey_st, FreeInOpenSsl> key_;
  Key public_;
};

// ChaCha20-Poly1305 (RFC 8439). Sealing and opening allocate nothing.
class Aead {
 public:
  Aead();
  Aead(const Aead&) = delete;
  ~Aead() { Wipe(stream_); }

  // `sealed` must be one Tag longer than `plain`. Both may begin at the same address.
  void Seal(const Key& key, std::uint64_t counter, Bytes plain, Bytes associated, Buffer sealed);

  // `plain` must be one Tag shorter than `sealed`, and may begin at the same address. Returns false if the
  // tag is wrong, and leaves `plain` as it is then.
  [[nodiscard]] bool Open(const Key& key, std::uint64_t counter, Bytes sealed, Bytes associated,
                          Buffer plain);

  // Overwrites the key that was used last, which otherwise stays inside the object until its next use or end.
  void ForgetKey();

 private:
  void begin(const Key& key, std::uint64_t counter, std::size_t size);
  void makeStream(std::size_t size);
  void toggle(Bytes from, Buffer to);
  Tag tagOf(Bytes associated, Bytes sealed);

  std::unique_ptr<evp_cipher_ctx_st, FreeInOpenSsl> cipher_;
  std::unique_ptr<evp_mac_ctx_st, FreeInOpenSsl> mac_;
  Secret key_;  // of the cipher
  std::array<std::uint8_t, 24 * 64> stream_;  // enough for a packet
};

// Like Aead::Seal, but with XChaCha20-Poly1305, whose nonce is long enough to be random.
void SealWithLongNonce(const Key& key, const LongNonce& nonce, Bytes plain, Bytes associated, Buffer sealed);

// Like Aead::Open, but with XChaCha20-Poly1305.
[[nodiscard]] bool OpenWithLongNonce(const Key& key, const LongNonce& nonce, Bytes sealed, Bytes associated,
                                     Buffer plain);

// Bare ChaCha20 with one key.
class Keystream {
 public:
  explicit Keystream(const Key& key);

  // XORs `bytes` with the stream of this nonce, beginning with block number `block`.
  void Apply(std::span<const std::uint8_t, 12> nonce, Buffer bytes, std::uint32_t block = 0);

 private:
  std::unique_ptr<evp_cipher_ctx_st, FreeInOpenSsl> context_;
};

}  // namespace net::wireguard
