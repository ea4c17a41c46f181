#include "net/wireguard/noise.h"

namespace net::wireguard {
namespace {

constexpr std::string_view construction = "Noise_IKpsk2_25519_ChaChaPoly_BLAKE2s";
constexpr std::string_view identifier = "WireGuard v1 zx2c4 Jason@zx2c4.com";

bool mixAgreement(Transcript& transcript, const KeyPair& own, const Key& other) {
  const auto secret = own.Agree(other);
  if (secret) transcript.MixSecret(*secret);
  return secret.has_value();
}

}  // namespace

Transcript::Transcript(const Key& responder) {
  static const Key firstChain = Hash({AsBytes(construction)});
  static const Key firstHash = Hash({firstChain, AsBytes(identifier)});
  Copy(firstChain, chain_);
  hash_ = Hash({firstHash, responder});
}

void Transcript::MixEphemeral(const Key& publicKey) {
  DeriveKeys(chain_, publicKey, {&chain_});
  hash_ = Hash({hash_, publicKey});
}

void Transcript::MixSecret(const Secret& secret) { DeriveKeys(chain_, secret, {&chain_, &key_}); }

void Transcript::MixPresharedKey(const Secret& key) {
  Secret forHash;
  DeriveKeys(chain_, key, {&chain_, &forHash, &key_});
  hash_ = Hash({hash_, forHash});
}

void Transcript::Seal(Bytes plain, Buffer sealed) {
  Aead().Seal(key_, 0, plain, hash_, sealed);
  hash_ = Hash({hash_, sealed});
}

bool Transcript::Open(Bytes sealed, Buffer plain) {
  if (!Aead().Open(key_, 0, sealed, hash_, plain)) return false;
  hash_ = Hash({hash_, sealed});
  return true;
}

SessionKeys Transcript::Split() const {
  SessionKeys keys;
  DeriveKeys(chain_, {}, {&keys.Sending, &keys.Receiving});
  return keys;
}

std::optional<Initiator> Initiator::Begin(const KeyPair& own, const Key& peer, const Secret& staticSecret,
                                          const Secret& ephemeral, const Timestamp& time,
                                          Initiation& message) {
  Initiator initiator(peer, ephemeral);
  Transcript& transcript = initiator.transcript_;
  message.Ephemeral = initiator.ephemeral_.Public();
  transcript.MixEphemeral(message.Ephemeral);
  if (!mixAgreement(transcript, initiator.ephemeral_, peer)) return std::nullopt;
  transcript.Seal(own.Public(), message.Static);
  transcript.MixSecret(staticSecret);
  transcript.Seal(time, message.Time);
  return initiator;
}

std::optional<SessionKeys> Initiator::Finish(const KeyPair& own, const Secret& presharedKey,
                                             const Response& message) const {
  Transcript transcript = transcript_;
  transcript.MixEphemeral(message.Ephemeral);
  if (!mixAgreement(transcript, ephemeral_, message.Ephemeral)) return std::nullopt;
  if (!mixAgreement(transcript, own, message.Ephemeral)) return std::nullopt;
  transcript.MixPresharedKey(presharedKey);
  if (!transcript.Open(message.Proof, {})) return std::nullopt;
  return transcript.Split();
}

std::optional<Responder> Responder::Begin(const KeyPair& own, const Initiation& message) {
  Responder responder(own.Public(), message);
  Transcript& transcript = responder.transcript_;
  transcript.MixEphemeral(message.Ephemeral);
  if (!mixAgreement(transcript, own, message.Ephemeral)) return std::nullopt;
  if (!transcript.Open(message.Static, responder.peer_)) return std::nullopt;
  return responder;
}

std::optional<Timestamp> Responder::Authenticate(const Secret& staticSecret) {
  transcript_.MixSecret(staticSecret);
  Timestamp time;
  if (!transcript_.Open(initiation_.Time, time)) return std::nullopt;
  return time;
}

std::optional<SessionKeys> Responder::Finish(const Secret& ephemeral, const Secret& presharedKey,
                                             Response& message) {
  const KeyPair pair(ephemeral);
  message.Ephemeral = pair.Public();
  transcript_.MixEphemeral(message.Ephemeral);
  if (!mixAgreement(transcript_, pair, initiation_.Ephemeral)) return std::nullopt;
  if (!mixAgreement(transcript_, pair, peer_)) return std::nullopt;
  transcript_.MixPresharedKey(presharedKey);
  transcript_.Seal({}, message.Proof);
  const SessionKeys keys = transcript_.Split();
  return SessionKeys{.Sending = keys.Receiving, .Receiving = keys.Sending};
}

}  // namespace net::wireguard
