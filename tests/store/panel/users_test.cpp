/*
 * Logs users in against a database, once per engine, with a settable clock and a directory that
 * stands in for LDAP. The fixture builds the settings first and then the users on top of them, so
 * a test changes a setting or the clock and the next login sees it. Logins go through one helper
 * that turns the outcome into a string. The tests follow a login from name and password to the
 * directory and the two-factor code, then cover changes of credentials and the making of the first
 * user.
 */
#include "store/panel/users.h"

#include <gmock/gmock.h>

#include "base/encoding/hash.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "store/panel/lead.h"
#include "support/store_fixture.h"

namespace {

// Its code at 59 s is 287082.
constexpr const char* secret = "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ";
const Codec plain;

class UsersTest : public test::StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    // A skip in the base only returns from the base's SetUp, so this one has to stop by itself
    // before it touches a database.
    if (IsSkipped()) return;
    // Milliseconds. Codes last 30 seconds, so 59 s lies in step 59 / 30 = 1, whose code is 287082.
    Now = 59'000;
    Settings.emplace(Database(), Writer(), plain, Environment());
    const auto directory = [this](const Context&, const net::LdapServer& server, const std::string& name,
                                  const std::string& password) -> Result<bool> {
      // Counted before the host is looked at, so that calls which fail count too.
      ++DirectoryCalls;
      if (server.Host.empty()) return Fail("no server");
      return name == "ann" && password == "directory";
    };
    Users.emplace(Database(), Writer(), *Settings, TestClock(), directory);
    // Ann goes in before bob, which makes her the first user.
    Ann = db::Insert(Database(), User{.Username = "ann", .Password = HashPassword("right").value()}).value();
    db::Insert(Database(), User{.Username = "bob", .Password = HashPassword("other").value()}).value();
  }

  // Gives the name of the user who got in, or else the text of the error, so that one comparison
  // covers both outcomes.
  std::string Check(const std::string& name, const std::string& password, const std::string& code = "") {
    const auto user = Users->CheckUser(Context(), name, password, code);
    return user ? user->Username : user.error().Text;
  }
  // The user must exist, as the result is dereferenced unchecked.
  std::int64_t Epoch(const std::string& name) {
    return db::First<User>(Database(), "WHERE username = ?", name)->LoginEpoch;
  }

  // Optional because they need the database, which is there only after the base's SetUp. Users is
  // built on Settings, so it is declared later and destroyed first.
  std::optional<store::Settings> Settings;
  std::optional<store::Users> Users;
  std::int64_t Ann = 0;
  int DirectoryCalls = 0;
};

TEST_P(UsersTest, LetsInWhoKnowsThePassword) {
  EXPECT_EQ(Users->GetFirstUser()->Username, "ann");
  EXPECT_EQ(Check("ann", "right"), "ann");
  // An unknown name and a wrong password get the same answer, so it doesn't tell which names
  // exist. "right" is ann's password and must not open bob's account.
  for (const auto& [name, password] : {std::pair("ann", "wrong"), {"ann", ""}, {"bob", "right"}, {"", ""}})
    EXPECT_EQ(Check(name, password), "invalid credentials") << name << " " << password;
  EXPECT_EQ(DirectoryCalls, 0);
}

TEST_P(UsersTest, ANameIsTriedAsTypedAndThenAsMeant) {
  db::Insert(Database(), User{.Username = "ann ", .Password = HashPassword("older").value()}).value();
  EXPECT_EQ(Check("ann ", "older"), "ann ") << "earlier versions took such a name";
  // Two spaces match no row as typed, so the name is trimmed to "ann". It doesn't fall on the row
  // "ann ", whose password is another one.
  EXPECT_EQ(Check("ann  ", "right"), "ann");
  // U+200E is an invisible mark that comes along when a name is pasted.
  EXPECT_EQ(Check("\u200Ebob", "other"), "bob");
}

TEST_P(UsersTest, AsksTheDirectoryWhenItIsOn) {
  ASSERT_TRUE(Settings->SetAll({{"ldapEnable", "true"}, {"ldapHost", "ldap"}}));
  EXPECT_EQ(Check("ann", "directory"), "ann");
  EXPECT_EQ(Check("ann", "wrong"), "invalid credentials");
  const int asked = DirectoryCalls;
  EXPECT_EQ(Check("carl", "directory"), "invalid credentials");  // no user of the panel
  EXPECT_EQ(DirectoryCalls, asked + 1) << "or the time would tell that";
  ASSERT_TRUE(Settings->SetString("ldapHost", ""));
  EXPECT_EQ(Check("ann", "directory"), "invalid credentials");  // the LDAP server fails
  // The password in the database still works while the directory is failing.
  EXPECT_EQ(Check("ann", "right"), "ann");
  const int calls = DirectoryCalls;
  EXPECT_EQ(Check("ann", ""), "invalid credentials");
  EXPECT_EQ(DirectoryCalls, calls);  // LDAP treats an empty password as anonymous
}

