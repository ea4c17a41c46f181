#include "base/secrets/wireguard_keys.h"

#include <gtest/gtest.h>

namespace {

TEST(WireguardKeys, AreReadInEveryForm) {
  const std::string bytes = "fbff" + std::string(60, '0');
  for (const char* key :
       {"+/8AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=", "+/8AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA",
        "-_8AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA", bytes.c_str()})
    EXPECT_EQ(KeyToHex(key), bytes) << key;
  EXPECT_EQ(KeyToHex(""), "");
  EXPECT_EQ(KeyToHex("AAAA").error().Text, "wireguard: key must decode to 32 bytes");
}

TEST(WireguardKeys, PublicKeyBelongsToThePrivateOne) {
  // Worked out by hand from the definition of the curve.
  EXPECT_EQ(
      KeyToHex(*PublicKeyFromPrivate("77076d0a7318a57d3c16c17251b26645df4c2f92ebc0992ac177fba51db92c2a")),
      "f8a9535a2d2ff605e8e144d54f4ef5c62313a2055dbb21fddd3fd9c299eb015d");
  const WireguardKeypair pair = GenerateWireguardKeypair();
  EXPECT_EQ(PublicKeyFromPrivate(pair.PrivateKey), pair.PublicKey);
  EXPECT_EQ(PublicKeyFromPrivate("").error().Text, "wireguard: empty key");
}

}  // namespace
