// The cryptography of WireGuard's handshake, Noise IKpsk2, without timers, indices or macs.
//
//   initiator                                      responder
//   Initiator::Begin(..., initiation)      --->    Responder::Begin(own, initiation), Authenticate(...)
//   Finish(..., response)                  <---    Finish(..., response)
//
// Every step returns nullopt if the message is forged or a public key is a point of low order. In all of them
// `own` is this side's static key pair and `staticSecret` is own.Agree(the peer's public key).
#pragma once

#include "net/wireguard/messages.h"

namespace net::wireguard {

struct SessionKeys {
  Secret Sending;
  Secret Receiving;
};

// The chaining key and the hash of all that was exchanged so far.
class Transcript {
 public:
  explicit Transcript(const Key& responder);

  void MixEphemeral(const Key& publicKey);
  void MixSecret(const Secret& secret);
  void MixPresharedKey(const Secret& key);

  // Encrypts with the key of the latest MixSecret or MixPresharedKey, which serves only once.
  void Seal(Bytes plain, Buffer sealed);

  [[nodiscard]] bool Open(Bytes sealed, Buffer plain);

  // Returns the initiator's keys. The responder's are the same, swapped.
  SessionKeys Split() const;

 private:
  Secret chain_;
  Secret key_;
  Key hash_;
};

class Initiator {
 public:
  // Fills the ephemeral key, the static key and the time of `message`.
  static std::optional<Initiator> Begin(const KeyPair& own, const Key& peer, const Secret& staticSecret,
                                        const Secret& ephemeral, const Timestamp& time, Initiation& message);

  // A forged response changes nothing, so the real one can still follow.
  std::optional<SessionKeys> Finish(const KeyPair& own, const Secret& presharedKey,
                                    const Response& message) const;

 private:
  Initiator(const Key& peer, const Secret& ephemeral) : transcript_(peer), ephemeral_(ephemeral) {}

  Transcript transcript_;
  KeyPair ephemeral_;
};

class Responder {
 public:
  static std::optional<Responder> Begin(const KeyPair& own, const Initiation& message);

  // The public key that the sender claims to have. It is proven only once Authenticate has succeeded.
  const Key& Claimed() const { return peer_; }

  // Returns the time inside the initiation.
  std::optional<Timestamp> Authenticate(const Secret& staticSecret);

  // Fills the ephemeral key and the proof of `message`.
  std::optional<SessionKeys> Finish(const Secret& ephemeral, const Secret& presharedKey, Response& message);

 private:
  Responder(const Key& own, const Initiation& message) : transcript_(own), initiation_(message) {}

  Transcript transcript_;
  Initiation initiation_;
  Key peer_ = {};
};

}  // namespace net::wireguard
