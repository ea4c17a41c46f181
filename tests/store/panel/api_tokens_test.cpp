/*
 * Takes API tokens through creation, matching, switching off, expiry and deletion. The plain token
 * is seen once, in what Create returns, and the tests keep it from there to match against. Changes
 * need the scope the caller believes the token has, so a stale view cannot alter a token whose
 * scope is different.
 */
#include "store/panel/api_tokens.h"

#include "support/store_fixture.h"

namespace {

class ApiTokensTest : public test::StoreTest {
 protected:
  // Uses the test clock, so that a test can let a token expire by moving Now.
  store::ApiTokens Open() { return store::ApiTokens(Database(), Writer(), TestClock()); }
};

TEST_P(ApiTokensTest, MatchOnlyWhileTheyMayBeUsed) {
  store::ApiTokens tokens = Open();
  EXPECT_EQ(store::AnyApiTokenEnabled(Database()).value(), false);
  // Name and scope are trimmed and the scope is put in lower case before they are stored.
  const ApiTokenView made = tokens.Create(" phone ", " Monitor ", Now + 1000).value();
  EXPECT_EQ(made.Name, "phone");
  EXPECT_EQ(made.Scope, "monitor");
  // Creation is kept in seconds, whereas the expiry is given in milliseconds.
  EXPECT_EQ(made.CreatedAt, Now / 1000);
  EXPECT_EQ(made.Token.size(), 48u);
  EXPECT_EQ(store::AnyApiTokenEnabled(Database()).value(), true);

  EXPECT_EQ(tokens.MatchToken(made.Token).value()->Scope, "monitor");
  EXPECT_FALSE(tokens.MatchToken("").value());
  EXPECT_FALSE(tokens.MatchToken(made.Token + "x").value());

  ASSERT_TRUE(tokens.SetEnabledExpectedScope(made.Id, "monitor", false));
  EXPECT_FALSE(tokens.MatchToken(made.Token).value());
  // The only token is switched off, so having a row is not enough to count as enabled.
  EXPECT_EQ(store::AnyApiTokenEnabled(Database()).value(), false);
  ASSERT_TRUE(tokens.SetEnabledExpectedScope(made.Id, "monitor", true));
  EXPECT_TRUE(tokens.MatchToken(made.Token).value());
  // Reaches the expiry exactly, and the token is already refused: it is valid only before that
  // moment.
  Now += 1000;
  EXPECT_FALSE(tokens.MatchToken(made.Token).value());

  const ApiTokenView endless = tokens.Create("second", "", 0).value();
  // An empty scope means "admin", and an expiry of 0 means never.
  EXPECT_EQ(tokens.MatchToken(endless.Token).value()->Scope, "admin");
  const auto list = tokens.List().value();
  ASSERT_EQ(list.size(), 2u);
  EXPECT_EQ(list[0].Name, "phone");
  EXPECT_EQ(ToJson(list[0]).Text.find("\"token\""), std::string::npos);

  // A scope that is not known, here written past the checks of Create, makes the token match
  // nothing.
  ASSERT_TRUE(Database().Execute("UPDATE api_tokens SET scope = 'other'"));
  EXPECT_FALSE(tokens.MatchToken(endless.Token).value());
}

TEST_P(ApiTokensTest, RefuseWhatIsNoToken) {
  store::ApiTokens tokens = Open();
  std::string umlauts;
  // An umlaut takes two bytes in UTF-8, so this name has 64 characters but 128 bytes. It is
  // accepted because the limit counts characters.
  for (int i = 0; i < 64; ++i) umlauts += "ü";
  ASSERT_TRUE(tokens.Create(umlauts, "admin", 0));
  const struct {
    std::string Name;
    const char* Scope;
    UnixMs ExpiresAt;
    const char* Error;
  } cases[] = {
      {" ", "admin", 0, "token name is required\n"},
      {std::string(65, 'x'), "admin", 0, "token name must be 64 characters or fewer\n"},
      {"a", "root", 0, "scope must be 'admin', 'monitor', 'node-sync', or 'node-admin'\n"},
      {"a", "admin", Now, "expiresAt must be 0 (never) or a future unix-ms timestamp\n"},
      {"a", "admin", -1, "expiresAt must be 0 (never) or a future unix-ms timestamp\n"},
      {umlauts, "monitor", 0, "a token with that name already exists\n"},
  };
  for (const auto& [name, scope, expiresAt, error] : cases)
    EXPECT_EQ(tokens.Create(name, scope, expiresAt).error().Text, error);
}

TEST_P(ApiTokensTest, ChangeOnlyWithTheScopeThatTheCallerSaw) {
  store::ApiTokens tokens = Open();
  const std::int64_t id = tokens.Create("a", "admin", 0)->Id;
  const struct {
    std::int64_t Id;
    const char* Scope;
    const char* Error;
  } cases[] = {
      {0, "admin", "invalid token id\n"},
      {id, " ", "expected scope is required\n"},
      {id, "root", "scope must be 'admin', 'monitor', 'node-sync', or 'node-admin'\n"},
      {id, "monitor", "token not found with expected scope\n"},
      {id + 1, "admin", "token not found with expected scope\n"},
  };
  for (const auto& [wanted, scope, error] : cases) {
    // Both calls must refuse with the same text. They leave the token as it is, which is why the
    // last deletion still finds it.
    EXPECT_EQ(tokens.DeleteExpectedScope(wanted, scope).error().Text, error);
    EXPECT_EQ(tokens.SetEnabledExpectedScope(wanted, scope, false).error().Text, error);
  }
  // The expected scope is trimmed and its case ignored, as in Create.
  EXPECT_TRUE(tokens.DeleteExpectedScope(id, " ADMIN "));
  EXPECT_TRUE(tokens.List()->empty());
}

TEST_ON_BOTH_ENGINES(ApiTokensTest);

}  // namespace
