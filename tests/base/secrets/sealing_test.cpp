#include "base/secrets/sealing.h"

#include <fstream>

#include <gtest/gtest.h>

namespace {

using Variables = std::map<std::string, std::string>;

const std::string oldKey(32, 'o');
const std::string newKey(32, 'n');

std::string textOf(const Result<std::string>& result) { return result ? *result : result.error().Text; }

TEST(CodecTest, OpensOnlyWithItsKeyAndAtItsPlace) {
  const Codec before("2025", {{"2025", oldKey}});
  const Codec codec("2026", {{"2025", oldKey}, {"2026", newKey}});
  const std::string old = textOf(before.Encrypt(7, "token"));
  const std::string sealed = textOf(codec.Encrypt(7, "token"));
  EXPECT_TRUE(sealed.starts_with("enc:v1:2026:")) << sealed;
  EXPECT_NE(textOf(codec.Encrypt(7, "token")), sealed);
  EXPECT_TRUE(codec.EncryptedWithActive(sealed));
  EXPECT_FALSE(codec.EncryptedWithActive(old));

  EXPECT_EQ(textOf(codec.Decrypt(7, sealed)), "token");
  EXPECT_EQ(textOf(codec.DecryptBound("nodes/api_token/7", old)), "token");
  EXPECT_EQ(textOf(codec.Encrypt(7, old)), old);
  EXPECT_EQ(textOf(codec.Decrypt(8, sealed)),
            "nodetoken: node 8: nodetoken: authentication failed: wrong key, or sealed for another place");
  EXPECT_EQ(textOf(before.Decrypt(7, sealed)),
            "nodetoken: node 7: nodetoken: no key \"2026\" in keyring to decrypt token");
  EXPECT_TRUE(textOf(codec.EncryptBound("settings/warp", sealed))
                  .starts_with("nodetoken: refusing to store undecryptable ciphertext: nodetoken: auth"));
}

TEST(CodecTest, NamesWhatIsWrongWithASealedText) {
  const Codec codec("k", {{"k", newKey}});
  const struct {
    const char *text, *answer;
  } cases[] = {
      {"", ""},
      {"plain", "plain"},
      {"enc:v2:k:AAAAAAAA", "nodetoken: unsupported ciphertext scheme in \"enc:v2:k:AAA\""},
      {"enc:v1::AAAA", "nodetoken: malformed ciphertext (missing key id)"},
      {"enc:v1:k", "nodetoken: malformed ciphertext (missing key id)"},
      {"enc:v1:k:A=", "nodetoken: base64 decode: illegal base64 data at input byte 1"},
      {"enc:v1:k:AAAA", "nodetoken: ciphertext too short"},
      {"enc:v1:k:AAAAAAAAAAAAAAAAAAAA", "nodetoken: authentication failed: message too short"},
  };
  for (const auto& [text, answer] : cases) EXPECT_EQ(textOf(codec.DecryptBound("x", text)), answer);
}

TEST(CodecTest, OffKeepsPlainTextsButNeverHandsOutSealedOnes) {
  const Codec off;
  EXPECT_FALSE(off.Enabled());
  EXPECT_EQ(textOf(off.EncryptBound("x", "plain")), "plain");
  EXPECT_EQ(textOf(off.DecryptBound("x", "plain")), "plain");
  EXPECT_EQ(textOf(off.DecryptBound("x", "enc:v1:k:AAAA")),
            "nodetoken: encrypted token encountered but encryption is disabled (no key)");
}

TEST(CodecTest, KeysComeFromTheEnvironment) {
  const std::string key = "b29vb29vb29vb29vb29vb29vb29vb29vb29vb29vb28=";  // 32 times "o"
  const std::string path = testing::TempDir() + "/sealing_test.json";
  const auto build = [&](const std::string& mode, const std::string& variable, const std::string& file) {
    std::ofstream(path) << file;
    const Environment environment(Variables{{"NODE_TOKEN_ENCRYPTION", mode},
                                            {"TOLVI_NODE_TOKEN_KEY", variable},
                                            {"TOLVI_NODE_TOKEN_KEY_FILE", file.empty() ? "" : path}});
    const auto codec = Codec::FromEnvironment(environment);
    if (!codec) return std::string("error");
    const std::string sealed = textOf(codec->EncryptBound("x", "y"));
    return sealed.substr(0, sealed.rfind(':') + 1);
  };
  EXPECT_EQ(build("", key, ""), "");
  EXPECT_EQ(build("off", key, ""), "");
  EXPECT_EQ(build("required", key, ""), "enc:v1:default:");
  EXPECT_EQ(build("migration", "broken", R"({"active":"a","keys":{"a":")" + key + "\"}}"), "enc:v1:a:");

  EXPECT_EQ(build("on", key, ""), "error");
  EXPECT_EQ(build("required", "", ""), "error");
  EXPECT_EQ(build("required", "b29v", ""), "error");
  EXPECT_EQ(build("required", "", "{"), "error");
  EXPECT_EQ(build("required", "", R"({"active":"b","keys":{"a":")" + key + "\"}}"), "error");
  EXPECT_EQ(build("required", "", R"({"active":"a:b","keys":{"a:b":")" + key + "\"}}"), "error");
  std::remove(path.c_str());
}

}  // namespace
