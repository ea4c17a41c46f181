#include "net/wireguard/crypto.h"

#include <cstring>
#include <stdexcept>

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/evp.h>

#include "base/c_library.h"

namespace net::wireguard {
namespace {

constexpr int encrypting = 1;
constexpr std::size_t streamBlock = 64;

void require(bool succeeded) {
  if (succeeded) [[likely]]
    return;
  const char* reason = ERR_reason_error_string(ERR_get_error());
  ERR_clear_error();
  throw std::runtime_error(fmt::format("wireguard: OpenSSL failed: {}", reason ? reason : "no reason given"));
}

void hashInto(Key& digest, std::initializer_list<Bytes> parts) {
  static const EVP_MD* const blake2s = EVP_MD_fetch(nullptr, "BLAKE2S-256", nullptr);
  const Owned<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
  require(blake2s && context && EVP_DigestInit_ex2(context.get(), blake2s, nullptr));
  for (const Bytes part : parts) require(EVP_DigestUpdate(context.get(), part.data(), part.size()));
  require(EVP_DigestFinal_ex(context.get(), digest.data(), nullptr));
}

// The HMAC of `message` followed by `suffix`.
Secret hmac(const Secret& key, Bytes message, Bytes suffix = {}) {
  std::array<std::uint8_t, 64> block;
  const auto padded = [&](std::uint8_t pad) {
    block.fill(pad);
    for (std::size_t i = 0; i < key.size(); ++i) block[i] ^= key[i];
    return Bytes(block);
  };
  Secret digest;
  hashInto(digest, {padded(0x36), message, suffix});
  hashInto(digest, {padded(0x5c), digest});
  Wipe(block);
  return digest;
}

std::unique_ptr<EVP_CIPHER_CTX, FreeInOpenSsl> newContext(const EVP_CIPHER* cipher, const Key& key) {
  std::unique_ptr<EVP_CIPHER_CTX, FreeInOpenSsl> context(EVP_CIPHER_CTX_new());
  require(cipher && context &&
          EVP_CipherInit_ex2(context.get(), cipher, key.data(), nullptr, encrypting, nullptr));
  return context;
}

void update(EVP_CIPHER_CTX* context, Bytes input, std::uint8_t* output) {
  if (input.empty()) return;
  int written = 0;
  require(EVP_CipherUpdate(context, output, &written, input.data(), static_cast<int>(input.size())));
}

// `to` may be `from`.
void exclusiveOr(Bytes from, Bytes with, Buffer to) {
  using Words [[gnu::vector_size(16)]] = std::uint64_t;
  std::size_t at = 0;
  for (Words a, b; at + sizeof a <= from.size(); at += sizeof a) {
    std::memcpy(&a, &from[at], sizeof a);
    std::memcpy(&b, &with[at], sizeof b);
    a ^= b;
    std::memcpy(&to[at], &a, sizeof a);
  }
  for (; at < from.size(); ++at) to[at] = from[at] ^ with[at];
}

// HChaCha20, which OpenSSL lacks. It is the first and the last four words of a ChaCha20 block before the
// initial state is added to them, and those words of the state are known: the constants and the nonce.
Secret subkeyOf(const Key& key, const LongNonce& nonce) {
  constexpr std::uint8_t constants[] = "expand 32-byte k";
  std::array<std::uint8_t, 64> block = {};
  Keystream(key).Apply(std::span(nonce).subspan<4, 12>(), block, Little32::Read(nonce.data()));
  Secret subkey;
  for (std::size_t at = 0; at < 16; at += 4) {
    Little32(Little32::Read(&block[at]) - Little32::Read(&constants[at])).Write(&subkey[at]);
    Little32(Little32::Read(&block[48 + at]) - Little32::Read(&nonce[at])).Write(&subkey[16 + at]);
  }
  Wipe(block);
  return subkey;
}

}  // namespace

void Wipe(Buffer bytes) { OPENSSL_cleanse(bytes.data(), bytes.size()); }

Key Hash(std::initializer_list<Bytes> parts) {
  Key digest;
  hashInto(digest, parts);
  return digest;
}

void DeriveKeys(const Secret& chain, Bytes input, std::initializer_list<Secret*> outputs) {
  const Secret extracted = hmac(chain, input);
  Bytes previous;
  std::uint8_t number = 0;
  for (Secret* output : outputs) {
    *output = hmac(extracted, previous, Bytes(&++number, 1));
    previous = *output;
  }
}

void FreeInOpenSsl::operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
void FreeInOpenSsl::operator()(EVP_MAC_CTX* context) const { EVP_MAC_CTX_free(context); }
void FreeInOpenSsl::operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }

Mac::Mac(Bytes key) {
  static EVP_MAC* const blake2s = EVP_MAC_fetch(nullptr, "BLAKE2SMAC", nullptr);
  require(blake2s);
  context_.reset(EVP_MAC_CTX_new(blake2s));
  std::size_t size = sizeof(Tag);
  const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_size_t(OSSL_MAC_PARAM_SIZE, &size), OSSL_PARAM_END};
  require(context_ && EVP_MAC_init(context_.get(), key.data(), key.size(), parameters));
}

Tag Mac::Of(Bytes message) {
  Tag tag;
  std::size_t written = 0;
  require(EVP_MAC_init(context_.get(), nullptr, 0, nullptr) &&
          EVP_MAC_update(context_.get(), message.data(), message.size()) &&
          EVP_MAC_final(context_.get(), tag.data(), &written, tag.size()));
  return tag;
}

