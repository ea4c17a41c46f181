/*
 * Starts databases of many histories with InitDB and looks at what it has made of them. The tests
 * write rows and migration marks as older releases would have left them, run InitDB, and compare
 * the rows; a second run shows that finished work isn't repeated. Which release wrote last decides
 * how a switched-off client is understood, so several tests vary the marks, the login key and the
 * times. The rest covers failing migrations, closed, damaged or unopenable files, a full disk and
 * a server that doesn't answer.
 */
#include "store/schema/init.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/hosts.h"
#include "model/inbounds/inbound.h"
#include "model/node_notes.h"
#include "model/panel/rows.h"
#include "model/protocols/shadowsocks.h"
#include "store/schema/migrations.h"
#include "store/schema/tables.h"
#include "support/database_fixture.h"
#include "support/full_disk.h"
#include "support/temporary_folder.h"

namespace {

class InitTest : public test::DatabaseTest {};

std::string passwordOf(db::Database& database, const char* tag) {
  const auto inbound = db::First<Inbound>(database, "WHERE tag = ?", tag);
  EXPECT_TRUE(inbound);
  // Copied into a string within this statement, because the parsed document ends with it.
  return std::string(FindText(ParseJson(inbound->Settings.Text).value(), "password"));
}

TEST_P(InitTest, RunsEachDataMigrationOnce) {
  db::Database database(Fresh());
  // Makes the tables without recording any migration, so that InitDB below takes the rows for old
  // data.
  ASSERT_TRUE(store::PrepareSchema(database));
  const auto add = [&](const char* tag, const char* method, const char* password) {
    json::object settings{{"method", method}, {"password", password}};
    const Inbound inbound{.Protocol = "shadowsocks", .Settings = {CompactJson(settings)}, .Tag = tag};
    ASSERT_TRUE(db::Insert(database, inbound));
  };
  // 24 characters of Base64 with two of padding are 24 / 4 * 3 - 2 = 16 bytes: right for the
  // 128-bit method, too short for the 256-bit one, which needs 32.
  constexpr const char* sixteenBytes = "AAAAAAAAAAAAAAAAAAAAAA==";
  add("good", "2022-blake3-aes-128-gcm", sixteenBytes);
  add("bad", "2022-blake3-aes-256-gcm", sixteenBytes);
  add("classic", "aes-256-gcm", "any");
  ASSERT_TRUE(db::Insert(database, ClientRecord{.Email = "ann", .Group = "family "}));
  // Trimmed, three of these are "family" and one is empty. The three become one group whose
  // ResetUp is 1 + 1 + 1 = 3, and the empty one goes.
  for (const char* group : {"family ", "family", " family", " "})
    ASSERT_TRUE(db::Insert(database, ClientGroup{.Name = group, .ResetUp = 1}));
  ASSERT_TRUE(db::Insert(database, Inbound{.StreamSettings = {R"({"network": "raw"})"}, .Tag = "renamed"}));

  const std::int64_t far =
      db::Insert(database, Inbound{.Tag = "far", .ShareAddr = "old.example.com"}).value();
  const Inbound there{.ShareAddrStrategy = "custom", .ShareAddr = "example.com", .DisableFlow = true};
  // The form holds what was last seen of this inbound. The migration takes the address, its
  // strategy and the flow flag from there, over the old address in the row.
  ASSERT_TRUE(db::Insert(database, SeenInbound{.InboundId = far, .Form = ToJson(there).Text}));

  const std::string hash(64, 'a'), own(64, 'b');
  // Doubled braces are single ones after formatting. The pins are put in as raw JSON, so they need
  // their own quotes.
  const auto addWebSocket = [&](const char* tag, const std::string& pins) {
    return db::Insert(database, Inbound{.StreamSettings = {fmt::format(
                                            R"({{"network": "ws", "security": "tls", "tlsSettings":
                                               {{"settings": {{"pinnedPeerCertSha256": [{}]}}}}}})",
                                            pins)},
                                        .Tag = tag})
        .value();
  };
  const std::int64_t pinned = addWebSocket("pinned", "\"" + hash + "\""), open = addWebSocket("open", "");
  // Three hosts for three outcomes: one without a pin inherits that of its inbound, one with a pin
  // keeps it, and one whose inbound has none stays without.
  for (const auto& [inbound, address, pin] :
       {std::tuple(pinned, "second.org", ""), {pinned, "named.org", own.c_str()}, {open, "cdn.org", ""}}) {
    Host host;
    host.InboundId = inbound;
    host.Address = address;
    if (*pin) host.PinnedPeerCertSha256 = {pin};
    ASSERT_TRUE(db::Insert(database, host));
  }

  ASSERT_TRUE(store::InitDB(database));
  const auto pinsOf = [&](const char* address) {
    return db::First<Host>(database, "WHERE address = ?", address)->PinnedPeerCertSha256;
  };
  EXPECT_THAT(pinsOf("second.org"), testing::ElementsAre(hash));
  EXPECT_THAT(pinsOf("named.org"), testing::ElementsAre(own));
  EXPECT_THAT(pinsOf("cdn.org"), testing::IsEmpty());
  // Only the inbound with the form has disable_flow set, so one row proves the flag as well as the
  // two joined columns "custom" and "example.com".
  EXPECT_EQ(
      database.Query<std::string>("SELECT share_addr_strategy || share_addr FROM inbounds WHERE disable_flow")
          .value(),
      std::vector<std::string>{"customexample.com"});
  EXPECT_EQ(passwordOf(database, "good"), sixteenBytes);
  EXPECT_EQ(passwordOf(database, "classic"), "any");
  EXPECT_THAT(db::First<Inbound>(database, "WHERE tag = 'renamed'")->StreamSettings.Text,
              testing::HasSubstr(R"("tcp")"));
  EXPECT_EQ(db::First<ClientRecord>(database, "WHERE email = 'ann'")->Group, "family");
  EXPECT_EQ(database.Query<std::string>("SELECT name FROM client_groups").value(),
            std::vector<std::string>{"family"});
  EXPECT_EQ(db::First<ClientGroup>(database, "")->ResetUp, 3);
  const std::string renewed = passwordOf(database, "bad");
  // The short key can't be repaired, so a new one of the right length has taken its place.
  EXPECT_TRUE(ValidShadowsocks2022Key("2022-blake3-aes-256-gcm", renewed));

  // The same short key as before, added after the migration has been recorded. It stays, which
  // shows that the migration didn't run again.
  add("later", "2022-blake3-aes-256-gcm", sixteenBytes);
  ASSERT_TRUE(store::InitDB(database));
  EXPECT_EQ(passwordOf(database, "later"), sixteenBytes);
}