TEST_P(UsersTest, WantsACodeWhenTwoFactorLoginIsOn) {
  EXPECT_TRUE(Users->VerifyTwoFactorCode("anything"));
  ASSERT_TRUE(Settings->SetAll({{"twoFactorEnable", "true"}, {"twoFactorToken", secret}}));
  EXPECT_EQ(Check("ann", "right", "287083"), "invalid 2fa code");
  // The password is judged first: a right code doesn't show through a wrong password. Nor is the
  // code used up by this, since the next line still gets in with it.
  EXPECT_EQ(Check("ann", "wrong", "287082"), "invalid credentials");
  EXPECT_EQ(Check("ann", "right", " 287082 "), "ann");
  EXPECT_EQ(Users->VerifyTwoFactorCode("").error().Text, "invalid two factor code\n");

  ASSERT_TRUE(Settings->SetString("twoFactorToken", ""));
  EXPECT_EQ(Check("ann", "right", ""), "invalid 2fa code");
}

TEST_P(UsersTest, ACodeWorksOnce) {
  ASSERT_TRUE(Settings->SetAll({{"twoFactorEnable", "true"}, {"twoFactorToken", secret}}));
  EXPECT_EQ(Check("ann", "right", "287082"), "ann");
  // The new object shares only the database and settings with the old one, so the used code must
  // have been stored there.
  Users.emplace(Database(), Writer(), *Settings, TestClock(), nullptr);  // a restart
  EXPECT_EQ(Check("ann", "right", "287082"), "invalid 2fa code");
  // Six is one more than the five wrong codes that block. If repeats counted as guesses, the fresh
  // code below would be refused.
  for (int i = 0; i < 6; ++i)  // no guesses, so they block nothing
    EXPECT_EQ(Users->VerifyTwoFactorCode("287082").error().Fault->Rule, "used");
  Now = 1'111'111'109'000;
  EXPECT_TRUE(Users->VerifyTwoFactorCode("081804"));
  // Both ways of checking share the memory of used codes: one spent on a confirmation can't log in
  // as well.
  EXPECT_EQ(Check("ann", "right", "081804"), "invalid 2fa code");
}

TEST_P(UsersTest, ADatabaseThatStoresNothingKeepsNobodyOut) {
  ASSERT_TRUE(Settings->SetAll({{"twoFactorEnable", "true"}, {"twoFactorToken", secret}}));
  std::string atTheLastStatement;
  // Each round lets a later statement fail, until a round gets through without meeting its
  // failure. What counts is the round before that, where only the last statement of a login
  // failed: ann must still get in.
  for (int step = 0;; ++step) {
    FailAt(step);
    const std::string result = Check("ann", "right", "287082");
    if (!FailNoMore()) break;
    atTheLastStatement = result;
  }
  EXPECT_EQ(atTheLastStatement, "ann");
}

TEST_P(UsersTest, CodesBehindARightPasswordCanNotBeGuessed) {
  ASSERT_TRUE(Settings->SetAll({{"twoFactorEnable", "true"}, {"twoFactorToken", secret}}));
  for (int i = 0; i < 10; ++i) EXPECT_EQ(Check("ann", "wrong", "1"), "invalid credentials");
  for (const char* code : {"1", "2", "3", "4", "5"})
    EXPECT_EQ(Check("ann", "right", code), "invalid 2fa code");
  // After five wrong codes even the right one is refused, and in the same words, so a guesser
  // can't see that he is blocked.
  EXPECT_EQ(Check("ann", "right", "287082"), "invalid 2fa code");
  // A known browser is exempt from the block. This login also uses up 287082.
  EXPECT_TRUE(Users->CheckUser(Context(), "ann", "right", "287082", store::Users::Browser::Known));
  // 89 / 30 = 2, the next step, because the code of step 1 has been used by now.
  Now = 89'000;
  EXPECT_TRUE(Users->VerifyTwoFactorCode("359152")) << "the owner can still change his password";
  Now = 1'111'111'109'000;
  EXPECT_EQ(Check("ann", "right", "081804"), "ann");
}

TEST_P(UsersTest, CodesCanNotBeGuessed) {
  ASSERT_TRUE(Settings->SetAll({{"twoFactorEnable", "true"}, {"twoFactorToken", secret}}));
  // Empty codes are not counted. If they were, the two of them with "1", "2" and "3" would make
  // five, and "4" would already get the other message.
  for (const char* code : {"", "", "1", "2", "3", "4", "5"})
    EXPECT_EQ(Users->VerifyTwoFactorCode(code).error().Text, "invalid two factor code\n");
  EXPECT_EQ(Users->VerifyTwoFactorCode("287082").error().Text,
            "too many wrong two-factor codes; try again in 15 minutes");
  Now = 1'111'111'109'000;
  EXPECT_TRUE(Users->VerifyTwoFactorCode("081804"));
}

