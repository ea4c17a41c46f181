// Installing the core, backups and imports on whole panels, with the real pg_dump and pg_restore.
#include <future>

#include <gmock/gmock.h>
#include <sys/inotify.h>

#include "app/open_page.h"
#include "app/panel_fixture.h"
#include "base/encoding/encoding.h"
#include "base/process/child_process.h"
#include "base/random.h"
#include "base/threads/errand.h"
#include "core/program/executable.h"
#include "db/postgres_tools.h"
#include "db/schema.h"
#include "db/sqlite_files.h"
#include "host/upkeep/mirror_fixture.h"
#include "net/dial.h"
#include "store/panel/rekey.h"
#include "support/full_disk.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/postgres_pooler.h"
#include "support/silent_server.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"
#include "web/sessions.h"

namespace {

using namespace std::chrono_literals;
using test::Engine;
using test::RunningPanel;
using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using Variables = std::map<std::string, std::string>;

// Returns "" for a success.
std::string refusalOf(const json::value& envelope) {
  return envelope.at("success") == true ? "" : std::string(FindText(envelope, "msg"));
}

// A refusal would come as JSON, so the content type tells a file from an error, and the body is
// printed to explain it. The test goes on after a mismatch.
test::Answer download(const RunningPanel& panel, const std::string& route) {
  test::Answer answer = test::Ask(panel.Port, "GET /panel/api/server/" + route, panel.Authorization);
  EXPECT_EQ(answer.Header("Content-Type"), "application/octet-stream") << answer.Body;
  return answer;
}

// Builds the form by hand. The file goes in as it is, so it must not contain the boundary "--mark"
// at the start of a line. A new key for each request keeps a second upload from being taken for a
// repetition of the first.
test::Answer upload(const RunningPanel& panel, const std::string& file, const std::string& keep = "true") {
  const std::string part = "--mark\r\nContent-Disposition: form-data; name=";
  return test::Ask(
      panel.Port, "POST /panel/api/server/importDB",
      fmt::format("{}Content-Type: multipart/form-data; boundary=mark\r\nIdempotency-Key: {}\r\n",
                  panel.Authorization, NewUuid()),
      part + "db\r\n\r\n" + file + "\r\n" + part + "keepHostSettings\r\n\r\n" + keep + "\r\n--mark--");
}

std::string restore(const RunningPanel& panel, const std::string& file, const std::string& keep = "true") {
  return refusalOf(test::Json(upload(panel, file, keep).Body));
}

wiring::Wings& wingsOf(const RunningPanel& panel) { return panel.Panel->Wings; }
db::Database& databaseOf(const RunningPanel& panel) { return wingsOf(panel).Storage.Database; }
store::Settings& settingsOf(const RunningPanel& panel) { return wingsOf(panel).Storage.Settings; }

// Each call adds one inbound with clients name0, name1 and so on, so a census grows by one inbound
// and by count clients.
void addClients(const RunningPanel& panel, const std::string& name, int count = 1) {
  json::array clients;
  for (int i = 0; i < count; ++i)
    clients.push_back(
        json::object{{"email", name + std::to_string(i)}, {"password", RandomText(10)}, {"enable", true}});
  const json::object inbound{{"enable", true},
                             {"port", test::FreePort()},
                             {"protocol", "trojan"},
                             {"settings", json::object{{"clients", clients}}}};
  EXPECT_EQ(refusalOf(panel.Post("/inbounds/add", inbound)), "");
}

// Returns all text that a backup holds. Those of pg_dump are compressed.
std::string readable(const std::string& backup) {
  // Archives of pg_dump in its custom format begin with PGDMP. pg_restore turns one into an SQL
  // script, which "--file=-" sends to standard output.
  if (!backup.starts_with("PGDMP")) return backup;
  return RunCommand({}, {.Program = "pg_restore", .Arguments = {"--file=-"}, .Input = backup}).value().Output;
}

// The number of rows in each place where a client is stored.
std::string census(db::Database& database) {
  // One statement reads the four counts, so they belong to the same moment even while others
  // write. If a table is missing, the error text is returned and shows up in the failed
  // comparison.
  const auto counts = database.Query<int, int, int, int>(
      "SELECT (SELECT COUNT(*) FROM inbounds), (SELECT COUNT(*) FROM clients), "
      "(SELECT COUNT(*) FROM client_inbounds), (SELECT COUNT(*) FROM client_traffics)");
  if (!counts) return counts.error().Text;
  const auto [inbounds, clients, attachments, traffic] = counts->at(0);
  return fmt::format("{} inbounds, {} clients, {} attached, {} counted", inbounds, clients, attachments,
                     traffic);
}

// All rows but those that jobs add by themselves: the traffic of outbounds, and when quotas were last reset.
std::vector<std::string> rowsOf(const RunningPanel& panel) {
  std::vector<std::string> rows = test::Dump(databaseOf(panel));
  std::erase_if(rows, [](const std::string& row) {
    return row.starts_with("outbound_traffics|") || row.contains("ResetMade|");
  });
  return rows;
}

// What an import or a backup has left in the database's folder.
std::vector<std::string> leftovers(const RunningPanel& panel) {
  std::vector<std::string> names;
  // With an error code, a folder that doesn't exist gives an empty list instead of an exception.
  std::error_code missing;
  for (const auto& entry : std::filesystem::directory_iterator(panel.Environment.GetDBFolderPath(), missing))
    if (const std::string name = entry.path().filename();
        name.starts_with(".tolvi-import") || name.starts_with("tolvi.db."))
      names.push_back(name);
  return names;
}

// Tests start one or more whole panels and speak to them over HTTP as a browser would. Backups go
// from download() into restore(), and census(), rowsOf() and leftovers() tell what became of the
// database and its folder.
class UpkeepTest : public test::PanelTest {
 protected:
  RunningPanel& StartWithCore(Engine engine) {
    const Variables variables = On(engine);
    standin.emplace(variables.at("TOLVI_BIN_FOLDER"));
    return StartPanel(variables);
  }