// What the releases leave in the table of migrations.
const std::vector<std::string> ofDecember28 = {"Shadowsocks2022ServerKeys", "UsualStreamNames",
                                               "TrimmedGroupNames"},
                               ofDecember29 = {"Shadowsocks2022ServerKeys", "UsualStreamNames",
                                               "TrimmedGroupNames", "ReasonsOfEnds", "NoLoginKey"};

// Puts the database into the state an older release leaves: its marks and, for the first release,
// the login key. Marks may be there already when the operator goes back, hence the conflict
// clause.
void leave(db::Database& database, const std::vector<std::string>& marks, bool loginKey) {
  for (const std::string& mark : marks)
    ASSERT_TRUE(db::Insert(database, HistoryOfSeeders{.SeederName = mark}, "ON CONFLICT DO NOTHING"));
  if (!loginKey) return;
  ASSERT_TRUE(db::Insert(database, Setting{.Key = "secret", .Value = "key"}));
}

TEST_P(InitTest, KnowsWhichReleaseWroteTheDatabaseLast) {
  // Marks alone don't settle it, since going back to an older release leaves the newer marks in
  // place. With the marks of the second release, a login key means that the first one ran last;
  // without the key it was the second.
  const struct {
    const char* History;
    std::vector<std::string> Marks;
    bool LoginKey;
    std::string Release;
    bool HadThisVersion = false;
  } cases[] = {
      {"older than all releases", {}, true, ""},
      {"the first release", ofDecember28, true, "2026-12-28"},
      {"the second one", ofDecember29, false, "2026-12-29"},
      {"back to the first", ofDecember29, true, "2026-12-28"},
      {"back to the first from here", ofDecember28, true, "2026-12-28", true},
      {"back to the second from here", ofDecember29, false, "2026-12-29", true},
      {"the third one", {"AlertsOfDisturbances"}, false, "2026-12-30"},
      {"here from a later one", {"OfALaterOne"}, false, "later"},
  };
  for (const auto& [history, marks, loginKey, release, hadThisVersion] : cases) {
    SCOPED_TRACE(history);
    db::Database database(Fresh());
    // For an operator who went back from here, the marks of this version have to lie under those
    // of the older one.
    ASSERT_TRUE(hadThisVersion ? store::InitDB(database) : store::PrepareSchema(database));
    leave(database, marks, loginKey);
    EXPECT_EQ(store::ReleaseBehind(database).value(), release);
    ASSERT_TRUE(store::InitDB(database));
    // After a start the database counts as written by no known older release, whatever was in it
    // before.
    EXPECT_EQ(store::ReleaseBehind(database).value(), "later");
    // The marks of older releases are gone and only this version's two remain. That is how a later
    // visit of an older release can be noticed.
    EXPECT_EQ(db::Find<HistoryOfSeeders>(database, "")->size(), 2);
  }
}

