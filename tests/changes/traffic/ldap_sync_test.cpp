/*
 * Runs the job that brings clients in line with a directory against a real LDAP server started for
 * each answer. Sync() writes the given users into a new server, points the settings at its port
 * and runs the job once, so a test is a series of answers with checks in between. Two kinds of
 * state last between them: the database with its settings, and what the job remembers, which
 * RestartPanel() discards. Many tests are about answers that must not be believed, because a slip
 * in the settings could otherwise shut out all clients.
 */
#include "changes/traffic/ldap_sync.h"

#include <gmock/gmock.h>

#include "changes/changes_fixture.h"
#include "store/directory/rows.h"
#include "support/ldap_server.h"
#include "support/warnings.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class LdapSyncTest : public test::ChangesTest {
 protected:
  void SetUp() override {
    ChangesTest::SetUp();
    if (IsSkipped()) return;
    RestartPanel();
    Set({{"ldapEnable", "true"},
         {"ldapHost", "127.0.0.1"},
         {"ldapBindDN", "cn=reader,dc=test"},
         {"ldapPassword", "reader-password"},
         {"ldapBaseDN", "dc=test"},
         {"ldapFlagField", "description"},
         {"ldapInboundTags", "vless-1"}});
  }

  // What the job remembers is gone.
  void RestartPanel() {
    // emplace() destroys the old job before it builds the next, while the database and settings
    // stay as they are.
    job.emplace(changes::LdapSyncJob::Sources{Database(), Settings(), Changes().BulkClients}, Storage().Now);
  }

  void Set(const store::Settings::Texts& values) { ASSERT_TRUE(Settings().SetAll(values)); }

  using Users = std::map<std::string, std::string>;  // each with the value of its flag

  // Calls `act` while a server that has these users answers.
  void With(const Users& users, const std::function<void()>& act) {
    std::string entries;
    // The length of the text so far serves as cn: it grows with each entry and so is unique, and a
    // name such as "Doe, Jane" needs no escaping in the DN. The name itself goes into mail, and
    // with "id-" before it into uid, for tests that change the user attribute.
    for (const auto& [name, flag] : users)
      entries += fmt::format(
          "dn: cn={2},dc=test\nobjectClass: inetOrgPerson\nsn: x\nuid: id-{0}\nmail: {0}\ndescription: "
          "{1}\n\n",
          name, flag, entries.size());
    // The server lives until this function returns, so whatever needs an answer has to happen
    // inside `act`.
    const test::LdapServer slapd(entries);
    Set({{"ldapPort", std::to_string(slapd.Port)}});
    act();
  }

  void Sync(const Users& users) {
    With(users, [&] { job->Run({}); });
  }

  static Client Disabled(const std::string& email, UnixMs expiry = 0) {
    Client client = Named(email);
    client.Enable = false;
    client.ExpiryTime = expiry;
    return client;
  }

  std::vector<std::string> EnabledOn(std::int64_t inbound) {
    std::vector<std::string> emails = EmailsOn(inbound);
    std::erase_if(emails, [&](const std::string& email) { return !StoredClient(inbound, email).Enable; });
    return emails;
  }

  std::optional<changes::LdapSyncJob> job;
};