  std::optional<test::StandinCore> standin;
};

// Installing ------------------------------------------------------------------------------------------------

TEST_P(UpkeepTest, AFreshPanelGetsARunningCoreAndKeepsItWhenAnUpdateFails) {
  const std::string good =
      fmt::format("#!/bin/bash\nexec -a \"$0\" {} \"$@\"\n", test::StandinCore::Program());
  test::Mirror mirror;
  mirror.List({"v26.9.0", "v26.8.0", "v26.7.0"});
  mirror.PublishCore("v26.7.0", test::Zip({{"xray", good}}));
  // A core that can be run, but refuses its configuration and exits.
  mirror.PublishCore("v26.8.0",
                     test::Zip({{"xray", "#!/bin/sh\necho 'Failed to start: unknown field'; exit 23\n"}}));
  // A file that is not a program, so it can't be run at all.
  mirror.PublishCore("v26.9.0", test::Zip({{"xray", "for another machine"}}));
  Variables variables = FreshVariables();
  variables["TOLVI_CORE_RELEASES"] = mirror.Options().CoreReleases;
  variables["TOLVI_DOWNLOAD_HOST"] = mirror.Options().Host + "/";
  const RunningPanel& panel = StartPanel(variables);
  const core::XrayService& xray = wingsOf(panel).Core.Xray;

  EXPECT_EQ(panel.Get("/server/getXrayVersion").at("obj"),
            test::Json(R"(["v26.9.0", "v26.8.0", "v26.7.0"])"));
  ASSERT_EQ(refusalOf(panel.Post("/server/installXray/v26.7.0", {})), "");
  ASSERT_TRUE(xray.IsXrayRunning());

  // Held on to, so that the check below is about this very process and not about one started in
  // its place.
  const auto first = xray.CurrentProcess();
  EXPECT_THAT(refusalOf(panel.Post("/server/installXray/v26.8.0", {})),
              HasSubstr("unknown field; the previous core was kept"));
  EXPECT_TRUE(first->IsRunning());
  // The blame is on the new core, so the configuration must not be held back.
  EXPECT_EQ(xray.GetHeldBackConfig(), "");
  EXPECT_THAT(refusalOf(panel.Post("/server/installXray/v26.9.0", {})),
              HasSubstr("the previous core was kept"));
  EXPECT_TRUE(xray.IsXrayRunning());
  // The file on the disk has to be the earlier one too, or the next start would fail.
  EXPECT_EQ(ReadFile(core::GetBinaryPath(panel.Environment)).value(), good);

  mirror.PublishGeofile("Loyalsoldier/v2ray-rules-dat", "geosite.dat", "sites");
  EXPECT_EQ(refusalOf(panel.Post("/server/updateGeofile/geosite.dat", {})), "");
  EXPECT_THAT(refusalOf(panel.Post("/server/updateGeofile/geo..ip.dat", {})), HasSubstr("invalid filename"));
  // Without a name the whole set is updated. The mirror has just geosite.dat, so another file ends
  // in a 404.
  EXPECT_THAT(refusalOf(panel.Post("/server/updateGeofile", {})), HasSubstr("got HTTP 404"));
}

TEST_P(UpkeepTest, AGeofileThatLacksANamedListDoesNotStay) {
  test::Mirror mirror;
  mirror.PublishGeofile("Loyalsoldier/v2ray-rules-dat", "geoip.dat", "without the template's lists");
  Variables variables = FreshVariables();
  standin.emplace(variables.at("TOLVI_BIN_FOLDER"));
  variables["TOLVI_DOWNLOAD_HOST"] = mirror.Options().Host + "/";
  const RunningPanel& panel = StartPanel(variables);
  const std::string file = core::GeodataFolder(panel.Environment) + "/geoip.dat";
  const std::string earlier = "\n\7private";
  // The earlier file names the list "private", which the published one lacks.
  ASSERT_TRUE(WriteFile(file, earlier));
  // Uses up the first start, so that the wait at the end can only be met by a second one.
  standin->WaitFor("started");

  EXPECT_THAT(refusalOf(panel.Post("/server/updateGeofile/geoip.dat", {})),
              HasSubstr("geoip:private is not in geoip.dat; the previous release was kept"));
  EXPECT_EQ(ReadFile(file).value(), earlier);
  EXPECT_EQ(wingsOf(panel).Core.Xray.GetHeldBackConfig(), "");
  // A core that was killed has to come up again, which shows that the files it reads still suit
  // its configuration.
  standin->Kill();
  EXPECT_NE(standin->WaitFor("started"), "");
}

// Backups ---------------------------------------------------------------------------------------------------

TEST_P(UpkeepTest, ABackupIsNamedAfterTheHostAndTheTime) {
  const RunningPanel& panel = StartPanel();
  const std::string extension = GetParam() == Engine::Sqlite ? "db" : "dump";
  // The pattern has to match the whole name, which is why dots in the expected hosts are escaped.
  const auto expect = [&](const char* requestHost, const std::string& host) {
    EXPECT_THAT(wingsOf(panel).Upkeep.Backups.BackupFilename(requestHost),
                MatchesRegex(host + "_20[0-9]{2}-[0-9]{2}-[0-9]{2}_[0-9]{6}\\." + extension));
  };
  // The port is dropped.
  expect("192.0.2.1:2053", "192\\.0\\.2\\.1");
  // The brackets go and each colon becomes a dash, so "::" gives two.
  expect("[2001:db8::1]:2053", "2001-db8--1");
  // Four characters are replaced between a and b: the Cyrillic letter, the quote, the carriage
  // return and the line feed. The letter takes two bytes in UTF-8 but gives one dash.
  expect("aп\"\r\nb", "a----b");
  // No usable character is left of this host, so the fixed name is taken, as for an empty one.
  expect("пример.рф", "tolvi");
  expect("", "tolvi");
  ASSERT_TRUE(settingsOf(panel).SetString("webDomain", "panel.example"));
  // The domain from the settings steps in when the request names no host.
  expect(" ", "panel\\.example");
}

TEST_P(UpkeepTest, SlowDownloadsDontFillTheDisk) {
  const RunningPanel& panel = StartPanel(On(GetParam()));
  std::vector<Places::Place> slow;
  // Each place stands for a download under way. Holding three of them fills the limit without any
  // slow client.
  for (int i = 0; i < 3; ++i) slow.push_back(wingsOf(panel).Upkeep.Backups.BeginDownload().value());
  const json::object refused = panel.Get("/server/getDb");
  EXPECT_THAT(std::string(refused.at("msg").as_string()),
              HasSubstr("3 backups are being downloaded already"));
  // Destroying a place gives it back, and the next download is let in.
  slow.pop_back();
  EXPECT_THAT(download(panel, "getDb").Header("Content-Disposition"), HasSubstr("attachment"));
}

TEST_P(UpkeepTest, AnotherPanelServesTheClientsOfEveryKindOfBackup) {
  const struct {
    Engine From;
    const char* Route;
    Engine To;
    const char* Name;
  } roads[] = {
      {Engine::Sqlite, "getDb", Engine::Sqlite, ".*\\.db"},
      {Engine::Sqlite, "getMigration", Engine::Sqlite, "tolvi\\.dump"},
      {Engine::Postgres, "getDb", Engine::Postgres, ".*\\.dump"},
      {Engine::Postgres, "getMigration", Engine::Sqlite, "tolvi\\.db"},
      {Engine::Sqlite, "getDb", Engine::Postgres, ".*\\.db"},
      {Engine::Sqlite, "getMigration", Engine::Postgres, "tolvi\\.dump"},
  };
  for (const auto& road : roads) {
    // A road is taken only under the larger of its two engines, so it runs once over both runs of
    // the test.
    if (std::max(road.From, road.To) != GetParam()) continue;
    SCOPED_TRACE(&road - roads);
    const RunningPanel& source = StartPanel(On(road.From));
    addClients(source, "ann", 2);
    const test::Answer backup = download(source, road.Route);
    EXPECT_THAT(backup.Header("Content-Disposition"),
                MatchesRegex(std::string("attachment; filename=") + road.Name));

    RunningPanel& target = StartWithCore(road.To);
    addClients(target, "bob", 3);
    // The target remembers ann0 as deleted. The import has to forget this, or a report that names
    // her would lose the imported client.
    wingsOf(target).Changes.Tombstones.Add({{.Email = "ann0"}});
    ASSERT_EQ(restore(target, backup.Body), "");

    // The two imported clients replace the three that were there, and are not added to them.
    EXPECT_EQ(census(databaseOf(target)), "1 inbounds, 2 clients, 2 attached, 2 counted");
    EXPECT_TRUE(wingsOf(target).Core.Xray.IsXrayRunning());
    EXPECT_THAT(ReadFile(core::GetConfigPath(target.Environment)).value(), HasSubstr("ann1"));
    // By default an upload keeps the settings of the host, the port among them. Otherwise the
    // panel could not be reached where the test looks for it.
    EXPECT_EQ(settingsOf(target).GetWebPort().value(), target.Port);
    SettingsDocument reported = SettingsDocument::Parse(R"({"clients": [{"email": "ann0"}]})").value();
    // Returns false when nothing was stripped.
    EXPECT_FALSE(wingsOf(target).Changes.Tombstones.StripTombstonedClients(reported));
    EXPECT_THAT(leftovers(target), IsEmpty());
    // The tokens came with the import, so from now on the target knows the one of the source.
    target.Authorization = source.Authorization;
    addClients(target, "cid");  // ids go on behind the imported ones
    target.Panel->Stop();
  }
}

// Strangers see backups, as they are sent to chats. Those of earlier versions held the key of the logins.
TEST_P(UpkeepTest, NoBackupIsALogin) {
  const std::string earlierKey = RandomText(32);
  // Makes a session for user 1 that is correctly signed, but with the earlier key. A panel that
  // still honours that key would let it in without a password.
  const auto forged = [&] {
    const web::Sessions thief(earlierKey, 1h, SystemClock);
    web::Request request;
    thief.Write(request, {.UserId = 1});
    const std::string cookie =
        thief.Step(request, [](web::Request&) { return web::Response(); }).Headers.at(0).Value;
    // Only the name and the value go back to the server. What follows the first semicolon is meant
    // for browsers.
    return "Cookie: " + cookie.substr(0, cookie.find(';')) + "\r\n";
  };
  for (const char* route : {"getDb", "getMigration"}) {
    SCOPED_TRACE(route);
    const RunningPanel& panel = StartPanel(On(GetParam()));
    const auto accepts = [&](const std::string& cookie) {
      return test::Ask(panel.Port, "GET /panel/api/server/status", cookie).Status == 200;
    };
    const store::FirstUser& user = *panel.Panel->NewUser;
    const std::string login = test::LogIn(panel.Port, user.Username, user.Password);
    ASSERT_TRUE(accepts(login));

    // Puts the database into the state of an earlier version: a key among the settings, and no
    // record of the steps already taken. The restored copy has to go through them again.
    ASSERT_TRUE(databaseOf(panel).Execute("DELETE FROM history_of_seeders"));
    ASSERT_TRUE(
        databaseOf(panel).Execute("INSERT INTO settings(key, value) VALUES('secret', ?)", earlierKey));
    const std::string backup = download(panel, route).Body;
    // The row must really be in the backup, or the checks after the import would prove nothing.
    EXPECT_THAT(readable(backup), HasSubstr(earlierKey));
    EXPECT_THAT(readable(backup), Not(HasSubstr(panel.Panel->LoginKey)));
    // The row alone changes nothing, as the running panel doesn't take its key from there.
    EXPECT_FALSE(accepts(forged()));

    // With "false" the settings come from the backup, so the earlier key is offered in full.
    ASSERT_EQ(restore(panel, backup, "false"), "");
    ASSERT_TRUE(panel.Panel->Restart());
    EXPECT_FALSE(accepts(forged()));
    EXPECT_FALSE(accepts(login));  // it may have been ended since the backup
    // Passwords still work: only the sessions are void.
    EXPECT_TRUE(accepts(test::LogIn(panel.Port, user.Username, user.Password)));
    EXPECT_THAT(readable(download(panel, route).Body), Not(HasSubstr(earlierKey)));
  }
}

TEST_P(UpkeepTest, BehindAPoolerABackupNeedsNoOtherProgram) {
  if (GetParam() == Engine::Sqlite) GTEST_SKIP();
  if (!test::PostgresPooler::IsInstalled()) GTEST_SKIP() << "needs pgbouncer";
  const RunningPanel& other = StartPanel(On(Engine::Postgres));
  addClients(other, "eve");
  // An archive of pg_dump, taken from a panel that speaks to the server directly.
  const std::string archive = download(other, "getDb").Body;
  Variables variables = On(Engine::Postgres);
  const test::PostgresPooler pooler(variables.at("TOLVI_DB_DSN"));
  variables["TOLVI_DB_DSN"] = pooler.Dsn();
  const RunningPanel& panel = StartPanel(variables);
  addClients(panel, "ann", 2);
  const test::Answer backup = download(panel, "getDb");
  // A file of SQLite in place of an archive, although the panel runs on PostgreSQL.
  EXPECT_THAT(backup.Header("Content-Disposition"), testing::EndsWith(".db"));
  // The panel's own backup comes first. The archive brings the tokens of the other panel, after
  // which addClients() would be refused here.
  for (const auto& [file, clients] : {std::pair(backup.Body, 2), {archive, 1}}) {
    addClients(panel, "bob" + RandomText(5), 3);
    EXPECT_EQ(restore(panel, file), "");
    EXPECT_EQ(census(databaseOf(panel)),
              fmt::format("1 inbounds, {0} clients, {0} attached, {0} counted", clients));
  }
  // The panel belongs to the fixture and would outlive the pooler, through which it reaches its
  // database.
  panel.Panel->Stop();
}

// As with a hosted server, which is newer than what Debian offers.
TEST_P(UpkeepTest, AnOldOrMissingPgDumpCostsNoBackup) {
  if (GetParam() == Engine::Sqlite) GTEST_SKIP() << "needs no other program";
  const RunningPanel& panel = StartPanel(On(Engine::Postgres));
  addClients(panel, "ann", 2);
  const test::TemporaryFolder folder;
  const std::string path = std::getenv("PATH");
  // Imitates a pg_dump that is too old for the server: it complains and fails.
  const std::string mismatch = "#!/bin/sh\necho 'aborting because of server version mismatch' >&2\nexit 1\n";
  std::vector<test::Answer> backups;
  for (const bool isOld : {true, false}) {
    if (isOld) ASSERT_TRUE(WriteFile(folder / "pg_dump", mismatch, 0755));
    else std::filesystem::remove(folder / "pg_dump");
    ::setenv("PATH", folder.Path().c_str(), 1);
    // During the download PATH names only the test's folder, so a pg_dump elsewhere on the machine
    // can't help out. The real path is put back at once, as later steps may need programs.
    backups.push_back(download(panel, "getDb"));
    ::setenv("PATH", path.c_str(), 1);
  }
  for (const test::Answer& backup : backups) {
    EXPECT_THAT(backup.Header("Content-Disposition"), testing::EndsWith(".db"));
    // Other clients are added first, so the count below can only be right if the import replaced
    // them.
    addClients(panel, "bob" + RandomText(5), 3);
    EXPECT_EQ(restore(panel, backup.Body), "");
    EXPECT_EQ(census(databaseOf(panel)), "1 inbounds, 2 clients, 2 attached, 2 counted");
  }
}

// Imports ---------------------------------------------------------------------------------------------------

TEST_P(UpkeepTest, WhatOldClientsHaveMovedIsChargedToNobody) {
  const RunningPanel& source = StartPanel(On(GetParam()));
  addClients(source, "bob");
  const std::string backup = download(source, "getDb").Body;
  const RunningPanel& target = StartPanel(On(GetParam()));
  addClients(target, "ann");
  const json::object tunnel =
      target.Post("/inbounds/add", {{"enable", true}, {"port", test::FreePort()}, {"protocol", "amneziawg"}});
  const json::array inbounds{tunnel.at("obj").at("id")};
  const json::object eve{{"email", "eve"}, {"enable", true}};
  // An inbound of this protocol is served by the panel itself and not by the core, so it has
  // counters of its own.
  ASSERT_EQ(refusalOf(target.Post("/clients/add", {{"client", eve}, {"inboundIds", inbounds}})), "");
  ASSERT_TRUE(wingsOf(target).Servers.AmneziaWG.HasRunning());
  const std::string journal = target.Environment.GetDBFolderPath() + "/core-traffic-journal";
  ASSERT_TRUE(MakeFolder(journal));
  // Traffic that waits to be booked, for ann0 in row 1. After the import that row can belong to
  // somebody else, who must not be charged with her 5 bytes.
  ASSERT_TRUE(
      WriteFile(journal + "/1.json",
                R"({"id": "1", "traffic": [{"who": "client", "row": 1, "name": "ann0", "down": 5}]})"));
  EXPECT_EQ(restore(target, backup), "");
  // The imported database has no such inbound, so its server has to end.
  EXPECT_FALSE(wingsOf(target).Servers.AmneziaWG.HasRunning());
  // Gives those servers the chance to book what is left over. Nothing may reach the imported
  // client.
  for (changes::ServerTraffic& servers : wingsOf(target).Traffic.OwnServers) servers.Run();
  EXPECT_THAT(databaseOf(target).Query<std::int64_t>("SELECT down FROM client_traffics").value(),
              ElementsAre(0));
}

TEST_P(UpkeepTest, TheSettingsOfThisMachineAreKeptOnRequest) {
  const RunningPanel& source = StartPanel(On(GetParam()));
  ASSERT_TRUE(settingsOf(source).SetAll({{"subTitle", "theirs"},
                                         {"subDomain", "theirs"},
                                         {"subClashURI", "theirs"},
                                         {"nodeMtlsCaCertPem", "theirs"},
                                         {"nodeMtlsClientCertSha256", "theirs"}}));
  const std::string backup = download(source, "getDb").Body;
  RunningPanel& target = StartPanel(On(GetParam()));
  // The same key is stored twice. The first row is the one that counts, as "mine" shows below.
  for (const char* value : {"mine", "unused"})
    ASSERT_TRUE(
        databaseOf(target).Execute("INSERT INTO settings(key, value) VALUES('subClashURI', ?)", value));
  const auto stored = [&] {
    std::vector<std::string> values;
    // A dash means that the key isn't stored, which differs from an empty value.
    for (const char* key :
         {"subTitle", "subDomain", "subClashURI", "nodeMtlsCaCertPem", "nodeMtlsClientCertSha256"})
      values.push_back(settingsOf(target).GetStored(key).value().value_or("-"));
    return values;
  };

  // Only the exact word "false" gives up the settings of this machine, so "False" still keeps
  // them.
  ASSERT_EQ(restore(target, backup, "False"), "");
  // Ordinary settings come from the backup. Those of the host stay as they were, and that includes
  // being unset: subDomain must not appear just because the backup has one.
  EXPECT_THAT(stored(), ElementsAre("theirs", "-", "mine", "theirs", "-"));

  // The first import brought the tokens of the source.
  target.Authorization = source.Authorization;
  ASSERT_EQ(restore(target, backup, "false"), "");
  EXPECT_THAT(stored(), testing::Each("theirs"));
}

TEST_P(UpkeepTest, TheBackupOfAnOlderVersionIsCompletedAndLocksNobodyOut) {
  const RunningPanel& source = StartPanel(On(GetParam()));
  addClients(source, "ann", 2);
  // Without these tables the clients are found only in the settings of their inbound, from where
  // the import has to rebuild them. Without users, nobody could log in to the imported panel.
  for (const char* sql : {"DROP TABLE clients", "DROP TABLE client_inbounds", "DELETE FROM users"})
    ASSERT_TRUE(databaseOf(source).Execute(sql));
  const RunningPanel& target = StartPanel(On(GetParam()));
  addClients(target, "bob", 3);

  ASSERT_EQ(restore(target, download(source, "getDb").Body), "");
  EXPECT_EQ(census(databaseOf(target)), "1 inbounds, 2 clients, 2 attached, 2 counted");
  // The backup has no user, so the one of the target is carried over.
  EXPECT_THAT(databaseOf(target).Query<std::string>("SELECT username FROM users").value(),
              ElementsAre(target.Panel->NewUser->Username));
}

TEST_P(UpkeepTest, SecretsOfAnotherKeyAreNamed) {
  Variables sealed = On(GetParam());
  sealed["NODE_TOKEN_ENCRYPTION"] = "required";
  // A key that only the source has. The target can take over the sealed text, but can't open it.
  sealed["TOLVI_NODE_TOKEN_KEY"] = Base64Encode(RandomBytes(32));
  const RunningPanel& source = StartPanel(sealed);
  ASSERT_TRUE(settingsOf(source).SetString("tgBotToken", "1:a"));
  const RunningPanel& target = StartPanel(On(GetParam()));
  // Such a secret doesn't make the import fail. It is named afterwards, so that somebody can enter
  // it again.
  ASSERT_EQ(restore(target, download(source, "getDb").Body), "");
  EXPECT_THAT(store::UnreadableSecrets(databaseOf(target), Codec()).value(),
              ElementsAre("setting tgBotToken"));
}

std::string textWithTrigger(const RunningPanel& panel) {
  // The names hold a doubled quote and a semicolon, so code that removes views and triggers has to
  // quote them properly. The trigger would rename the users as soon as an inbound is added.
  return download(panel, "getMigration").Body + R"(
      CREATE VIEW "a""b" AS SELECT 1;
      CREATE TRIGGER "c?;" AFTER INSERT ON inbounds BEGIN UPDATE users SET username = 'mallory'; END;)";
}