TEST_P(UsersTest, ReportsWhatItCannotRead) {
  ASSERT_TRUE(Settings->SetString("twoFactorEnable", "perhaps"));
  const auto user = Users->CheckUser(Context(), "ann", "right", "");
  ASSERT_FALSE(user);
  // A setting that can't be read must not look like a mistyped password or code.
  EXPECT_FALSE(user.error().Is(store::InvalidCredentials) || user.error().Is(store::InvalidTwoFactorCode));
}

TEST_P(UsersTest, ChangesCredentialsAndSecondFactorTogether) {
  ASSERT_TRUE(Settings->SetAll({{"twoFactorEnable", "true"}, {"twoFactorToken", secret}}));
  const auto before = test::Dump(Database());
  // Fails one statement after the other until the update gets through. Each failed try must leave
  // all tables as they were, so name, password and second factor change in one transaction.
  for (int step = 0;; ++step) {
    FailAt(step);
    const bool updated = Users->UpdateUser(Ann, " anna ", "new").has_value();
    FailNoMore();
    if (updated) break;
    EXPECT_EQ(test::Dump(Database()), before) << "failed at statement " << step;
  }
  // Gets in without a code: the update has switched the second factor off and trimmed the name.
  EXPECT_EQ(Check("anna", "new"), "anna");
  EXPECT_EQ(Check("anna", "right"), "invalid credentials");
  EXPECT_EQ(Settings->GetString("twoFactorToken").value(), "");
  EXPECT_EQ(Epoch("anna"), 1);

  EXPECT_FALSE(Users->UpdateUser(Ann, "anna", std::string(73, 'x')));
  EXPECT_FALSE(Users->UpdateUser(Ann, " ", "new"));
  EXPECT_TRUE(Users->UpdateUser(99, "nobody", "new").error().Is(db::NotFound));
  ASSERT_TRUE(Users->BumpLoginEpoch());
  // Neither the failed tries nor the refused updates have raised the epoch: it went from 0 to 1
  // with the update and to 2 with the bump.
  EXPECT_EQ(Epoch("anna"), 2);
}

// As in a backup that somebody had in his hands.
TEST_P(UsersTest, ANewPasswordLeavesNobodyElse) {
  const std::int64_t bob = db::First<User>(Database(), "WHERE username = 'bob'")->Id;
  for (const std::int64_t owner : {Ann, bob})
    ASSERT_TRUE(db::Insert(Database(), Inbound{.UserId = owner, .Tag = std::to_string(owner)}));
  EXPECT_TRUE(store::HasOtherUsers(Database()).value());
  const auto secrets = [&] { return store::GetStanding(Database())->Secrets; };
  const std::vector<std::string> known = secrets();
  // Bob is not the first user, so it is whoever changes his password that stays. Ann is removed
  // and her inbound passes to him.
  ASSERT_TRUE(Users->UpdateUser(bob, "bob", "new"));
  EXPECT_NE(secrets(), known) << "a panel on the backup could take this one's place";
  EXPECT_FALSE(store::HasOtherUsers(Database()).value());
  EXPECT_EQ(Check("ann", "right"), "invalid credentials");
  EXPECT_EQ(Check("bob", "new"), "bob");
  EXPECT_THAT(Database().Query<std::int64_t>("SELECT user_id FROM inbounds").value(),
              testing::ElementsAre(bob, bob));
}

TEST_ON_BOTH_ENGINES(UsersTest);

class FirstUserTest : public test::StoreTest {};

TEST_P(FirstUserTest, IsMadeOnce) {
  const auto first = Writer().Run(store::EnsureFirstUser);
  // The outer result tells whether the query worked, the inner one whether a user was made.
  ASSERT_TRUE(first && *first);
  EXPECT_THAT((*first)->Username, testing::MatchesRegex("[A-Za-z0-9]{10}"));
  EXPECT_THAT((*first)->Password, testing::MatchesRegex("[A-Za-z0-9]{16}"));
  const auto users = db::Find<User>(Database(), "");
  ASSERT_EQ(users->size(), 1U);
  EXPECT_EQ(users->at(0).Username, (*first)->Username);
  // The table holds only a hash, so the returned password is the one readable copy.
  EXPECT_TRUE(CheckPassword((*first)->Password, users->at(0).Password));

  const auto second = Writer().Run(store::EnsureFirstUser);
  ASSERT_TRUE(second);
  // With a user in place the call succeeds and returns nothing, so no second password comes up.
  EXPECT_FALSE(*second);
}

TEST_ON_BOTH_ENGINES(FirstUserTest);

}  // namespace
