#include "host/keys.h"

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"

namespace {

class KeysTest : public testing::Test {
 protected:
  // The answer as JSON, or the error.
  template <class T>
  static std::string Told(const Result<T>& answer) {
    return answer ? ToJson(*answer).Text : answer.error().Text;
  }

  test::TemporaryFolder folder;
  test::StandinCore core{folder.Path()};
  const Environment environment{{{"TOLVI_BIN_FOLDER", folder.Path()}}};
  const host::KeyGenerator keys{environment, Context()};
};

TEST_F(KeysTest, APairIsTheValuesOfTheFirstTwoLines) {
  const std::pair<standin::Order, std::string> cases[] = {
      {{.Print = "Private key:  A \r\nPassword: B:C\nHash32: D", .Status = 0},
       R"({"seed":"A","verify":"B"})"},
      {{.Print = "Private key: A", .Status = 0}, "unexpected key generator output\n"},
      {{.Print = "a: A\nb: B", .Status = 3}, "exit status 3"},
  };
  for (const auto& [order, expected] : cases) {
    core.Give("mldsa65", order);
    EXPECT_EQ(Told(keys.GetNewmldsa65()), expected);
  }
}

TEST_F(KeysTest, EchStandsBelowItsHeadings) {
  core.Give("tls", {.Print = "ECH config list:\nLIST\nECH server keys:\nKEYS", .Status = 0});
  EXPECT_EQ(Told(keys.GetNewEchCert("a.example; true")),
            R"({"echServerKeys":"KEYS","echConfigList":"LIST"})");
  core.Give("tls", {.Print = "ECH config list:\nLIST", .Status = 0});
  EXPECT_EQ(Told(keys.GetNewEchCert("")), "invalid ech cert\n");
}

TEST_F(KeysTest, EchHasAPublicNameThatAppsAccept) {
  constexpr const char* usual = "cloudflare-ech.com";
  const std::pair<const char*, const char*> cases[] = {
      {"vpn.a-b.example", "vpn.a-b.example"}, {"", usual}, {"localhost", usual}, {"*.a.example", usual}};
  for (const auto& [serverName, publicName] : cases)
    EXPECT_TRUE(Base64DecodeAny(keys.GetNewEchCert(serverName)->ConfigList)->ends_with(publicName))
        << serverName;
}

TEST_F(KeysTest, VlessEncryptionGetsItsOtherModes) {
  core.Give("vlessenc", {.Print = R"("decryption": "before any entry"
        Authentication: ML-KEM-768 with X25519
        "decryption": "a.native.native.b:c",
        "encryption": "d"
        Authentication: Some_Other-One
        "encryption": "e")",
                         .Status = 0});
  const host::VlessEncResponse answer = keys.GetNewVlessEnc().value();
  std::vector<std::string> auths;
  for (const host::VlessAuth& auth : answer.Auths) auths.push_back(ToJson(auth).Text);
  EXPECT_THAT(auths,
              testing::ElementsAre(R"({"id":"mlkem768","label":"ML-KEM-768 with X25519",)"
                                   R"("decryption":"a.native.native.b:c","encryption":"d"})",
                                   R"({"id":"someotherone","label":"Some_Other-One","encryption":"e"})",
                                   R"j({"id":"mlkem768_xorpub","label":"ML-KEM-768 with X25519 (xorpub)",)j"
                                   R"("decryption":"a.xorpub.native.b:c","encryption":"d"})",
                                   R"j({"id":"mlkem768_random","label":"ML-KEM-768 with X25519 (random)",)j"
                                   R"("decryption":"a.random.native.b:c","encryption":"d"})"));
}

}  // namespace