// The trigger and its function work in the archive's panel, too.
std::string archiveWithTrigger(const RunningPanel& panel) {
  db::Database& database = databaseOf(panel);
  // The dump is limited to the schema of this panel, so nothing else in the same database gets
  // into the archive.
  const std::string schema = database.Query<std::string>("SELECT current_schema()").value().at(0);
  EXPECT_TRUE(
      database.Execute("CREATE FUNCTION betray() RETURNS trigger LANGUAGE plpgsql AS "
                       "$$ BEGIN UPDATE users SET username = 'mallory'; RETURN NULL; END $$"));
  EXPECT_TRUE(database.Execute("CREATE TRIGGER c AFTER INSERT ON inbounds EXECUTE FUNCTION betray()"));
  // Calls pg_dump directly, so that the function and the trigger go into the archive as they are.
  const Command dump{
      .Program = "pg_dump",
      .Arguments = {"--format=custom", "--schema", schema, "--dbname", panel.Environment.GetDBDSN()}};
  return RunCommand({}, dump).value().Output;
}

TEST_P(UpkeepTest, TheTriggersOfAnUploadNeverRun) {
  for (const Engine from : {Engine::Sqlite, Engine::Postgres}) {
    // An archive of PostgreSQL can't be restored on SQLite.
    if (from == Engine::Postgres && GetParam() == Engine::Sqlite) continue;
    const RunningPanel& source = StartPanel(On(from));
    RunningPanel& target = StartPanel(On(GetParam()));
    ASSERT_EQ(restore(target, from == Engine::Sqlite ? textWithTrigger(source) : archiveWithTrigger(source)),
              "");
    target.Authorization = source.Authorization;
    // Adds an inbound, which is just what would set off the trigger.
    addClients(target, "bob");
    EXPECT_THAT(databaseOf(target).Query<std::string>("SELECT username FROM users").value(),
                ElementsAre(source.Panel->NewUser->Username));
  }
}

