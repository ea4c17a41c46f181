/*
 * Compares the Aead with OpenSSL's own ChaCha20-Poly1305 over many sizes of text and associated
 * data. Each round seals a message in place, checks the bytes, has a changed copy refused and
 * opens the original again. One Aead serves all rounds, so anything wrongly kept from an earlier
 * key would show as wrong bytes.
 */
#include "net/wireguard/crypto.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

namespace net::wireguard {
namespace {

// Gives the same bytes on each run. Seed 2 yields the sequence of seed 1 from its second byte on,
// so text and associated data differ.
std::vector<std::uint8_t> bytesOf(std::size_t size, std::size_t seed) {
  std::vector<std::uint8_t> bytes(size);
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>((i + seed) * 2654435761u >> 13);
  return bytes;
}

// By OpenSSL's own combination of cipher and tag.
std::vector<std::uint8_t> sealedByOpenSsl(const Key& key, std::uint64_t counter, Bytes plain,
                                          Bytes associated) {
  const std::unique_ptr<EVP_CIPHER_CTX, FreeInOpenSsl> context(EVP_CIPHER_CTX_new());
  std::array<std::uint8_t, 12> nonce = {};
  // The nonce is four zero bytes and the counter in little-endian order: 1420 puts 8c 05 at
  // positions 4 and 5.
  Little64(counter).Write(&nonce[4]);
  std::vector<std::uint8_t> sealed(plain.size() + sizeof(Tag));
  int written = 0;
  const auto update = [&](Bytes from, std::uint8_t* to) {
    return EVP_EncryptUpdate(context.get(), to, &written, from.data(), static_cast<int>(from.size()));
  };
  EXPECT_TRUE(EVP_EncryptInit_ex(context.get(), EVP_chacha20_poly1305(), nullptr, key.data(), nonce.data()));
  // Associated data has to go in before the text, and a null output marks it as such.
  EXPECT_TRUE(associated.empty() || update(associated, nullptr));
  EXPECT_TRUE(plain.empty() || update(plain, sealed.data()));
  EXPECT_TRUE(EVP_EncryptFinal_ex(context.get(), sealed.data() + plain.size(), &written));
  // The tag exists only after the final step.
  EXPECT_TRUE(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, sizeof(Tag), &sealed[plain.size()]));
  return sealed;
}

TEST(WireguardCrypto, MessagesOfEverySizeAreSealedAsOthersExpectAndForgedOnesStayAsTheyAre) {
  Aead cipher;
  // Sizes lie on and beside the edges of 16-byte and 64-byte blocks: 1472 is 23 blocks of 64, and
  // 3008 is 47.
  for (const std::size_t size :
       {0, 1, 15, 16, 63, 64, 65, 1420, 1471, 1472, 1473, 1536, 3007, 3008, 3009, 65'000}) {
    for (const std::size_t extra : {0, 16, 33}) {
      Key key = {};
      // For example, 63, 64 and 65 all give 9.
      key[0] = static_cast<std::uint8_t>(size / 7);  // neighbours share one at times
      const auto plain = bytesOf(size, 1), associated = bytesOf(extra, 2);
      auto message = plain;
      message.resize(size + sizeof(Tag));
      cipher.Seal(key, size, Bytes(message).first(size), associated, message);
      ASSERT_EQ(message, sealedByOpenSsl(key, size, plain, associated)) << size << " and " << extra;

      auto forged = message;
      // With an empty text this is the first byte of the tag, otherwise a byte of the ciphertext.
      forged[size / 2] ^= 1;
      const auto before = forged;
      EXPECT_FALSE(cipher.Open(key, size, forged, associated, Buffer(forged).first(size)));
      EXPECT_EQ(forged, before);
      ASSERT_TRUE(cipher.Open(key, size, message, associated, Buffer(message).first(size)));
      message.resize(size);
      EXPECT_EQ(message, plain) << size;
    }
  }
}

}  // namespace
}  // namespace net::wireguard
