/*
 * Builds an encrypted link in two layers: a fresh random key seals the URL with ChaCha20-Poly1305,
 * and the app's RSA key wraps that random key. EncryptHappLink has the key checked first, then the
 * source, and only then draws random values and encrypts. The nonce, the mask and a length travel
 * readably within the link, while the random key leaves in wrapped form only. Nothing is kept
 * between calls.
 */
#include "subscription/happ/encryption.h"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "base/c_library.h"
#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/random.h"
#include "base/text/pattern.h"
#include "base/text/text.h"
#include "net/http_url.h"

namespace subscription {
namespace {

constexpr std::size_t longestSource = 8192;
constexpr int keyBits = 4096;
constexpr std::size_t publicExponent = 65537;
constexpr int tagSize = 16;

using PublicKey = Owned<EVP_PKEY, EVP_PKEY_free>;

// OpenSSL keeps its errors for the thread, where they would confuse its next user.
tl::unexpected<Error> libraryError(std::string_view step) {
  // Peeks before the queue is cleared, since clearing loses the code. Without a known reason the
  // text falls back to "failed".
  const char* reason = ERR_reason_error_string(ERR_peek_last_error());
  ERR_clear_error();
  return Fail("{}: {}", step, reason ? reason : "failed");
}

Result<PublicKey> checkedHappPublicKey(const HappKey& given) {
  constexpr std::string_view begin = "-----BEGIN PUBLIC KEY-----", end = "-----END PUBLIC KEY-----";
  const std::string pem = Trim(given.Pem);
  // The length test comes first because the two markers could overlap in a short text, and the
  // subtraction below would then wrap around.
  if (pem.size() < begin.size() + end.size() || !pem.starts_with(begin) || !pem.ends_with(end))
    return Fail("the key is not one PEM block of a public key");
  const std::string der = TRY(Base64Decode(pem.substr(begin.size(), pem.size() - begin.size() - end.size())));
  if (Sha256Hex(der) != LowerAscii(Trim(given.Sha256))) return Fail("the key does not match its digest");

  const unsigned char* at = BytesOf(der);
  PublicKey key(d2i_PUBKEY(nullptr, &at, std::ssize(der)));
  if (!key) return libraryError("reading the key");
  // Stays 0 if the key has no such parameter, so the comparison below refuses it.
  std::size_t exponent = 0;
  EVP_PKEY_get_size_t_param(key.get(), OSSL_PKEY_PARAM_RSA_E, &exponent);
  if (!EVP_PKEY_is_a(key.get(), "RSA") || EVP_PKEY_get_bits(key.get()) != keyBits ||
      exponent != publicExponent)
    return Fail("the key is not an RSA key of 4096 bits");
  return key;
}

bool isPlainHttpUrl(std::string_view source) {
  // The pattern also refuses invalid UTF-8.
  static const Pattern shape = Pattern::Compile(R"(^(?i:https?)://[^\p{Cc}@/?#]+([/?#]\P{Cc}*)?$)").value();
  return shape.FoundIn(source) && net::HttpUrl::Parse(std::string(source));
}

std::string randomLetters(std::size_t count) {
  constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
  std::string text;
  while (text.size() < count) text += letters[RandomBelow(letters.size())];
  return text;
}

// Exchanges the halves of each complete group of `size` bytes.
std::string swapHalves(std::string text, std::ptrdiff_t size) {
  // With size 2 "abcde" becomes "badce", and with size 4 "abcdef" becomes "cdabef"; an incomplete
  // last group stays as it is.
  for (auto group = text.begin(); text.end() - group >= size; group += size)
    std::swap_ranges(group, group + size / 2, group + size / 2);
  return text;
}

Result<std::string> wrap(EVP_PKEY& key, std::string_view plain) {
  const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new(&key, nullptr));
  // RSA output is as long as the modulus, here 4096 / 8 = 512 bytes. This relies on the key's size
  // having been checked before.
  std::string wrapped(keyBits / 8, '\0');
  std::size_t size = wrapped.size();
  if (!context || EVP_PKEY_encrypt_init(context.get()) <= 0 ||
      EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) <= 0 ||
      EVP_PKEY_encrypt(context.get(), BytesOf(wrapped), &size, BytesOf(plain), plain.size()) <= 0)
    return libraryError("happ RSA wrapping");
  return wrapped;
}

// ChaCha20-Poly1305, with the tag at the end.
Result<std::string> seal(std::string_view key, std::string_view nonce, std::string_view plain) {
  const Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> context(EVP_CIPHER_CTX_new());
  std::string sealed(plain.size() + tagSize, '\0');
  // The cipher adds no padding, so the text fills exactly plain.size() bytes and the tag follows
  // it. The final step adds no bytes for this cipher, but must run before the tag can be fetched.
  unsigned char* tag = BytesOf(sealed) + plain.size();
  int size = 0;
  if (!context ||
      !EVP_EncryptInit_ex(context.get(), EVP_chacha20_poly1305(), nullptr, BytesOf(key), BytesOf(nonce)) ||
      !EVP_EncryptUpdate(context.get(), BytesOf(sealed), &size, BytesOf(plain),
                         static_cast<int>(plain.size())) ||
      !EVP_EncryptFinal_ex(context.get(), tag, &size) ||
      !EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, tagSize, tag))
    return libraryError("happ AEAD initialization");
  return sealed;
}

}  // namespace

Result<std::string> EncryptHappLink(std::string_view source, const HappKey& key) {
  const PublicKey publicKey = TRY(checkedHappPublicKey(key));
  if (source.size() > longestSource)
    return FailAs(HappSourceTooLong, "happ subscription source exceeds 8192 bytes");
  if (!isPlainHttpUrl(source)) return Fail("the source is not a plain HTTP(S) URL");

  // The lengths matter to seal: the cipher takes a key of 32 bytes and a nonce of 12.
  const std::string secret = RandomBytes(32), nonce = RandomText(12), mask = RandomText(8);
  std::string masked = secret;
  // The 8 bytes of the mask repeat four times over the 32 of the key. `secret` itself stays
  // unmasked, for sealing.
  for (std::size_t i = 0; i < masked.size(); ++i) masked[i] ^= mask[i % mask.size()];
  const std::string wrapped = Base64Encode(TRY(wrap(*publicKey, swapHalves(Base64Encode(masked), 2))));
  const std::string sealed = Base64Encode(TRY(seal(secret, nonce, swapHalves(Base64Encode(source), 2))));
  // The decimal size, ended by "V", tells a reader where the sealed text stops and the wrapped key
  // starts. The last swap covers the whole text, so the leading "vdfz" comes out as "fzvd".
  return "happ://crypt5/" + swapHalves(fmt::format("vdfz{}{}{}{}V{}{}foff", nonce, randomLetters(2), mask,
                                                   sealed.size(), sealed, wrapped),
                                       4);
}

}  // namespace subscription
