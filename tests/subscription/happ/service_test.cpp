#include "subscription/happ/service.h"

#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "subscription/subscription_fixture.h"

namespace subscription {
namespace {

using testing::HasSubstr;

unsigned char* bytesOf(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

std::string swapPairs(std::string text) {
  for (std::size_t i = 0; i + 1 < text.size(); i += 2) std::swap(text[i], text[i + 1]);
  return text;
}

// Does what the app does.
class App {
 public:
  App() : key_(EVP_RSA_gen(4096), EVP_PKEY_free) {}

  HappKey PublicKey() const {
    std::string der(i2d_PUBKEY(key_.get(), nullptr), '\0');
    unsigned char* at = bytesOf(der);
    i2d_PUBKEY(key_.get(), &at);
    return {"-----BEGIN PUBLIC KEY-----\n" + Base64Encode(der) + "\n-----END PUBLIC KEY-----\n",
            Sha256Hex(der) + "\n"};
  }

  std::string Open(const std::string& link) const {
    EXPECT_TRUE(link.starts_with("happ://crypt5/"));
    std::string text = link.substr(14);
    for (std::size_t i = 0; i + 3 < text.size(); i += 4)
      std::swap(text[i], text[i + 2]), std::swap(text[i + 1], text[i + 3]);
    EXPECT_THAT(text.substr(0, 32),
                testing::MatchesRegex("vdfz[0-9a-zA-Z]{12}[a-zA-Z]{2}[0-9a-zA-Z]{8}[0-9]+V.*"));
    const std::size_t start = text.find('V', 26) + 1, size = std::stoul(text.substr(26));
    EXPECT_EQ(text.substr(start + size + 684), "foff");

    std::string secret =
        Base64Decode(swapPairs(unwrap(Base64Decode(text.substr(start + size, 684)).value()))).value();
    for (std::size_t i = 0; i < secret.size(); ++i) secret[i] ^= text[18 + i % 8];
    return Base64Decode(
               swapPairs(unseal(secret, text.substr(4, 12), Base64Decode(text.substr(start, size)).value())))
        .value();
  }

 private:
  std::string unwrap(std::string wrapped) const {
    const std::shared_ptr<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key_.get(), nullptr), EVP_PKEY_CTX_free);
    std::string plain(512, '\0');
    std::size_t size = plain.size();
    EVP_PKEY_decrypt_init(context.get());
    EXPECT_EQ(EVP_PKEY_decrypt(context.get(), bytesOf(plain), &size, bytesOf(wrapped), wrapped.size()), 1);
    return plain.substr(0, size);
  }

  static std::string unseal(std::string key, std::string nonce, std::string sealed) {
    const std::shared_ptr<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    std::string plain(sealed.size() - 16, '\0');
    int size = 0;
    EVP_DecryptInit_ex(context.get(), EVP_chacha20_poly1305(), nullptr, bytesOf(key), bytesOf(nonce));
    EVP_DecryptUpdate(context.get(), bytesOf(plain), &size, bytesOf(sealed), static_cast<int>(plain.size()));
    EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, 16, bytesOf(sealed) + plain.size());
    EXPECT_EQ(EVP_DecryptFinal_ex(context.get(), nullptr, &size), 1);
    return plain;
  }

  const std::shared_ptr<EVP_PKEY> key_;
};

class HappTest : public test::SubscriptionTest {};

TEST_P(HappTest, TheAppOpensTheLinkAndEveryRefusalHasItsReasonInTheLog) {
  const App app;
  const test::TemporaryFolder keys;
  const HappService happ(Database(), Settings(), keys.Path());
  AddClient({.Email = "ann", .SubID = "secret"}, {AddInbound({.Protocol = "vless"})});
  const auto generate = [&](std::int64_t id = 1) { return happ.Generate({}, id, "panel.example:2053"); };
  const auto refusal = [&](std::int64_t id = 1) {
    const auto link = generate(id);
    const std::string line = logger::GetLogs(1, "warning").at(0);
    EXPECT_THAT(line, testing::Not(HasSubstr("secret")));
    return link ? "none" : link.error().Text + line;
  };

  EXPECT_THAT(refusal(), HasSubstr("reason=integration_disabled"));
  Set("happLinkEnable", "true");
  EXPECT_THAT(refusal(2), HasSubstr("reason=client_unavailable"));
  EXPECT_THAT(refusal(), testing::StartsWith("happ link unavailable"));
  ASSERT_TRUE(WriteFile(keys / "happ.pem", app.PublicKey().Pem));
  ASSERT_TRUE(WriteFile(keys / "happ.sha256", Sha256Hex("another key")));
  EXPECT_THAT(refusal(), HasSubstr("reason=encryption"));
  ASSERT_TRUE(WriteFile(keys / "happ.sha256", app.PublicKey().Sha256));
  EXPECT_EQ(app.Open(generate().value()), "http://panel.example:2096/sub/secret");
  EXPECT_NE(generate().value(), generate().value());

  Set("subURI", "https://h/");
  for (const char* uri : {"https://user@h/", "ftp://h/", "https://h/\x01", "https://h/\xff", "https:///"}) {
    const std::string sql = "UPDATE settings SET value = ? WHERE key = 'subURI'";
    if (!Database().Execute(sql, std::string(uri))) continue;  // PostgreSQL stores only UTF-8
    EXPECT_THAT(refusal(), HasSubstr("reason=encryption")) << uri;
  }
  const std::string longest = "https://h/" + std::string(8192 - 17, 'a') + "/";
  Set("subURI", longest);
  EXPECT_EQ(app.Open(generate().value()), longest + "secret");
  Set("subURI", longest + "/");
  EXPECT_TRUE(generate().error().Is(HappSourceTooLong));

  Set("subURI", "https://h/");
  Execute("UPDATE clients SET sub_id = 'a#b'");
  EXPECT_EQ(app.Open(generate().value()), "https://h/a%23b");
  Set("subEnable", "false");
  EXPECT_THAT(refusal(), HasSubstr("reason=source_unavailable"));
}

TEST_ON_BOTH_ENGINES(HappTest);

}  // namespace
}  // namespace subscription