// Whoever is off and hasn't ended was switched off by hand.
void expectEnd(db::Database& database, const std::string& email, const std::string& endedBy) {
  const ClientTraffic row = db::First<ClientTraffic>(database, "WHERE email = ?", email).value();
  EXPECT_EQ(row.EndedBy, endedBy) << email;
  EXPECT_EQ(IsSwitchedOff(row), !row.Enable && endedBy.empty()) << email;
}

// The operator goes back to the first release, and updates again.
TEST_P(InitTest, UnderstandsWhatTheFirstReleaseWritesEachTime) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::InitDB(database));
  // One second ago, so a client with this expiry has already ended.
  const UnixMs end = SystemClock() - 1000;
  // The reason is worked out from the row and the time of the change. A client switched off 500 ms
  // before his expiry counts as expired, one switched off 1500 ms before it as off by hand, so a
  // small difference is allowed for. A recorded reason that no longer fits is dropped: with 0 of 5
  // used, "quota" can't be why he is off.
  const struct {
    const char* Email;
    ClientTraffic Traffic;  // after the older version
    UnixMs ChangedAt;  // when he was switched off
    std::string Means;
  } cases[] = {
      {"expired", {.ExpiryTime = end}, end - 500, "expiry"},
      {"spent", {.Up = 5, .ExpiryTime = end + 99'999'999, .Total = 5}, end, "quota"},
      {"paid and on again", {.Enable = true, .Total = 5, .EndedBy = "quota"}, end, ""},
      {"ended before", {.Up = 5, .Total = 5, .EndedBy = "quota"}, 1, "quota"},
      {"off by hand", {.ExpiryTime = end + 99'999'999, .Total = 5}, end, ""},
      {"off by hand, then expired", {.ExpiryTime = end}, end - 1500, ""},
      {"ended, prolonged and then off by hand", {.Total = 5, .EndedBy = "quota"}, end, ""},
  };
  // The second visit finds a database this version has already converted. Work that was done only
  // once in its life would miss what the first release wrote since.
  for (int visit = 0; visit < 2; ++visit) {
    leave(database, ofDecember28, true);
    // Both tables are emptied, as the same clients are written again.
    ASSERT_TRUE(database.Execute("DELETE FROM clients") && database.Execute("DELETE FROM client_traffics"));
    for (const auto& [email, traffic, changedAt, means] : cases) {
      ClientTraffic row = traffic;
      row.Email = email;
      ASSERT_TRUE(db::Insert(database, row));
      // The time of the change is kept with the client and not with his traffic, so the two rows
      // must agree on the email.
      ASSERT_TRUE(db::Insert(
          database,
          ClientRecord{
              .Email = email, .ExpiryTime = row.ExpiryTime, .Enable = row.Enable, .UpdatedAt = changedAt}));
    }
    // The second start must leave the reasons found by the first as they are.
    for (int start = 0; start < 2; ++start) {
      ASSERT_TRUE(store::InitDB(database));
      for (const auto& [email, traffic, changedAt, means] : cases) expectEnd(database, email, means);
    }
  }
}

