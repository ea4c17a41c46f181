#include "model/protocols/shadowsocks.h"

#include <gtest/gtest.h>

#include "base/encoding/encoding.h"

namespace {

const std::string shortKey = Base64Encode(std::string(16, 'k'));
const std::string longKey = Base64Encode(std::string(32, 'k'));

TEST(ShadowsocksTest, KnowsTheKeyLengthsOf2022Methods) {
  EXPECT_EQ(Shadowsocks2022KeyBytes("2022-blake3-aes-128-gcm"), 16);
  EXPECT_EQ(Shadowsocks2022KeyBytes("2022-BLAKE3-AES-256-GCM"), 32);
  EXPECT_EQ(Shadowsocks2022KeyBytes("2022-blake3-chacha20-poly1305"), 32);
  EXPECT_EQ(Shadowsocks2022KeyBytes("aes-256-gcm"), 0);
  EXPECT_TRUE(Shadowsocks2022NoMultiUser("2022-Blake3-ChaCha20-Poly1305"));
  EXPECT_FALSE(Shadowsocks2022NoMultiUser("2022-blake3-aes-256-gcm"));
}

TEST(ShadowsocksTest, Takes2022KeysInBase64OrAsTheyAre) {
  constexpr const char* method = "2022-blake3-aes-128-gcm";
  EXPECT_TRUE(ValidShadowsocks2022Key(method, "AAAAAAAAAAAAAAAAAAAAAA=="));
  EXPECT_TRUE(ValidShadowsocks2022Key(method, "sixteen bytes!!!"));
  EXPECT_FALSE(ValidShadowsocks2022Key(method, "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA="));
}

TEST(ShadowsocksTest, MakesClientKeysThatFit) {
  for (const char* method : {"2022-blake3-aes-128-gcm", "2022-BLAKE3-aes-256-gcm", "aes-256-gcm", ""})
    EXPECT_TRUE(ValidShadowsocksClientKey(method, RandomShadowsocksClientKey(method))) << method;
  EXPECT_FALSE(ValidShadowsocksClientKey("2022-blake3-aes-256-gcm", shortKey));
  EXPECT_FALSE(ValidShadowsocksClientKey("2022-blake3-aes-256-gcm", std::string(32, 'k')));
  EXPECT_FALSE(ValidShadowsocksClientKey("aes-256-gcm", ""));
}

TEST(ShadowsocksTest, RefusesInboundsThatTheCoreWouldRefuse) {
  const auto check = [](std::string_view protocol, std::string_view method, std::string_view password) {
    const auto valid = ValidateShadowsocks2022Inbound(protocol, {{"method", method}, {"password", password}});
    return valid ? "" : valid.error().Text;
  };
  EXPECT_EQ(check("shadowsocks", "2022-blake3-aes-128-gcm", shortKey), "");
  EXPECT_EQ(check("shadowsocks", "aes-128-gcm", "any"), "");
  EXPECT_EQ(check("vless", "2022-blake3-aes-128-gcm", ""), "");
  EXPECT_EQ(check("shadowsocks", "2022-blake3-aes-128-gcm", longKey),
            "shadowsocks inbound password: 2022-blake3-aes-128-gcm needs a 16-byte key, base64 encoded");
  EXPECT_EQ(check("shadowsocks", "2022-blake3-chacha20-poly1305", longKey),
            "shadowsocks inbound method 2022-blake3-chacha20-poly1305 does not support multiple users, use a "
            "2022-blake3-aes method");
}

TEST(ShadowsocksTest, ReplacesOnlyKeysThatDoNotFit) {
  const auto parse = [&](const char* method) {
    return SettingsDocument::Parse(CompactJson(json::object{{"method", method},
                                                            {"clients",
                                                             {{{"email", "a"}, {"password", "free"}},
                                                              {{"email", "b"}, {"password", longKey}},
                                                              {{"email", "c"}}}}}))
        .value();
  };
  SettingsDocument settings = parse("2022-blake3-aes-256-gcm");
  EXPECT_TRUE(NormalizeShadowsocksClientKeys(settings));
  for (const char* email : {"a", "b", "c"}) {
    const std::string_view key = FindText(*settings.FindClient(email), "password");
    EXPECT_TRUE(ValidShadowsocksClientKey("2022-blake3-aes-256-gcm", key));
    EXPECT_EQ(key == longKey, *email == 'b');
  }
  SettingsDocument old = parse("aes-256-gcm");
  EXPECT_FALSE(NormalizeShadowsocksClientKeys(old));
}

TEST(ShadowsocksTest, ClientsNameTheMethodOfTheirInbound) {
  const auto apply = [](json::object client, const json::value& method) {
    ApplyShadowsocksClientMethod(client, {{"method", method}});
    return CompactJson(client);
  };
  EXPECT_EQ(apply({{"method", "x"}}, "2022-blake3-aes-256-gcm"), "{}");
  EXPECT_EQ(apply({}, "aes-128-gcm"), R"({"method":"aes-128-gcm"})");
  EXPECT_EQ(apply({{"method", 5}}, "aes-128-gcm"), R"({"method":"aes-128-gcm"})");
  EXPECT_EQ(apply({{"method", "x"}}, "aes-128-gcm"), R"({"method":"x"})");
  EXPECT_EQ(apply({}, nullptr), "{}");
}

}  // namespace
