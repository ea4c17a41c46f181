/*
 * Answers the key commands with text laid out as labelled lines. GenerateKeys chooses the branch
 * by the first word and returns the finished text, or nullopt, which lets main report an unknown
 * command. Only x25519 makes a real key pair, through OpenSSL. The other keys are random bytes of
 * fixed lengths, so the two halves of such an entry have nothing to do with each other and only
 * their size and encoding are realistic.
 */
#include "standin_core/keys.h"

#include <memory>

#include <fmt/format.h>
#include <openssl/evp.h>

#include "base/encoding/encoding.h"
#include "base/random.h"

namespace standin {
namespace {

std::string randomKey(std::size_t bytes) { return Base64Encode(RandomBytes(bytes), Base64::UrlUnpadded); }

std::string x25519() {
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> pair(
      EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519"), &EVP_PKEY_free);
  std::string secret(32, '\0');
  std::string open(32, '\0');
  // Goes in as the room in the buffer and comes out as the bytes written. Both halves of an X25519
  // pair have 32 bytes, so one variable serves both calls.
  std::size_t length = 32;
  EVP_PKEY_get_raw_private_key(pair.get(), reinterpret_cast<unsigned char*>(secret.data()), &length);
  EVP_PKEY_get_raw_public_key(pair.get(), reinterpret_cast<unsigned char*>(open.data()), &length);
  return fmt::format("PrivateKey: {}\nPassword (PublicKey): {}\n", Base64Encode(secret, Base64::UrlUnpadded),
                     Base64Encode(open, Base64::UrlUnpadded));
}

std::string vlessEncryption() {
  // The sizes count bytes before encoding: 32 bytes become 43 characters without padding.
  const auto entry = [](const char* name, std::size_t secret, std::size_t open) {
    return fmt::format(
        "\nAuthentication: {}\n\"decryption\": \"mlkem768x25519plus.native.600s.{}\"\n"
        "\"encryption\": \"mlkem768x25519plus.native.0rtt.{}\"\n",
        name, randomKey(secret), randomKey(open));
  };
  return "Choose one Authentication to use, do not mix them.\n" + entry("X25519, not Post-Quantum", 32, 32) +
         entry("ML-KEM-768, Post-Quantum", 64, 1184);
}

}  // namespace

std::optional<std::string> GenerateKeys(const std::vector<std::string>& arguments) {
  // The list must not be empty; main ensures this, as it takes an empty command line for
  // "version".
  const std::string& name = arguments.front();
  if (name == "x25519") return x25519();
  if (name == "mldsa65") return fmt::format("Seed: {}\nVerify: {}\n", randomKey(32), randomKey(1952));
  if (name == "mlkem768") return fmt::format("Seed: {}\nClient: {}\n", randomKey(64), randomKey(1184));
  if (name == "vlessenc") return vlessEncryption();
  if (name == "uuid") return NewUuid() + "\n";
  if (name == "tls" && arguments.size() > 1 && arguments[1] == "ech") {
    // The name is taken by its position as the fourth word, whatever option stands before it.
    const std::string publicName = arguments.size() > 3 ? arguments[3] : "cloudflare-ech.com";
    return fmt::format("ECH config list: \n{}\nECH server keys: \n{}\n",
                       Base64Encode(RandomBytes(71) + publicName), Base64Encode(RandomBytes(107)));
  }
  return std::nullopt;
}

}  // namespace standin