TEST_P(LdapSyncTest, ClientsFollowTheirFlagsButStayOffWhenTheyHaveExpired) {
  const auto inbound = AddInbound({.Protocol = "vless"}, {Disabled("ann"), Named("bob"), Named("unlisted"),
                                                          Disabled("expired", Now - 1)});
  const std::map<std::string, std::string> users{
      {"ann", "yes"}, {"bob", "Yes"}, {"expired", "yes"}, {"new", "yes"}};
  // Settings add up from one round to the next, so each entry also undoes the slip before it. The
  // last one names a valid inbound but has an unreadable invert flag, and that alone must stop the
  // job.
  for (const store::Settings::Texts& idle : std::vector<store::Settings::Texts>{
           {{"ldapEnable", "false"}},
           {{"ldapEnable", "true"}, {"ldapInboundTags", "mistyped"}},
           {{"ldapInboundTags", "mistyped, vless-1"}, {"ldapInvertFlag", "unreadable"}}}) {
    Set(idle);
    Sync(users);
    EXPECT_THAT(EnabledOn(inbound), ElementsAre("bob", "unlisted"));
  }

  // A list of mere separators counts as not set, so the default values apply. They are
  // case-sensitive: "yes" switches ann on, while "Yes" switches bob off.
  Set({{"ldapInvertFlag", "false"}, {"ldapTruthyValues", " , "}});
  Sync(users);
  EXPECT_THAT(EnabledOn(inbound), ElementsAre("ann", "unlisted"));
  EXPECT_THAT(Calls(), ElementsAre("local: AddAccount vless-1 ann", "local: RemoveAccount vless-1 bob"));
  // The same answer again must not touch the core, or connections would be cut at every run.
  Sync(users);
  EXPECT_THAT(Calls(), IsEmpty());

  Set({{"ldapInvertFlag", "true"}});
  Sync(users);
  EXPECT_THAT(EnabledOn(inbound), ElementsAre("bob", "unlisted"));
}

// What a master has counted is forgotten after a day.
TEST_P(LdapSyncTest, WhoeverHasUsedUpHisQuotaElsewhereStaysOffWhenTheMasterFallsSilent) {
  const auto inbound = AddInbound({.Protocol = "vless"}, {Disabled("ann"), Disabled("ended")});
  // Writes a quota and the mark ended_by but no traffic, so it is the mark that has to keep the
  // client off.
  ASSERT_TRUE(
      Database().Execute("UPDATE client_traffics SET total = 100, ended_by = 'quota' WHERE email = 'ended'"));
  Sync({{"ann", "yes"}, {"ended", "yes"}});
  EXPECT_THAT(EnabledOn(inbound), ElementsAre("ann"));
}

TEST_P(LdapSyncTest, ATrialCountsTheUsersAndChangesNobody) {
  const auto inbound = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  const auto trial = [&] {
    const auto tried = changes::TryLdap({}, Settings(), Database());
    if (!tried) return tried.error().Text;
    // The order is users, allowed, strangers, and one stranger's name as an example.
    const auto& [users, allowed, strangers, stranger] = *tried;
    return fmt::format("{} of {}", allowed, users) +
           (strangers ? fmt::format(", not {} such as {}", strangers, stranger) : "");
  };
  With({{"Ann", "yes"}, {"bob", "no"}, {"carl", "yes"}, {"Doe, Jane", "yes"}}, [&] {
    // "Ann" matches the client ann regardless of case, and bob's flag says no. Once clients may be
    // created, carl counts as allowed, but "Doe, Jane" remains a stranger.
    EXPECT_EQ(trial(), "1 of 4, not 2 such as Doe, Jane");
    Set({{"ldapAutoCreate", "true"}});
    EXPECT_EQ(trial(), "2 of 4, not 1 such as Doe, Jane");
    Set({{"ldapFlagField", "descripton"}});
    EXPECT_EQ(trial(), "no user has the attribute \"descripton\"");
    Set({{"ldapInboundTags", ""}});  // then nobody needs one to log in
    EXPECT_EQ(trial(), "0 of 4");
  });
  EXPECT_THAT(EnabledOn(inbound), ElementsAre("ann", "bob"));
}

TEST_P(LdapSyncTest, OfTwoEntriesWithOneNameOneWithTheRightIsEnough) {
  const auto inbound = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  // Both orders are tried, so neither the first nor the last entry may simply win. bob, without
  // the right, shows that flags are being applied at all.
  for (const Users& users : {Users{{"Ann", "yes"}, {"ann", "no"}, {"bob", "no"}},
                             Users{{"Ann", "no"}, {"ann", "yes"}, {"bob", "no"}}}) {
    Sync(users);
    EXPECT_THAT(EnabledOn(inbound), ElementsAre("ann"));
    // Calls() hands out what has gathered and starts afresh, so the check below sees only the
    // second run.
    Calls();
    Sync(users);
    EXPECT_THAT(Calls(), IsEmpty()) << "somebody is switched off and on";
  }
  EXPECT_THAT(test::NewWarnings(), Contains(HasSubstr("several entries for Ann; one")));
}