KeyPair::KeyPair(const Secret& privateKey)
    : key_(EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, privateKey.data(), privateKey.size())) {
  std::size_t size = public_.size();
  require(key_ && EVP_PKEY_get_raw_public_key(key_.get(), public_.data(), &size));
}

std::optional<Secret> KeyPair::Agree(const Key& other) const {
  const std::unique_ptr<EVP_PKEY, FreeInOpenSsl> otherKey(
      EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, other.data(), other.size()));
  const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new(key_.get(), nullptr));
  require(otherKey && context && EVP_PKEY_derive_init(context.get()) > 0 &&
          EVP_PKEY_derive_set_peer_ex(context.get(), otherKey.get(), 0) > 0);
  Secret shared;
  std::size_t size = shared.size();
  if (EVP_PKEY_derive(context.get(), shared.data(), &size) > 0) return shared;
  ERR_clear_error();  // TLS code on this thread would take the error for its own
  return std::nullopt;
}

// The two halves are taken one by one, as OpenSSL's own combination of them takes half as long again for a
// packet. The first block of the stream is the key of the tag, and the content begins with the next.
Aead::Aead() {
  static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "ChaCha20", nullptr);
  static EVP_MAC* const poly1305 = EVP_MAC_fetch(nullptr, "POLY1305", nullptr);
  cipher_ = newContext(cipher, {});
  require(poly1305);
  mac_.reset(EVP_MAC_CTX_new(poly1305));
  require(mac_ != nullptr);
}

void Aead::begin(const Key& key, std::uint64_t counter, std::size_t size) {
  std::array<std::uint8_t, 16> start = {};
  Little64(counter).Write(&start[8]);
  const bool isSet = static_cast<const Key&>(key_) == key;
  require(EVP_CipherInit_ex2(cipher_.get(), nullptr, isSet ? nullptr : key.data(), start.data(), encrypting,
                             nullptr));
  static_cast<Key&>(key_) = key;
  makeStream(streamBlock + size);
  require(EVP_MAC_init(mac_.get(), stream_.data(), sizeof(Key), nullptr));
}

// Makes the next `size` bytes of the stream, as far as they fit. OpenSSL is fastest with whole blocks.
void Aead::makeStream(std::size_t size) {
  static constexpr decltype(stream_) zeros = {};
  const std::size_t whole = (size + streamBlock - 1) / streamBlock * streamBlock;
  update(cipher_.get(), Bytes(zeros).first(std::min(whole, zeros.size())), stream_.data());
}

void Aead::toggle(Bytes from, Buffer to) {
  for (std::size_t skipped = streamBlock; !from.empty(); skipped = 0) {
    if (skipped == 0) makeStream(from.size());
    const std::size_t size = std::min(from.size(), stream_.size() - skipped);
    exclusiveOr(from.first(size), Bytes(stream_).subspan(skipped), to);
    from = from.subspan(size);
    to = to.subspan(size);
  }
}

Tag Aead::tagOf(Bytes associated, Bytes sealed) {
  const auto add = [this](Bytes part) {
    if (!part.empty()) require(EVP_MAC_update(mac_.get(), part.data(), part.size()));
  };
  // Each part is followed by zeros up to a multiple of 16 bytes, and at the end by both sizes.
  std::array<std::uint8_t, 32> end = {};
  add(associated);
  add(Bytes(end).first(-associated.size() % 16));
  add(sealed);
  const std::size_t padding = -sealed.size() % 16;
  Little64(associated.size()).Write(&end[padding]);
  Little64(sealed.size()).Write(&end[padding + 8]);
  add(Bytes(end).first(padding + 16));
  Tag tag;
  std::size_t written = 0;
  require(EVP_MAC_final(mac_.get(), tag.data(), &written, tag.size()));
  return tag;
}

void Aead::Seal(const Key& key, std::uint64_t counter, Bytes plain, Bytes associated, Buffer sealed) {
  begin(key, counter, plain.size());
  toggle(plain, sealed);
  Copy(tagOf(associated, sealed.first(plain.size())), sealed.subspan(plain.size()));
}

bool Aead::Open(const Key& key, std::uint64_t counter, Bytes sealed, Bytes associated, Buffer plain) {
  begin(key, counter, plain.size());
  const Tag tag = tagOf(associated, sealed.first(plain.size()));
  if (!EqualInConstantTime(AsText(tag), AsText(sealed.last(sizeof tag)))) return false;
  toggle(sealed.first(plain.size()), plain);
  return true;
}

void Aead::ForgetKey() {
  begin({}, 0, 0);
  Wipe(stream_);
}

void SealWithLongNonce(const Key& key, const LongNonce& nonce, Bytes plain, Bytes associated, Buffer sealed) {
  Aead().Seal(subkeyOf(key, nonce), Little64::Read(&nonce[16]), plain, associated, sealed);
}

bool OpenWithLongNonce(const Key& key, const LongNonce& nonce, Bytes sealed, Bytes associated, Buffer plain) {
  return Aead().Open(subkeyOf(key, nonce), Little64::Read(&nonce[16]), sealed, associated, plain);
}

Keystream::Keystream(const Key& key) {
  static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "ChaCha20", nullptr);
  context_ = newContext(cipher, key);
}

void Keystream::Apply(std::span<const std::uint8_t, 12> nonce, Buffer bytes, std::uint32_t block) {
  std::array<std::uint8_t, 16> start;
  Little32(block).Write(start.data());
  Copy(nonce, Buffer(start).subspan(4));
  require(EVP_CipherInit_ex2(context_.get(), nullptr, nullptr, start.data(), encrypting, nullptr));
  update(context_.get(), bytes, bytes.data());
}

}  // namespace net::wireguard