TEST_P(InitTest, WhoWasOffByHandWithTheSecondReleaseStaysOff) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::PrepareSchema(database));
  leave(database, ofDecember29, false);
  // In milliseconds. Changes before this moment are judged as the first release's, later ones as
  // the second's.
  constexpr UnixMs hour = 3'600'000, released = 1798552716000;
  // The second release records reasons itself, so a client who is off without one was switched off
  // by hand, even if his quota is used up. Reasons from before are tested against the times: a
  // client changed at -2 h who expired at -1 h can't have been ended by expiry, so that reason
  // goes. "quota" stays, as 5 of 5 are used.
  const struct {
    const char* Email;
    std::string EndedBy;
    UnixMs ExpiryTime;
    UnixMs ChangedAt;
    std::string Means;
  } cases[] = {
      {"ended", "expiry", released + hour, released + hour, "expiry"},
      {"off by hand, though used up", "", 0, released + hour, ""},
      {"off by hand, though expired", "", released + hour, released + 2 * hour, ""},
      {"ended with the first release", "expiry", released - 2 * hour, released - 2 * hour, "expiry"},
      {"off by hand with the first one, then expired", "expiry", released - hour, released - 2 * hour, ""},
      {"used up with the first one, then expired", "quota", released - hour, released - 2 * hour, "quota"},
  };
  for (const auto& [email, endedBy, expiry, changedAt, means] : cases) {
    // All rows have used 5 of 5, so only the recorded reason and the times make the difference.
    const ClientTraffic traffic{
        .Email = email, .Up = 5, .ExpiryTime = expiry, .Total = 5, .EndedBy = endedBy};
    ASSERT_TRUE(db::Insert(database, traffic));
    ASSERT_TRUE(db::Insert(
        database,
        ClientRecord{.Email = email, .ExpiryTime = expiry, .Enable = false, .UpdatedAt = changedAt}));
  }
  ASSERT_TRUE(store::InitDB(database));
  for (const auto& [email, endedBy, expiry, changedAt, means] : cases) expectEnd(database, email, means);
}

TEST_P(InitTest, ANewDatabaseNeedsNoMigration) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::InitDB(database));
  const std::vector<std::string> before = test::Dump(database);
  // A new database gets its marks at once, though there was nothing to migrate. Without them the
  // next start would take it for an old one.
  EXPECT_EQ(db::Find<HistoryOfSeeders>(database, "")->size(), 2);
  ASSERT_TRUE(store::InitDB(database));
  EXPECT_EQ(test::Dump(database), before);
}

TEST_P(InitTest, AFailedMigrationLeavesNothingAndRunsAgain) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::InitDB(database));
  // Without marks the database looks as if no migration had ever run.
  ASSERT_TRUE(database.Execute("DELETE FROM history_of_seeders"));
  const auto fail = [](db::Handle& transaction) -> Result<void> {
    // Writes a row before failing, so that there is something to roll back.
    TRY(transaction.Execute("INSERT INTO users(username) VALUES('a')"));
    return Fail("out of luck");
  };
  const store::Migration broken[] = {{"Broken", fail, ""}};
  const std::vector<std::string> before = test::Dump(database);
  // The second round meets the same error: a migration that failed is not recorded as done and is
  // tried at each start.
  for (int start = 0; start < 2; ++start) {
    const auto run = store::RunMigrations(database, broken);
    ASSERT_FALSE(run);
    EXPECT_EQ(run.error().Text, "data migration Broken: out of luck");
    EXPECT_EQ(test::Dump(database), before);
  }
}