TEST_P(LdapSyncTest, WhatKeepsLeaversInIsToldUntilItIsMended) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  Set({{"ldapPassword", "expired"}});
  Sync({{"ann", "yes"}});
  // The text stays until a run succeeds, which is why the next Sync() with the right password
  // empties it.
  EXPECT_EQ(job->Trouble(), "LDAP fetch failed: ldap bind: invalid credentials");
  Set({{"ldapPassword", "reader-password"}});
  Sync({{"ann", "yes"}});
  EXPECT_EQ(job->Trouble(), "");
}

TEST_P(LdapSyncTest, AMistypedFlagAttributeSwitchesNobodyOff) {
  const auto inbound = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  // With deletion on, a missing attribute read as "no" for everybody would do the most harm; it
  // has to count as a failed fetch.
  Set({{"ldapFlagField", "descripton"}, {"ldapAutoDelete", "true"}});
  Sync({{"ann", "yes"}});
  EXPECT_THAT(EnabledOn(inbound), ElementsAre("ann", "bob"));
  EXPECT_THAT(test::NewWarnings(),
              Contains(HasSubstr("LDAP fetch failed: no user has the attribute \"descripton\"")));
}

TEST_P(LdapSyncTest, AFlagDisablesNobodyBeforeItHasAllowedSomebody) {
  const auto inbound = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  Set({{"ldapAutoDelete", "true"}});
  const std::map<std::string, std::string> all{{"ann", "yes"}, {"bob", "yes"}};
  // Each slip turns everybody down in its own way: no value matches, sn is "x" for all, or "yes"
  // is inverted. Here too the settings add up, so each round first mends the one before.
  for (const store::Settings::Texts& slip :
       std::vector<store::Settings::Texts>{{{"ldapTruthyValues", "ture,yse"}},
                                           {{"ldapTruthyValues", "yes"}, {"ldapFlagField", "sn"}},
                                           {{"ldapFlagField", "description"}, {"ldapInvertFlag", "true"}}}) {
    Set(slip);
    Sync(all);
    EXPECT_THAT(EnabledOn(inbound), ElementsAre("ann", "bob"));
    EXPECT_THAT(test::NewWarnings(), Contains(HasSubstr("it would disable all 2 users")));
  }
  Set({{"ldapInvertFlag", "false"}});
  // This run has to come first: once the flag has allowed somebody, the same "no" for all in the
  // next answer is believed.
  Sync(all);
  Sync({{"ann", "no"}, {"bob", "no"}});
  EXPECT_THAT(EnabledOn(inbound), IsEmpty());
}