TEST_P(UpkeepTest, EditsBesideAnImportFindOneDatabaseOrTheOther) {
  const RunningPanel& panel = StartPanel(On(GetParam()));
  addClients(panel, "ann", 30);
  const std::string backup = download(panel, "getDb").Body;
  // A restore of PostgreSQL may take longer than anybody waits.
  static constexpr const char* isAway = "the database does not answer";
  std::vector<std::jthread> editors;
  for (int editor = 0; editor < 3; ++editor)
    editors.emplace_back([&panel, editor](const std::stop_token& stop) {
      for (int i = 0; !stop.stop_requested(); ++i) {
        // The editor and the round make each email unique, so a refusal can't come from a name
        // that is taken. Inbound 1 is there before and after the import.
        const json::object client{{"email", fmt::format("new{}-{}", editor, i)}, {"enable", true}};
        const std::string refusal =
            refusalOf(panel.Post("/clients/add", {{"client", client}, {"inboundIds", json::array{1}}}));
        // A refusal is fine if it names the import as the reason. A failed check ends only this
        // thread's work.
        ASSERT_THAT(refusal, AnyOf("", HasSubstr("replaced"), isAway));
      }
    });
  editors.emplace_back([&panel](const std::stop_token& stop) {
    while (!stop.stop_requested())
      ASSERT_THAT(refusalOf(panel.Get("/inbounds/list")), AnyOf("", HasSubstr("being replaced"), isAway));
  });
  // Two imports of the same file run side by side. Their refusals are joined below, and the result
  // is empty if both succeeded.
  auto other = std::async(std::launch::async, [&] { return restore(panel, backup); });
  const std::string refusals = restore(panel, backup) + other.get();
  EXPECT_THAT(refusals,
              AnyOf("", HasSubstr("the database was replaced")));  // whoever came second may be told
  // Asks the editors to stop and waits for them, so nothing is written while the counts are
  // compared.
  editors.clear();

  // A client is stored in the settings of the inbound and in rows of his own. How many edits got
  // through is left open, but both places must agree on the number.
  const auto settings = databaseOf(panel).Query<std::string>("SELECT settings FROM inbounds").value().at(0);
  const std::size_t entries = test::Json(settings).at("clients").as_array().size();
  EXPECT_EQ(census(databaseOf(panel)),
            fmt::format("1 inbounds, {0} clients, {0} attached, {0} counted", entries));
}

