/*
 * Checks how client secrets are brought into the form "ee", 32 hex digits of key, then the domain
 * in hex, and how the secret and ad tag of the inbound itself are removed. The functions change
 * the settings in place and return whether they did.
 */
#include "model/protocols/mtproto.h"

#include <gmock/gmock.h>

namespace {

// The key itself begins with "ee", so a bare key can't be told from a prefixed secret by its first
// two characters.
constexpr const char* key = "ee0123456789abcdef0123456789abcd";
constexpr const char* domain = "612e62";  // a.b

std::string healed(const std::string& secret, const std::string& inboundDomain) {
  // The 7 among the clients is no object and has to be passed over without harm.
  json::object settings{{"fakeTlsDomain", inboundDomain},
                        {"clients", {json::object{{"email", "e"}, {"secret", secret}}, 7}}};
  const bool changed = HealMtprotoClientSecrets(settings);
  const std::string text(FindText(settings["clients"].get_array()[0], "secret"));
  // The return value must agree with what really happened to the secret.
  EXPECT_EQ(changed, text != secret);
  return text;
}

TEST(MtprotoSecretTest, HealsSecretsOfClients) {
  const std::string full = std::string("ee") + key + domain;
  const struct {
    std::string secret;
    const char* inboundDomain;
    std::string answer;
  } cases[] = {
      {full, "c.d", full},  // its own domain wins
      {std::string("dd") + key + domain, "", full},
      {key, " a.b ", full},
      {std::string("dd") + key, "a.b", full},
      {"EE0123456789ABCDEF0123456789ABCD", "a.b", full},
      {key, "", key},
      {"", "", ""},
  };
  for (const auto& [secret, inboundDomain, answer] : cases)
    EXPECT_EQ(healed(secret, inboundDomain), answer) << secret;
  // With a domain but no usable key, a random key is drawn, so only the shape can be checked.
  // Without a domain, the last rows above stay as they are.
  for (const char* broken : {"", "not hex, but as long as a key has to be"})
    EXPECT_THAT(healed(broken, "a.b"), testing::MatchesRegex("ee[0-9a-f]{32}612e62"));
  EXPECT_NE(GenerateFakeTLSSecret("a.b"), GenerateFakeTLSSecret("a.b"));
}

TEST(MtprotoSecretTest, StripsWhatInboundsNoLongerHave) {
  json::object settings{{"secret", "s"}, {"adTag", "t"}, {"clients", {json::object{{"secret", "s"}}}}};
  EXPECT_TRUE(StripMtprotoInboundSecret(settings));
  // The second call finds nothing to remove and must say so.
  EXPECT_FALSE(StripMtprotoInboundSecret(settings));
  EXPECT_TRUE(StripMtprotoInboundAdTag(settings));
  EXPECT_EQ(CompactJson(settings), R"({"clients":[{"secret":"s"}]})");
}

}  // namespace