TEST_P(LdapSyncTest, AllowedUsersBecomeClientsOfAllManagedInbounds) {
  const auto vless = AddInbound({.Protocol = "vless"}, {Named("Taken")});
  const auto trojan = AddInbound({.Protocol = "trojan"});
  Set({{"ldapInboundTags", "vless-1,trojan-2"},
       {"ldapAutoCreate", "true"},
       {"ldapDefaultTotalGB", "10"},
       {"ldapDefaultExpiryDays", "2"},
       {"ldapDefaultLimitIP", "3"}});
  // "taken" is found as the existing client Taken, so no second client is made, and the one there
  // isn't added to the trojan inbound.
  Sync({{"ann", "1"}, {"bob", "0"}, {"taken", "1"}, {"zoe", "on"}});

  EXPECT_THAT(EnabledOn(vless), ElementsAre("Taken", "ann", "zoe"));
  EXPECT_THAT(EnabledOn(trojan), ElementsAre("ann", "zoe"));
  const Client ann = StoredClient(vless, "ann");
  // 10 GB are 10 × 1024³ = 10,737,418,240 bytes, and 2 days are 2 × 86,400,000 = 172,800,000 ms.
  EXPECT_EQ(std::tuple(ann.TotalGB, ann.ExpiryTime - Now, ann.LimitIP),
            std::tuple(10'737'418'240, 172'800'000, 3));
  EXPECT_NE(ann.ID, StoredClient(vless, "zoe").ID);
  EXPECT_NE(StoredClient(trojan, "ann").Password, "");
}

TEST_P(LdapSyncTest, AWeekBeforeTheDaysThatItGaveAreOverTheyAreTold) {
  const auto inbound = AddInbound({.Protocol = "vless"});
  constexpr UnixMs day = 86'400'000;
  Set({{"ldapAutoCreate", "true"}, {"ldapDefaultExpiryDays", "365"}});
  const Users users{{"ann", "1"}, {"bob", "1"}, {"cy", "1"}, {"dee", "1"}, {"left", "1"}};
  Sync(users);
  EXPECT_EQ(job->Ending(), "");
  // Day 357 of 365 leaves eight days, one too many to be told. Two days later six are left, and
  // four names are due, of which three are spelled out; the disabled one is not counted.
  Now += 357 * day;
  Sync(users);
  EXPECT_EQ(job->Ending(), "");

  Now += 2 * day;
  Sync({{"ann", "1"}, {"bob", "1"}, {"cy", "1"}, {"dee", "1"}, {"left", "0"}});
  EXPECT_EQ(job->Ending(), "4 (ann, bob, cy, …)");
  Set({{"ldapDefaultExpiryDays", "0"}});  // which is for new clients
  const auto change = [&](const char* email, const char* what) {
    ASSERT_TRUE(Database().Execute(fmt::format("UPDATE clients SET {} WHERE email = ?", what), email));
  };
  // 365 days more take ann out of the week, and bob now renews. cy gains only five hours and still
  // ends within the week, but that is no longer the end that the job gave, so only dee remains.
  change("ann", "expiry_time = expiry_time + 31536000000");
  change("bob", "reset = 30");
  change("cy", "expiry_time = expiry_time + 18000000");
  Sync(users);
  EXPECT_EQ(job->Ending(), "1 (dee)");
  // Day 724 of the 730 that ann now has, so six days are left again.
  Now += 365 * day;
  Sync(users);
  // The entry that turns LDAP off has to stay last, since the end of the loop restores only the
  // tags.
  for (const auto& [setting, value] :
       {std::pair("ldapInboundTags", "gone"), {"ldapInboundTags", ""}, {"ldapEnable", "false"}}) {
    EXPECT_EQ(job->Ending(), "1 (ann)");
    Set({{setting, value}});
    Sync(users);
    EXPECT_EQ(job->Ending(), "") << setting << "=" << value;
    Set({{"ldapInboundTags", "vless-1"}});
    Sync(users);
  }
  EXPECT_THAT(EnabledOn(inbound), Contains("ann"));
}

TEST_P(LdapSyncTest, OnlyAPlausibleAnswerDetachesClients) {
  const auto managed = AddInbound({.Protocol = "vless"}, {Named("a"), Named("b"), Named("c"), Named("d")});
  const auto other = AddInbound({.Protocol = "vless"}, {Named("stranger")});
  Set({{"ldapAutoDelete", "true"}});
  const std::map<std::string, std::string> all{{"a", "1"}, {"b", "1"}, {"c", "1"}, {"d", "1"}};
  std::map<std::string, std::string> cut;
  for (int i = 0; i < 501; ++i) cut[fmt::format("user{}", i)] = "1";

  // An empty answer, and one of 501 users without a single known client, detach nobody.
  Sync({});
  Sync(cut);
  Sync(all);
  // Three of four clients are missing here, and repeating the answer doesn't make it believable.
  // Below only two of four are missing, and those are detached.
  for (int run = 0; run < 2; ++run) Sync({{"a", "1"}});
  EXPECT_THAT(EnabledOn(managed), ElementsAre("a", "b", "c", "d"));

  Sync(all);
  Sync({{"a", "1"}, {"b", "0"}});
  // b is listed with a flag that says no, so he is disabled but stays attached; only those missing
  // from the answer are detached.
  EXPECT_THAT(EmailsOn(managed), ElementsAre("a", "b"));
  EXPECT_THAT(EnabledOn(other), ElementsAre("stranger"));
  EXPECT_TRUE(store::GetRecordByEmail(Database(), "c"));
}

TEST_P(LdapSyncTest, AMistypedUserAttributeDetachesNobody) {
  const auto managed = AddInbound({.Protocol = "vless"}, {Named("a"), Named("b"), Named("c")});
  const std::map<std::string, std::string> all{{"a", "1"}, {"b", "1"}, {"c", "1"}};
  // With uid the names become id-a, id-b and id-c, so no client appears in the answer. The restart
  // checks that this doesn't rest on what the job remembers.
  Set({{"ldapAutoDelete", "true"}, {"ldapUserAttr", "uid"}});
  Sync(all);
  RestartPanel();
  Sync(all);
  EXPECT_THAT(EnabledOn(managed), ElementsAre("a", "b", "c"));

  // Those whom it creates don't vouch for the next answer.
  Set({{"ldapAutoCreate", "true"}});
  // Runs before the job creates anyone, so it marks only a, b and c as online now.
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET last_online = ?", Now));
  for (int run = 0; run < 3; ++run) Sync(all);
  RestartPanel();
  Sync(all);
  EXPECT_THAT(EnabledOn(managed), UnorderedElementsAre("a", "b", "c", "id-a", "id-b", "id-c"));
  Set({{"ldapUserAttr", "mail"}});
  Sync(all);
  EXPECT_THAT(EnabledOn(managed), ElementsAre("a", "b", "c"));

  // All have left, and the directory is otherwise as it was.
  Sync({{"a", "1"}, {"b", "1"}, {"c", "1"}, {"boss", "0"}, {"chair", "0"}, {"clerk", "0"}});
  // None of the clients is in this answer, but three users known from the previous one are, which
  // is enough to believe it.
  Sync({{"boss", "0"}, {"chair", "0"}, {"clerk", "0"}});
  EXPECT_THAT(EmailsOn(managed), IsEmpty());
}

TEST_P(LdapSyncTest, WhoeverReturnsToTheDirectoryIsAttachedAgain) {
  Client vision = Named("Ann");
  vision.Flow = "xtls-rprx-vision";
  const auto managed =
      AddInbound({.Protocol = "vless", .StreamSettings = {R"({"network":"tcp","security":"reality"})"}},
                 {vision, Named("bob"), Named("off"), Named("cy")});
  const Client before = StoredClient(managed, "Ann");
  Set({{"ldapAutoDelete", "true"}});
  Sync({{"ann", "1"}, {"bob", "1"}, {"off", "0"}, {"cy", "1"}});
  RestartPanel();
  // The clients are detached by a job that has not seen the earlier answer.
  Sync({{"cy", "1"}});
  EXPECT_THAT(EmailsOn(managed), ElementsAre("cy"));

  Set({{"ldapAutoDelete", "false"}});  // as a frightened operator does
  Sync({{"ann", "1"}, {"bob", "1"}, {"off", "0"}, {"cy", "1"}});
  // Attaching works without ldapAutoCreate, because the clients' records are still there. Their
  // ID, SubID and flow must be the old ones, or the configuration they already hold would stop
  // working.
  EXPECT_THAT(EnabledOn(managed), UnorderedElementsAre("Ann", "bob", "cy"));
  const Client after = StoredClient(managed, "Ann");
  EXPECT_EQ(std::tuple(after.ID, after.SubID, after.Flow), std::tuple(before.ID, before.SubID, before.Flow));
}

TEST_P(LdapSyncTest, NobodyComesInWithTheKeysThatANodeHasLeftBehind) {
  const auto managed = AddInbound({.Protocol = "vless"}, {Named("cy")});
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  // Takes ann off her inbound but keeps her record, as a detached client would have it. The mark
  // sync_orphaned_at makes the difference: unlike in the test above, she is not attached again,
  // even with creation allowed.
  ASSERT_TRUE(Database().Execute("DELETE FROM client_inbounds WHERE inbound_id <> ?", managed));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sync_orphaned_at = 1 WHERE email = 'ann'"));
  Set({{"ldapAutoCreate", "true"}});
  Sync({{"ann", "1"}, {"cy", "1"}});
  EXPECT_THAT(EmailsOn(managed), ElementsAre("cy"));
}

TEST_ON_BOTH_ENGINES(LdapSyncTest);

}  // namespace
