#include "net/wireguard/crypto.h"

#include <stdexcept>

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/evp.h>

namespace net::wireguard {
namespace {

enum Direction { decrypting, encrypting };

void require(bool succeeded) {
  if (succeeded) [[likely]]
    return;
  const char* reason = ERR_reason_error_string(ERR_get_error());
  ERR_clear_error();
  throw std::runtime_error(fmt::format("wireguard: OpenSSL failed: {}", reason ? reason : "no reason given"));
}

void hashInto(Key& digest, std::initializer_list<Bytes> parts) {
  static const EVP_MD* const blake2s = EVP_MD_fetch(nullptr, "BLAKE2S-256", nullptr);
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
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

// With `output` null the input is associated data.
void update(EVP_CIPHER_CTX* context, Bytes input, std::uint8_t* output) {
  if (input.empty()) return;
  int written = 0;
  require(EVP_CipherUpdate(context, output, &written, input.data(), static_cast<int>(input.size())));
}

void beginMessage(EVP_CIPHER_CTX* context, Direction direction, const Key& key, std::uint64_t counter,
                  Bytes associated) {
  std::array<std::uint8_t, 12> nonce = {};
  Little64(counter).Write(&nonce[4]);
  require(EVP_CipherInit_ex2(context, nullptr, key.data(), nonce.data(), direction, nullptr));
  update(context, associated, nullptr);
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
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
      EVP_PKEY_CTX_new(key_.get(), nullptr), EVP_PKEY_CTX_free);
  require(otherKey && context && EVP_PKEY_derive_init(context.get()) > 0 &&
          EVP_PKEY_derive_set_peer_ex(context.get(), otherKey.get(), 0) > 0);
  Secret shared;
  std::size_t size = shared.size();
  if (EVP_PKEY_derive(context.get(), shared.data(), &size) > 0) return shared;
  ERR_clear_error();  // TLS code on this thread would take the error for its own
  return std::nullopt;
}

Aead::Aead() {
  static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "ChaCha20-Poly1305", nullptr);
  context_ = newContext(cipher, {});
}

void Aead::Seal(const Key& key, std::uint64_t counter, Bytes plain, Bytes associated, Buffer sealed) {
  beginMessage(context_.get(), encrypting, key, counter, associated);
  update(context_.get(), plain, sealed.data());
  std::uint8_t* const tag = &sealed[plain.size()];
  OSSL_PARAM parameters[] = {OSSL_PARAM_octet_string(OSSL_CIPHER_PARAM_AEAD_TAG, tag, sizeof(Tag)),
                             OSSL_PARAM_END};
  int written = 0;
  require(EVP_CipherFinal_ex(context_.get(), tag, &written) &&
          EVP_CIPHER_CTX_get_params(context_.get(), parameters));
}

bool Aead::Open(const Key& key, std::uint64_t counter, Bytes sealed, Bytes associated, Buffer plain) {
  beginMessage(context_.get(), decrypting, key, counter, associated);
  update(context_.get(), sealed.first(plain.size()), plain.data());
  Tag tag;
  std::copy_n(&sealed[plain.size()], tag.size(), tag.begin());
  const OSSL_PARAM parameters[] = {
      OSSL_PARAM_octet_string(OSSL_CIPHER_PARAM_AEAD_TAG, tag.data(), tag.size()), OSSL_PARAM_END};
  require(EVP_CIPHER_CTX_set_params(context_.get(), parameters));
  int written = 0;
  return EVP_CipherFinal_ex(context_.get(), tag.data(), &written) > 0;
}

void Aead::ForgetKey() { beginMessage(context_.get(), encrypting, {}, 0, {}); }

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
