/*
 * Moves stored secrets from an old encryption key to the active one and checks the result with a
 * codec that has only the new key. Node tokens are bound to the row's id, and the PIA token inside
 * its JSON setting to a fixed name, so they must be opened and sealed again in place. A secret
 * that cannot be opened stops the run with an error that names it.
 */
#include "store/panel/rekey.h"

#include "db/record.h"
#include "model/node.h"
#include "store/panel/settings.h"
#include "support/store_fixture.h"

namespace {

// These globals are initialized from top to bottom, so the keys have to stay above the codecs that
// use them.
const std::string oldKey(32, 'o');
const std::string newKey(32, 'n');
const Codec old("old", {{"old", oldKey}});
// Seals with "new" but can still open "old", which is what a migration needs.
const Codec both("new", {{"old", oldKey}, {"new", newKey}});
const Codec current("new", {{"new", newKey}});

class RekeyTest : public test::StoreTest {
 protected:
  std::int64_t AddNode(const std::string& name, const std::string& token) {
    return db::Insert(Database(), Node{.Name = name, .ApiToken = token}).value();
  }
  // The token as it is stored, not decrypted.
  std::string Token(std::int64_t id) { return db::First<Node>(Database(), "WHERE id = ?", id)->ApiToken; }
  Result<store::Rekeyed> Migrate(const Codec& codec) {
    return store::MigrateNodeTokensToActiveKey(Database(), Writer(), codec);
  }
  store::Settings Open(const Codec& codec) {
    return store::Settings(Database(), Writer(), codec, Environment());
  }
};

TEST_P(RekeyTest, LeavesNothingUnderTheOldKey) {
  const std::int64_t plain = AddNode("plain", "token");
  // Inserted without a token because sealing needs the row's id, which is known only afterwards.
  const std::int64_t sealed = AddNode("sealed", "");
  AddNode("without", "");
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET api_token = ? WHERE id = ?",
                                 old.Encrypt(sealed, "other").value(), sealed));
  // Sealed by hand because it sits inside a JSON value; the other fields around it are plain and
  // must survive.
  const std::string piaToken = old.EncryptBound("settings/pia_token", "pia").value();
  store::Settings before = Open(old);
  ASSERT_TRUE(
      before.SetAll({{"smtpPassword", "mail"},
                     {"warp", "{}"},
                     {"nodeMtlsCaKeyPem", "pem"},
                     {"smtpHost", "plain"},
                     {"pia", R"({"username":"u","token":")" + piaToken + R"(","tokenExpiresAt":5})"}}));

  const store::Rekeyed rekeyed = Migrate(both).value();
  // Only nodes are counted: one plain and one resealed token are changed, the node without a token
  // is skipped, and the settings do not appear.
  EXPECT_EQ(rekeyed.Changed, 2);
  EXPECT_EQ(rekeyed.Skipped, 1);
  EXPECT_EQ(current.Decrypt(plain, Token(plain)).value(), "token");
  EXPECT_EQ(current.Decrypt(sealed, Token(sealed)).value(), "other");

  store::Settings after = Open(current);
  EXPECT_EQ(after.GetString("smtpPassword").value(), "mail");
  EXPECT_EQ(after.GetString("warp").value(), "{}");
  EXPECT_EQ(after.GetString("nodeMtlsCaKeyPem").value(), "pem");
  EXPECT_EQ(after.GetString("smtpHost").value(), "plain");
  const json::object account = ParseJsonObject(after.GetString("pia").value()).value();
  EXPECT_EQ(current.DecryptBound("settings/pia_token", std::string(FindText(account, "token"))).value(),
            "pia");
  EXPECT_EQ(account.at("tokenExpiresAt"), 5);

  // A second run must not even seal the same text again, so the whole database is compared.
  const auto dump = test::Dump(Database());
  const store::Rekeyed again = Migrate(both).value();
  EXPECT_EQ(again.Changed, 0);
  EXPECT_EQ(again.Skipped, 3);
  EXPECT_EQ(test::Dump(Database()), dump);
}

TEST_P(RekeyTest, StopsAtASecretThatItCannotOpen) {
  EXPECT_EQ(Migrate(Codec()).error().Text,
            "node-token encryption is off; set NODE_TOKEN_ENCRYPTION=migration|required and a key first");

  ASSERT_TRUE(Open(old).SetString("warp", "{}"));
  // The setting is still under "old", a key that this codec lacks.
  EXPECT_TRUE(Migrate(current).error().Text.starts_with("setting warp: "));

  const std::int64_t first = AddNode("first", "token");
  // Sealed with a known key but for the first node's id, so it cannot be opened in the second row.
  const std::int64_t second = AddNode("second", old.Encrypt(first, "of another node").value());
  const std::string error = Migrate(both).error().Text;
  EXPECT_TRUE(error.starts_with(fmt::format("node {} decrypt: ", second))) << error;
  EXPECT_TRUE(current.EncryptedWithActive(Token(first)));  // what is done stays done

  // Bears the name of the active key but does not open. Tokens under that key are therefore tested
  // before they are skipped.
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET api_token = 'enc:v1:new:AAAA' WHERE id = ?", second));
  const std::string damaged = Migrate(both).error().Text;
  EXPECT_TRUE(damaged.starts_with(fmt::format("node {} validate active ciphertext: ", second))) << damaged;
}

TEST_ON_BOTH_ENGINES(RekeyTest);

}  // namespace