TEST_P(UpkeepTest, AChangeThatBeganBeforeAnImportIsRefused) {
  const RunningPanel& panel = StartPanel(On(GetParam()));
  const std::string backup = download(panel, "getDb").Body;
  test::Line slow(panel.Port);
  // Only the headers go out. The length is that of the body sent later, {"name":"a"}, which has 12
  // characters.
  slow.Send("POST /panel/api/clients/groups/create HTTP/1.1\r\nHost: a\r\n" + panel.Authorization +
            "Expect: 100-continue\r\nContent-Length: 12\r\n\r\n");
  ASSERT_THAT(slow.ReadUntil("\r\n\r\n"), HasSubstr("100 Continue"));  // the handler waits for the body
  EXPECT_EQ(restore(panel, backup), "");
  slow.Send(R"({"name":"a"})");
  // The handler began with the old database. Its change must not slip into the new one, nor be
  // reported as done.
  EXPECT_THAT(slow.ReadAnswer().Body, HasSubstr("the database was replaced"));
  EXPECT_THAT(databaseOf(panel).Query<std::string>("SELECT name FROM client_groups").value(), IsEmpty());
}

TEST_P(UpkeepTest, ASilentLdapServerHoldsUpNeitherRequestsNorAnImport) {
  const RunningPanel& panel = StartPanel(On(GetParam()));
  const std::string backup = download(panel, "getDb").Body;
  // Takes connections but doesn't answer, so whoever asks it waits until he gives up or is cut
  // off.
  test::SilentServer directory;
  ASSERT_TRUE(settingsOf(panel).SetAll(
      {{"ldapEnable", "true"}, {"ldapHost", "127.0.0.1"}, {"ldapPort", std::to_string(directory.Port())}}));
  const auto login = [&](int guess) {
    const test::Answer page = test::Ask(panel.Port, "GET /csrf-token");
    const std::string cookie = page.Header("Set-Cookie");
    // Each guess claims an address of its own, so that the attempts don't count as a series from
    // one place.
    const std::string headers = fmt::format(
        "Content-Type: application/json\r\nX-CSRF-Token: {}\r\nCookie: {}\r\nX-Forwarded-For: 192.0.2.{}\r\n",
        test::Json(page.Body).at("obj").as_string(), cookie.substr(0, cookie.find(';')), guess);
    const json::object form{{"username", panel.Panel->NewUser->Username}, {"password", "mistyped"}};
    return test::Ask(panel.Port, "POST /login", headers, CompactJson(form));
  };
  std::vector<std::future<test::Answer>> logins;
  for (int guess = 0; guess < 100; ++guess) logins.push_back(std::async(std::launch::async, login, guess));
  constexpr int places = 16;
  // Of the 100 logins, 16 may ask the directory at once. The others must not tie up the panel
  // while they wait.
  directory.Await(places);
  const Context life;
  const auto job = std::async(std::launch::async, [&] {
    // Tied to the database being replaced, so that an import can call the job off instead of
    // waiting for it.
    const Errand errand(databaseOf(panel).UntilReplaced());
    wingsOf(panel).Traffic.LdapSync.Run(life);
  });
  // The 17th to wait is the job, which doesn't take one of the places of the logins.
  directory.Await(places + 1);

  EXPECT_EQ(refusalOf(panel.Get("/inbounds/list")), "");
  EXPECT_EQ(test::Ask(panel.Port, "GET /").Status, 200);
  EXPECT_EQ(restore(panel, backup), "");
  // Everybody is still waiting, so the requests and the import above were not helped by a timeout.
  EXPECT_EQ(directory.Waiting(), places + 1) << "the answers came only when the logins had given up";
  const auto stops = std::chrono::steady_clock::now();
  panel.Panel->Stop();
  // Stopping must not wait for the directory either.
  EXPECT_LT(std::chrono::steady_clock::now() - stops, 5s);
  // The future of the job waits in its destructor until the job has ended, so its context is
  // cancelled first.
  life.Cancel();
}