TEST_P(InitTest, OpensAClosedDatabaseAgain) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::InitDB(database));
  ASSERT_TRUE(database.Close());
  // A closed database refuses statements and doesn't reopen by itself; InitDB does that.
  EXPECT_FALSE(database.Execute("SELECT 1"));
  ASSERT_TRUE(store::InitDB(database));
  EXPECT_TRUE(database.Execute("SELECT 1"));
}

TEST_ON_BOTH_ENGINES(InitTest);

TEST(InitDBTest, WritesNothingIntoADamagedFile) {
  const test::TemporaryFolder folder;
  db::Database database(db::Sqlite(folder / "a.db"));
  ASSERT_TRUE(store::InitDB(database));
  // The page where the table begins. SQLite counts pages from 1, so page 3 starts at byte (3 - 1)
  // * 4096 = 8192.
  const int page =
      database.Query<int>("SELECT rootpage FROM sqlite_schema WHERE name = 'hosts'").value().at(0);
  // Closing brings everything into the main file, which is then read and changed as plain bytes.
  ASSERT_TRUE(database.Close());
  // Overwrites the start of the page, where its type is stored, with four bytes for four, so the
  // file keeps its length.
  const std::string damaged = ReadFile(folder / "a.db").value().replace((page - 1) * 4096, 4, "junk");
  ASSERT_TRUE(WriteFile(folder / "a.db", damaged));

  const auto opened = store::InitDB(database);
  ASSERT_FALSE(opened);
  EXPECT_THAT(opened.error().Text, testing::HasSubstr("a.db is damaged"));
  // Closed before the comparison, so that a write held back until then would show.
  ASSERT_TRUE(database.Close());
  // Compared inside EXPECT_TRUE, so that a failure doesn't print the whole binary file.
  EXPECT_TRUE(ReadFile(folder / "a.db") == damaged);
}

TEST(InitDBTest, TellsThatTheDiskIsFull) {
  const test::TemporaryFolder folder;
  db::Database database(db::Sqlite(folder / "a.db"));
  ASSERT_TRUE(store::InitDB(database));
  ASSERT_TRUE(database.Close());
  // The comma keeps the temporary alive until InitDB has returned. The disk is full for just this
  // call and has room again before the checks.
  const auto opened = (test::FullDisk(0), store::InitDB(database));
  ASSERT_FALSE(opened);
  EXPECT_THAT(opened.error().Text, testing::EndsWith("a.db: disk I/O error: file too large"));
}

TEST(InitDBTest, TellsWhyAFileCannotBeOpened) {
  const test::TemporaryFolder folder;
  // Given a folder in place of a file. SQLite only says that it can't open it; the reason at the
  // end is added to that.
  db::Database database(db::Sqlite(folder.Path()));
  EXPECT_THAT(store::InitDB(database).error().Text,
              testing::EndsWith("unable to open database file: is a directory"));
}

TEST(InitDBTest, WaitsForItsServer) {
  int attempts = 0;
  const auto open = [&]() -> Result<std::unique_ptr<db::Handle>> {
    ++attempts;
    return FailAs(db::Unreachable, "no answer");
  };
  db::Database database({.IsPostgres = true, .Open = open});
  // No pause between the attempts, so the test doesn't wait.
  const auto opened = store::InitDB(database, {}, std::chrono::milliseconds(0));
  ASSERT_FALSE(opened);
  EXPECT_EQ(opened.error().Text, "no answer");
  // It gives up after ten attempts and reports the last error as it came.
  EXPECT_EQ(attempts, 10);

  const Context ended;
  ended.Cancel();
  EXPECT_TRUE(store::InitDB(database, ended).error().Is(Cancelled));
  // One attempt more than the ten before: a cancelled context doesn't prevent the first try, but
  // ends the waiting after it, and the error is then the cancellation.
  EXPECT_EQ(attempts, 11);
}

}  // namespace