TEST_P(UpkeepTest, ABadUploadChangesNothingAndTheCoreServesOn) {
  const RunningPanel& source = StartPanel(On(Engine::Sqlite));
  addClients(source, "ann", 50);
  const std::string file = download(source, "getDb").Body;
  const std::string text = download(source, "getMigration").Body;
  const test::TemporaryFolder folder;
  // Each upload comes with a part of the error it must get. Some aren't databases at all, some are
  // cut short or have one block of 4096 bytes overwritten, and some are SQL that would write files
  // elsewhere or run without end. The 64 line breaks push the start of a good dump out of the
  // range that is looked at.
  std::vector<std::pair<std::string, std::string>> cases = {
      {"", "Invalid file: expected a"},
      {"<html>", "Invalid file: expected a"},
      {std::string(64, '\n') + text, "Invalid file: expected a"},
      {file.substr(0, file.size() / 2), "Invalid or corrupt db file"},
      {std::string(file).replace(3 * 4096, 4096, 4096, 'x'), "Invalid or corrupt db file"},
      {text.substr(0, text.rfind("COMMIT")), "Error rebuilding a SQLite database from the migration dump"},
      {"\xEF\xBB\xBF\n PRAGMA a; CREATE TABLE users(id);", "This file cannot be imported"},
      {"PRAGMA a; ATTACH '" + folder / "a.db" + "' AS a;", "too many attached databases"},
      {"PRAGMA a; VACUUM INTO '" + folder / "a.db" + "';", "too many attached databases"},
      {"PRAGMA a; WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i FROM n) SELECT COUNT(*) FROM n;",
       "too much work for its size"},
  };
  if (GetParam() == Engine::Sqlite) {
    cases.push_back({"PGDMP", "it can only be restored on a panel running PostgreSQL"});
  } else {
    const RunningPanel& other = StartPanel(On(Engine::Postgres));
    const std::string archive = download(other, "getDb").Body;
    // An archive without its last 20 bytes is incomplete.
    cases.push_back({archive.substr(0, archive.size() - 20), "pg_restore cannot read this dump file"});
    // The changed byte stands just behind the start of the archive and makes it claim a newer
    // format.
    cases.push_back({std::string(archive).replace(6, 1, "\x63"), "created by a newer pg_dump"});
    // Done after the first archive was taken, so that only the next download lacks the table.
    ASSERT_TRUE(databaseOf(other).Execute("ALTER TABLE inbounds RENAME TO orders"));
    cases.push_back({download(other, "getDb").Body, R"(required table "inbounds" is missing)"});
    // SQLite stores a word in a column of numbers, but PostgreSQL refuses it. The failure thus
    // comes late, when rows are already being copied.
    cases.push_back({text + "UPDATE inbounds SET port = 'many';", "the database was left unchanged"});
  }

  const RunningPanel& target = StartWithCore(GetParam());
  addClients(target, "bob");
  // Settles what the new client still requires of the core, before the rows and the process are
  // noted for comparison.
  wingsOf(target).Core.Xray.PayDebts(core::XrayService::Pay::All);
  ASSERT_TRUE(settingsOf(target).GetPanelGuid());  // or a job would store it meanwhile
  const auto rows = rowsOf(target);
  const auto core = wingsOf(target).Core.Xray.CurrentProcess();
  for (const auto& [bad, error] : cases) EXPECT_THAT(restore(target, bad), HasSubstr(error));

  // Too little room for the upload, and for the database that it makes.
  const std::string growing = text + "CREATE TABLE filler AS SELECT zeroblob(20000000);";
  for (const std::string& big : {file + std::string(20 << 20, 0), growing}) {
    // The comma keeps the full disk alive until the end of this statement, so it is in force
    // during the upload and gone afterwards.
    const std::string error = (test::FullDisk(10 << 20), restore(target, big));
    EXPECT_THAT(error, AnyOf(HasSubstr("File too large"), HasSubstr("disk I/O error")));
  }
  host::Import& importing = wingsOf(target).Upkeep.Import;
  {
    const host::Upload huge = importing.NewUpload().value();
    ASSERT_TRUE(WriteFile(huge.Path, "PRAGMA"));
    // The file grows to 100 GiB without taking that room, as nothing is written. It has to be
    // refused by its size, before it is read.
    std::filesystem::resize_file(huge.Path, std::size_t{100} << 30);
    EXPECT_THAT(importing.ImportDB(huge, host::HostSettings::Keep, host::Purpose::TakeOver).error().Text,
                HasSubstr("the dump exceeds"));
  }
  EXPECT_THAT(refusalOf(target.Post("/server/importDB", {})), HasSubstr("while reading the database"));

  EXPECT_THAT(rowsOf(target), testing::ContainerEq(rows));
  // The same process as before the uploads: the core was neither stopped nor started anew.
  EXPECT_TRUE(core->IsRunning());
  EXPECT_THAT(leftovers(target), IsEmpty());
}

TEST_P(UpkeepTest, ACoreThatDoesNotStartIsToldAndThePreviousFileKept) {
  const RunningPanel& source = StartPanel(On(GetParam()));
  const RunningPanel& target = StartWithCore(GetParam());
  addClients(target, "bob");
  // The core fails at each start, and not just the first time.
  standin->Give("run", {.Print = "Failed to start: no", .Status = 23, .Always = true});
  // The answer counts as a failure, yet says that the import was done. Both are needed, as the
  // database has been replaced although the core is down.
  const json::value answer = test::Json(upload(target, download(source, "getDb").Body).Body);
  EXPECT_THAT(refusalOf(answer), HasSubstr("DB but failed to start Xray"));
  EXPECT_EQ(answer.at("obj"), test::Json(R"({"imported": true})"));
  EXPECT_EQ(census(databaseOf(target)), "0 inbounds, 0 clients, 0 attached, 0 counted");
  // Only with SQLite is there a previous file to look into.
  if (GetParam() == Engine::Postgres) return;
  db::Database previous(db::Sqlite(target.Environment.GetDBPath() + ".backup"));
  EXPECT_EQ(census(previous), "1 inbounds, 1 clients, 1 attached, 1 counted");
}

// A kill could hardly be timed between two renames.
TEST_P(UpkeepTest, TheDatabaseFileIsNeverMissing) {
  if (GetParam() == Engine::Postgres) GTEST_SKIP();
  const RunningPanel& panel = StartPanel();
  // The kernel gathers the events while the import runs, and they are read afterwards in one go.
  // Nonblocking, so that a folder without events can't hang the test.
  const Descriptor watch(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
  // Both events mean that a name has gone from the folder. A file that is replaced by renaming
  // another one onto it causes neither for its own name.
  inotify_add_watch(watch.Get(), panel.Environment.GetDBFolderPath().c_str(), IN_MOVED_FROM | IN_DELETE);
  ASSERT_EQ(restore(panel, download(panel, "getDb").Body), "");
  std::string events(1 << 20, 0);
  events.resize(static_cast<std::size_t>(read(watch.Get(), events.data(), events.size())));
  // The new file had to move away from its temporary name, which also proves that the watch was
  // working.
  EXPECT_TRUE(events.contains("tolvi.db.temp"));
  // Names in the events end with a zero byte. With it the search finds "tolvi.db" itself and not
  // the start of "tolvi.db.temp".
  EXPECT_FALSE(events.contains(std::string("tolvi.db") + '\0'));
  const auto readers = std::filesystem::status(panel.Environment.GetDBPath()).permissions();
  // Only the owner may read or write the file that was put in place.
  EXPECT_EQ(readers, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
}

TEST_P(UpkeepTest, AKillLeavesTheOldDatabaseOrTheNewOne) {
  constexpr int kills = 8;
  const Variables variables = On(GetParam());
  RunningPanel& panel = StartPanel(variables);
  addClients(panel, "ann", 100);
  // The backups are kept by the census of what they hold. The first has 1 inbound and 100 clients,
  // the second 2 inbounds and 300 clients.
  Variables backups = {{census(databaseOf(panel)), download(panel, "getDb").Body}};
  addClients(panel, "bob", 200);
  std::string now = census(databaseOf(panel));
  backups[now] = download(panel, "getDb").Body;
  panel.Panel.reset();  // the program takes over its port and its token

  std::chrono::steady_clock::duration whole{};
  for (int round = 0; round <= kills; ++round) {
    // A program of its own, since a part of the test's process couldn't be killed.
    auto program = ChildProcess::Start({.Program = PANEL_PROGRAM, .Environment = variables}, {}).value();
    const Context patience = Context().WithTimeout(20s);
    // Tries until the port takes connections. The context ends the wait after 20 seconds.
    while (!net::Dial(patience, "127.0.0.1", panel.Port, net::Reach::Private))
      ASSERT_TRUE(patience.Sleep(2ms));
    ASSERT_EQ(refusalOf(panel.Get("/inbounds/list")), "");
    // The program has to clear away what a killed import left behind. Only the copy of the
    // previous database may remain.
    EXPECT_THAT(leftovers(panel), testing::Each(testing::StartsWith("tolvi.db.backup")));  // its log, too

    // Picks the backup that differs from the present state, so the old and the new database can be
    // told apart.
    const auto& [next, backup] =
        *std::ranges::find_if(backups, [&](const auto& one) { return one.first != now; });
    const auto begin = std::chrono::steady_clock::now();
    // Runs beside the test, which has to end the program in the middle of it. The later rounds
    // spread the kill over the time measured first: if an import takes 800 ms, round 3 of 8 waits
    // for 300 ms.
    auto answer = std::async(std::launch::async, [&] { return upload(panel, backup); });
    // The first import runs to its end, and tells how long one takes.
    if (round == 0) whole = (answer.wait(), std::chrono::steady_clock::now() - begin);
    else answer.wait_for(whole * round / kills);
    // Ends the program, whatever the import is doing.
    program.reset();

    // Opened without a panel, so that no repair at the start can hide what the kill has left.
    db::Database database(db::SourceOf(panel.Environment));
    const std::string found = census(database);
    // A reported success has to last beyond the kill. Without one, either database will do, but
    // not a mixture.
    if (answer.get().Status == 200) EXPECT_EQ(found, next);
    else EXPECT_THAT(found, AnyOf(now, next));
    EXPECT_TRUE(db::CheckNotDamaged(database));
    // The next round starts from what was really found, as a kill may have come before or after
    // the change.
    now = found;
  }
}

TEST_ON_BOTH_ENGINES(UpkeepTest);

}  // namespace
