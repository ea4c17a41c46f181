// The real program, started as an operator does it.

#include <filesystem>
#include <fstream>
#include <future>
#include <set>

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "app/open_page.h"
#include "base/encoding/encoding.h"
#include "base/files/descriptor.h"
#include "base/files/files.h"
#include "base/process/child_process.h"
#include "base/random.h"
#include "core/program/executable.h"
#include "db/claim.h"
#include "db/record.h"
#include "db/sqlite_files.h"
#include "model/inbounds/inbound.h"
#include "net/certificates.h"
#include "net/dial.h"
#include "store/nodes/data_id.h"
#include "support/database_fixture.h"
#include "support/http_client.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/postgres_relay.h"
#include "support/small_disk.h"
#include "support/small_server.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"

namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// Runs the built panel as a child process in an environment of its own. `variables` is handed over
// at each start, so a change to it reaches the next process and not one that runs already. Call()
// is for commands that end by themselves. Start() and End() are for a panel that serves, whose
// output and exit status arrive in `console` and `status`.
class ProgramTest : public test::DatabaseTest {
 protected:
  void SetUp() override {
    DatabaseTest::SetUp();
    if (IsSkipped()) return;
    variables = FreshVariables();
    port = static_cast<std::uint16_t>(test::FreePort());
    variables["TOLVI_PORT"] = std::to_string(port);
  }

  // Waits for the program to end. A nonzero exit is a result like any other here, which the tests
  // read from Status, with the texts in Output and Errors. Without words the program starts a
  // panel, so Call({}) comes back only once that panel has ended, as when its start fails.
  Finished Call(std::vector<std::string> words) {
    return RunCommand({}, {.Program = PANEL_PROGRAM,
                           .Arguments = std::move(words),
                           .Environment = variables,
                           .Folder = folder})
        .value();
  }

  // Signals the panel and waits for it to exit; its console output is complete then.
  void End(std::unique_ptr<ChildProcess> panel, int signal = SIGTERM) {
    panel->Signal(signal);
    EXPECT_TRUE(panel->WaitFor(20s));
  }

  // Runs until it is killed or signalled to end. Its console is added to `console`.
  std::unique_ptr<ChildProcess> Start() {
    auto panel =
        ChildProcess::Start({.Program = PANEL_PROGRAM, .Environment = variables, .Folder = folder},
                            {.Line = [this](std::string_view line) { console += std::string(line) + "\n"; },
                             .Ended = [this](const Finished& finished) { status = finished.Status; }})
            .value();
    // Dials the port every 2 ms until something accepts, for up to 20 s before it reports a
    // failure. The loop also stops if the process has ended, so a returned panel need not be
    // running.
    const Context patience = Context().WithTimeout(20s);
    while (panel->Running() && !net::Dial(patience, "127.0.0.1", port, net::Reach::Private))
      if (!patience.Sleep(2ms)) ADD_FAILURE() << "no answer: " << console;
    return panel;
  }

  std::map<std::string, std::string> variables;
  std::string folder;  // where it works
  std::uint16_t port = 0;
  std::string console;
  // Stays -1 until a process has ended. A death by signal shows as the negative number of the
  // signal, so SIGTERM gives -15.
  int status = -1;
};

TEST_P(ProgramTest, AnswersCommands) {
  variables.erase("TOLVI_PORT");
  const net::KeyPair pair = net::SelfSigned({"a.org"}).value();
  const std::string folder = variables["TOLVI_DB_FOLDER"];
  ASSERT_TRUE(MakeFolder(folder));
  ASSERT_TRUE(WriteFile(folder + "/certificate", pair.CertificatePem));
  ASSERT_TRUE(WriteFile(folder + "/key", pair.KeyPem));
  ASSERT_TRUE(WriteFile(folder + "/empty", ""));
  ASSERT_TRUE(db::Database(db::Sqlite(folder + "/shop.db")).Execute("CREATE TABLE orders(id INTEGER)"));

  // The rows run in this order against one database, and later ones read what earlier ones left. A
  // refused command must store nothing: `-webPort 70000 -webDomain a.org` ends with 1, and a later
  // -show still prints an empty webDomain. In the same way the failed row with -reset and
  // -deleteToken 1 must leave the token and port 4000 alone. Status 2 marks mistakes in the
  // command line itself, 1 a command that was understood and failed.
  const struct {
    std::vector<std::string> Words;
    int Status;
    std::string Told;
  } cases[] = {
      {{"-v"}, 0, "3."},
      {{"-h"}, 0, "usage: tolvi"},
      {{"nonsense"}, 2, "unknown command \"nonsense\""},
      {{"run", "-fast"}, 2, "unknown flag -fast"},
      {{"setting"}, 2, "a flag is needed"},
      {{"setting", "-webPort"}, 2, "flag -webPort needs a value: PORT"},
      {{"setting", "-show=perhaps"}, 2, "flag -show is either true or false"},
      {{"setting", "-show", "--show"}, 2, "flag -show is there twice"},
      {{"setting", "-username", "ann"}, 2, "-username needs -password"},
      {{"setting", "-password", ""}, 2, "-password is empty"},
      {{"setting", "-password", "top", "secret"}, 2, "word 4 is no flag"},
      {{"setting", "-h"}, 0, "-webPort PORT"},
      {{"setting", "-h"}, 0, "may do: admin, monitor, node-sync or node-admin\n"},
      {{"setting", "-show"}, 0, "username: (none)"},
      {{"setting", "-password", std::string(73, 'x'), "-webPort", "4000"}, 1, "72"},
      {{"setting", "-webPort", "70000", "-webDomain", "a.org"}, 1, "web port is not a valid port: 70000"},
      {{"setting", "-tgBotChatId", "@keeper"}, 1, "\"@keeper\" is no number"},
      {{"setting", "-webListen", "192.0.2.77", "-webDomain", "a.org"}, 1, "listen 192.0.2.77"},
      {{"setting", "-show"}, 0, "webDomain: \n"},
      {{"setting", "--webPort=4000", "-tgBotEnable", "-tgBotToken", "1:" + std::string(35, 'x')},
       0,
       "systemctl reload"},
      {{"setting", "-show"}, 0, "webPort: 4000\n"},
      {{"setting", "-show"}, 0, "tgBotEnable: true\ntgBotToken: (set)\n"},
      {{"setting", "-username", " ann ", "-password", "-h"}, 0, "The user ann has the new password."},
      {{"setting", "-show"}, 0, "username: ann\n"},
      {{"setting", "-createToken", "one", "-tokenScope", "monitor"}, 0, "\n"},
      {{"setting", "-listTokens"}, 0, "1\tone\tmonitor\tenabled\n"},
      {{"setting", "-deleteToken", "7"}, 1, "no API token has the id 7"},
      {{"setting", "-reset", "-password", "x", "-deleteToken", "1", "-createToken", " "},
       1,
       "name is required"},
      {{"setting", "-listTokens", "-show"}, 0, "enabled\nusername: ann\nwebListen: \nwebPort: 4000\n"},
      {{"setting", "-deleteToken", "1"}, 0, ""},
      {{"setting", "-reset", "-resetTwoFactor"}, 0, "systemctl reload"},
      {{"setting", "-show"}, 0, "webPort: 2053\n"},
      {{"cert", "-webCertFile", folder + "/certificate"}, 2, "belong together"},
      {{"cert", "-webCertFile", "", "-webKeyFile", ""}, 2, "name is empty"},
      {{"cert", "-webCertFile", folder + "/key", "-webKeyFile", folder + "/key"}, 1, "certificate"},
      {{"cert", "-webCertFile", folder + "/certificate", "-webKeyFile", folder + "/key"},
       0,
       "systemctl reload"},
      {{"cert"}, 0, "webKeyFile: " + folder + "/key\n"},
      {{"cert", "-reset"}, 0, "systemctl reload"},
      {{"cert"}, 0, "webCertFile: \nwebKeyFile: \n"},
      {{"encrypt-tokens"}, 1, "token migration failed: "},
      {{"migrate"}, 0, "Start migrating database...\nMigration done!\n"},
      {{"migrate-db"}, 2, "exactly one of"},
      {{"migrate-db", "-restore", "x"}, 2, "they need it"},
      {{"migrate-db", "-restore", folder, "-dst", folder + "/new.db"}, 1, "Is a directory"},
      {{"migrate-db", "-restore", "/dev/null", "-dst", folder + "/new.db"}, 1, "not a regular file"},
      {{"migrate-db", "-restore", folder + "/empty", "-dst", folder + "/new.db"},
       1,
       "the dump holds no table"},
      {{"migrate-db", "-restore", folder + "/shop.db", "-dst", folder + "/new.db"}, 1, "not a korvo panel"},
      {{"migrate-db", "-dump", folder + "/dump", "-src", folder + "/key"}, 1, "file is not a database"},
      {{"pgclient", "x"}, 2, "major version"},
  };
  for (const auto& one : cases) {
    const Finished finished = Call(one.Words);
    EXPECT_EQ(finished.Status, one.Status) << fmt::format("{}", fmt::join(one.Words, " ")) << finished.Errors;
    EXPECT_THAT(finished.Status ? finished.Errors : finished.Output, HasSubstr(one.Told));
  }
  // The setting becomes 9999, yet the variable goes on ruling, so -show prints 8443 and names
  // where it comes from.
  variables["TOLVI_PORT"] = "8443";
  EXPECT_THAT(Call({"setting", "-webPort", "9999", "-show"}).Output,
              testing::AllOf(HasSubstr("webPort: 8443 (from TOLVI_PORT)\n"),
                             HasSubstr("as long as TOLVI_PORT is set")));
  variables["NODE_TOKEN_ENCRYPTION"] = "required";
  EXPECT_THAT(Call({"setting", "-show"}).Errors, HasSubstr("Error initializing node-token encryption: "));
  variables["TOLVI_NODE_TOKEN_KEY"] = Base64Encode(RandomBytes(32));
  EXPECT_EQ(Call({"encrypt-tokens"}).Output,
            "node-token migration complete: 0 re-encrypted, 0 already current/skipped\n");
}

TEST_P(ProgramTest, TheCommandLineRefusesPortsThatOthersHold) {
  variables.erase("TOLVI_PORT");
  const auto setPort = [&](const char* flag, std::int64_t number) {
    const Finished finished = Call({"setting", flag, std::to_string(number)});
    return finished.Status ? finished.Errors : "";
  };
  // Start() dials `port`, so the panel has to be told to listen there through its setting, as the
  // variable is gone.
  EXPECT_EQ(setPort("-webPort", port), "");
  const auto panel = Start();
  const test::SmallServer other([](test::Peer&) {});
  EXPECT_THAT(setPort("-webPort", other.Port()), HasSubstr("Address already in use"));
  EXPECT_THAT(setPort("-subPort", other.Port()), HasSubstr("Address already in use"));

  // The running panel holds its port until the restart.
  EXPECT_EQ(setPort("-webPort", test::FreePort()), "");
  // The stored port is another one now, so this can't pass as an unchanged value. It is taken, but
  // by the very panel whose setting it is, and that must be allowed.
  EXPECT_EQ(setPort("-webPort", port), "");

  // Nobody listens on this port, so trying it out would find it free. The refusal has to come from
  // the row of the inbound in the database.
  const std::int64_t taken = test::FreePort();
  const Environment environment(variables);
  db::Database database(db::SourceOf(environment));
  ASSERT_TRUE(db::Insert(database, Inbound{.Enable = true, .Port = taken, .Protocol = "vless", .Tag = "in"}));
  // Stored past the command line's own checks. A later command that changes something else must
  // still warn about the certificate file.
  ASSERT_TRUE(database.Execute("INSERT INTO settings (key, value) VALUES ('subCertFile', '/missing')"));
  EXPECT_THAT(setPort("-subPort", taken), HasSubstr("inbound in holds it"));
  EXPECT_THAT(Call({"setting", "-timeLocation", "UTC"}).Errors,
              HasSubstr("Warning, subCertFile: cert file </missing>"));
}

TEST_P(ProgramTest, APanelWithAnotherDatabaseIsAnotherProgram) {
  if (GetParam() == test::Engine::Postgres) GTEST_SKIP() << "there it can't be told";
  const auto panel = Start();
  variables.erase("TOLVI_PORT");
  variables["TOLVI_DB_FOLDER"] += "-other";
  EXPECT_THAT(Call({"setting", "-webPort", std::to_string(port)}).Errors,
              HasSubstr("Address already in use"));
}

// With a package manager whose packages only make the programs.
TEST_P(ProgramTest, InstallsWhatTheKernelModeOfAmneziaWGLacks) {
  if (GetParam() != test::Engine::Sqlite) return;
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  const std::string folder = variables["TOLVI_DB_FOLDER"] + "-host";
  std::filesystem::create_directories(folder);
  const auto add = [&](const std::string& program, const std::string& script) {
    std::ofstream(folder + "/" + program) << "#!/bin/sh\ncd " << folder << "\n" << script;
    std::filesystem::permissions(folder + "/" + program, std::filesystem::perms::owner_all);
  };
  // The package name is the fourth word of an install. A package that installs leaves a file
  // behind, a copy of this script, which is then found in PATH as `awg`, `ip` or `nft`. The
  // package amneziawg makes `module` only if `headers` is there already, and otherwise succeeds
  // without effect, so the program must install the headers first. A file such as no-module makes
  // that package fail with 100. cp has its full path because PATH holds nothing but this folder.
  add("apt-get", R"([ "$1" = update ] && exit
case $4 in linux-headers-[0-9]*) made=headers;; amneziawg-tools) made=awg;; iproute2) made=ip;; nftables) made=nft;;
amneziawg) [ -e headers ] && made=module || exit;; esac
[ -e no-$made ] && echo "E: Unable to locate package $4" >&2 && exit 100
/bin/cp apt-get $made
)");
  add("modprobe", "[ -e module ]\n");
  add("no-module", "");
  variables["PATH"] = folder;
  const Finished refused = Call({"install-awg-kernel"});
  EXPECT_EQ(refused.Status, 1);
  EXPECT_THAT(
      refused.Errors,
      testing::AllOf(
          HasSubstr("Unable to locate package amneziawg\n"),
          HasSubstr("still missing:\nthe amneziawg kernel module; if there is no package of it, add ")));
  std::filesystem::remove(folder + "/no-module");
  const Finished done = Call({"install-awg-kernel"});
  EXPECT_EQ(done.Status, 0) << done.Errors;
  std::filesystem::remove_all(folder);
}

TEST_P(ProgramTest, DumpsAndRestoresADatabase) {
  const std::string folder = variables["TOLVI_DB_FOLDER"];
  EXPECT_THAT(
      Call({"migrate-db", "-dump", folder + "-dump"}).Errors,
      HasSubstr(GetParam() == test::Engine::Sqlite ? "no database at " : "not a korvo panel database"));
  const Finished made = Call({"setting", "-webDomain", "kept.org"});
  EXPECT_EQ(made.Status, 0);
  EXPECT_EQ(made.Errors.contains("there was no database at"), GetParam() == test::Engine::Sqlite);
  const auto panel = Start();  // writes into it meanwhile
  EXPECT_EQ(Call({"migrate-db", "-dump", folder + "-dump"}).Status, 0);
  EXPECT_EQ(Call({"migrate-db", "-dump", folder + "-dump"}).Status, 1);
  ASSERT_TRUE(MakeFolder(folder + "-new"));
  EXPECT_EQ(Call({"migrate-db", "-restore", folder + "-dump", "-dst", folder + "-new/tolvi.db"}).Status, 0);
  // The restored file is SQLite whichever engine the dump came from, so the empty type switches
  // the PostgreSQL run over as well.
  variables["TOLVI_DB_FOLDER"] = folder + "-new";
  variables["TOLVI_DB_TYPE"] = "";
  EXPECT_THAT(Call({"setting", "-show"}).Output, HasSubstr("webDomain: kept.org"));
}

// With a systemctl that tells what `systemctl edit` has given to the service.
TEST_P(ProgramTest, CommandsOfThePackageUseTheDatabaseOfItsService) {
  if (GetParam() != test::Engine::Sqlite) return;
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  // The blank and the `$` in the folder's name test how the output of systemctl is unquoted. With
  // the variable erased, the command can find this database only through the service.
  const std::string folder = variables["TOLVI_DB_FOLDER"];
  variables["TOLVI_DB_FOLDER"] += " for $5";
  ASSERT_EQ(Call({"setting", "-webDomain", "kept.org"}).Status, 0);
  variables.erase("TOLVI_DB_FOLDER");

  const test::TemporaryFolder tools;
  std::ofstream(tools / "variables") << "NOTE=from a file\nTOLVI_PORT=4001\n";
  // The quoted END keeps the shell from expanding the text, so the program gets `\$5` with its
  // backslash. The port is there twice, 4000 from the service and 4001 from its file of variables,
  // and the file must win.
  std::ofstream(tools / "systemctl") << "#!/bin/sh\ncat <<'END'\n"
                                     << "Environment=TOLVI_PORT=4000 \"TOLVI_DB_FOLDER=" << folder
                                     << " for \\$5\" NOTE=x\nEnvironmentFiles=" << tools / "variables"
                                     << " (ignore_errors=no)\nEND\n";
  std::filesystem::permissions(tools / "systemctl", std::filesystem::perms::owner_all);
  variables["PATH"] = tools.Path() + ":" + std::getenv("PATH");
  variables.erase("TOLVI_PORT");
  // The program is mounted over /usr/bin/true to run from a system folder without being installed.
  // unshare gives the mount a namespace of its own, so the rest of the machine doesn't see it and
  // it vanishes with the command. The shell gets PANEL_PROGRAM as `$0`, being the first word after
  // the script.
  const Finished shown =
      RunCommand({}, {.Program = "unshare",
                      .Arguments = {"--mount", "sh", "-c",
                                    "mount --bind \"$0\" /usr/bin/true && exec /usr/bin/true setting -show",
                                    PANEL_PROGRAM},
                      .Environment = variables})
          .value();
  EXPECT_THAT(shown.Output, AllOf(HasSubstr("webDomain: kept.org\n"), HasSubstr("webPort: 4001 (from")))
      << shown.Errors;
}

TEST_P(ProgramTest, UpdatesADatabaseOnAFullDisk) {
  const test::SmallDisk disk("size=64m");
  if (!disk || GetParam() == test::Engine::Postgres) GTEST_SKIP() << "not root, or has no disk of its own";
  variables["TOLVI_DB_FOLDER"] = disk.Path();
  ASSERT_EQ(Call({"setting", "-webDomain", "kept.org"}).Status, 0);
  const std::string reserve = disk.Path() + "/disk-reserve";  // of an earlier version
  ASSERT_TRUE(WriteFile(reserve, std::string(8 << 20, 'x')));
  ASSERT_TRUE(db::Database(db::Sqlite(disk.Path() + "/tolvi.db")).Execute("DROP TABLE made_changes"));
  std::ofstream logs(disk.Path() + "/logs");
  // Writes blocks of 4096 bytes until one fails. After that the 8 MiB inside the reserve are the
  // room that can still be had, so the command has to delete that file to get on.
  while (logs << std::string(4096, 'x') << std::flush) {
  }
  const Finished shown = Call({"setting", "-show"});
  EXPECT_THAT(shown.Output, HasSubstr("webDomain: kept.org")) << shown.Errors;
  EXPECT_FALSE(std::filesystem::exists(reserve));
}

// As the page and the bots hand it out.
TEST_P(ProgramTest, RestoresABackup) {
  if (GetParam() == test::Engine::Postgres) GTEST_SKIP() << "pg_restore does that";
  ASSERT_EQ(Call({"setting", "-webDomain", "kept.org"}).Status, 0);
  const std::string live = variables["TOLVI_DB_FOLDER"] + "/tolvi.db";
  const std::string backup = live + "-backup";
  // Opens the database anew and closes it again on return, so no open handle gets in the way when
  // the file is removed or replaced.
  const auto dataId = [&] {
    db::Database database{db::Sqlite(live)};
    store::Writer writer(database, SystemClock);
    return store::DataId(database, writer).value();
  };
  const std::string first = dataId();
  {
    db::Database database{db::Sqlite(live)};
    ASSERT_TRUE(db::BackupSQLite(database, backup));
  }
  // A panel that was killed leaves its log, which belongs to no other database.
  std::filesystem::remove(live);
  // SQLite looks for the log under the name of the database plus `-wal`, so a log left there would
  // be taken for that of the restored file.
  ASSERT_TRUE(WriteFile(live + "-wal", "the log of a panel that was killed"));
  const std::vector<std::string> restore = {"migrate-db", "-restore", backup, "-dst", live};
  const Finished restored = Call(restore);
  EXPECT_EQ(restored.Status, 0) << restored.Errors;
  EXPECT_FALSE(std::filesystem::exists(live + "-wal"));
  EXPECT_THAT(Call({"setting", "-show"}).Output, HasSubstr("webDomain: kept.org"));
  EXPECT_NE(dataId(), first) << "masters would take what is missing now as deleted";
  EXPECT_THAT(Call(restore).Errors, HasSubstr("destination already exists"));

  std::filesystem::remove(live);
  // Half a backup must be refused, and without leaving a partial file that a later start would
  // take for the database.
  std::filesystem::resize_file(backup, std::filesystem::file_size(backup) / 2);
  EXPECT_EQ(Call(restore).Status, 1);
  EXPECT_FALSE(std::filesystem::exists(live));
}

TEST_P(ProgramTest, CopiesItsDatabaseIntoPostgresAndBack) {
  if (GetParam() == test::Engine::Sqlite) GTEST_SKIP() << "needs a PostgreSQL server";
  // Keeps the DSN for the test and leaves the variable empty, so the panel begins with SQLite and
  // -copy has to ask for a target.
  const std::string dsn = std::exchange(variables["TOLVI_DB_DSN"], "");
  variables["TOLVI_DB_TYPE"] = "";
  EXPECT_EQ(Call({"setting", "-webDomain", "moved.org", "-createToken", "one"}).Status, 0);
  EXPECT_THAT(Call({"migrate-db", "-copy"}).Errors, HasSubstr("a copy needs -dsn or TOLVI_DB_DSN"));
  auto running = Start();
  EXPECT_THAT(Call({"migrate-db", "-copy", "-dsn", dsn}).Errors, HasSubstr("stop it first"));
  End(std::move(running));
  const Finished copied = Call({"migrate-db", "-copy", "-dsn", dsn});
  EXPECT_EQ(copied.Status, 0) << copied.Errors;
  EXPECT_THAT(copied.Output, HasSubstr("TOLVI_DB_TYPE"));

  variables["TOLVI_DB_TYPE"] = "postgres";
  variables["TOLVI_DB_DSN"] = dsn;
  EXPECT_THAT(Call({"setting", "-show", "-listTokens"}).Output,
              testing::AllOf(HasSubstr("webDomain: moved.org"), HasSubstr("1\tone\tadmin\tenabled")));

  EXPECT_EQ(Call({"setting", "-webDomain", "back.org"}).Status, 0);
  EXPECT_THAT(Call({"migrate-db", "-copy"}).Errors, HasSubstr("the panel already uses PostgreSQL"));
  const std::vector<std::string> back = {"migrate-db", "-copyBack", "-dst",
                                         variables["TOLVI_DB_FOLDER"] + "/tolvi.db"};
  EXPECT_THAT(Call(back).Errors, HasSubstr("destination already exists"));
  std::filesystem::remove(back.back());
  db::Database postgres(db::Postgres(dsn));
  // Killed while it waits for a table, it leaves nothing that looks like a database.
  ASSERT_TRUE(postgres.Transaction([&](db::Handle& transaction) -> Result<void> {
    // LOCK TABLE without a mode keeps out readers too, so the child stops at this table. Its
    // request shows up in pg_locks as not granted, which tells that it has got so far. `killed`
    // goes out of scope before the transaction ends and frees the table, so the copy can't go on
    // in between.
    TRY(transaction.Execute("LOCK TABLE settings"));
    const auto killed =
        ChildProcess::Start({.Program = PANEL_PROGRAM, .Arguments = back, .Environment = variables}, {});
    const Context patience = Context().WithTimeout(20s);
    const std::string waiting =
        "SELECT 1 FROM pg_locks WHERE NOT granted AND relation = 'settings'::regclass";
    while (TRY(transaction.Query<int>(waiting)).empty())
      if (!patience.Sleep(5ms)) return Fail("it never read the table");
    return {};
  }));
  EXPECT_FALSE(std::filesystem::exists(back.back()));
  EXPECT_EQ(Call(back).Status, 0);
  variables["TOLVI_DB_TYPE"] = "";
  EXPECT_THAT(Call({"setting", "-show"}).Output, HasSubstr("webDomain: back.org"));
}

TEST_P(ProgramTest, TellsAtOnceWhatNoWaitingMends) {
  const struct {
    std::map<std::string, std::string> Variables;
    const char* Told;
  } cases[] = {
      {{{"TOLVI_DB_TYPE", "pg"}, {"TOLVI_DB_DSN", ""}}, "TOLVI_DB_DSN is empty"},
      {{{"TOLVI_DB_TYPE", "pg"}, {"TOLVI_DB_DSN", "password='secret"}}, "the DSN does not read"},
      {{{"TOLVI_DB_TYPE", ""}, {"TOLVI_DB_MAX_OPEN_CONNS", "1"}}, "must be a number from 2 to 1000"},
      {{{"NODE_TOKEN_ENCRYPTION", "required"}, {"TOLVI_NODE_TOKEN_KEY", "secret"}}, "TOLVI_NODE_TOKEN_KEY: "},
  };
  for (const auto& one : cases) {
    // The variables add up from case to case. The last one still runs with the connection limit of
    // 1 from the third, and must tell of the key all the same.
    for (const auto& [name, value] : one.Variables) variables[name] = value;
    // The text must not repeat the value, which may be a password or key, and must not speak of
    // attempts, since trying again would change nothing.
    EXPECT_THAT(Call({"migrate"}).Errors,
                testing::AllOf(HasSubstr(one.Told), Not(HasSubstr("secret")), Not(HasSubstr("attempt"))));
  }
}

TEST_P(ProgramTest, CanBeEndedWhileItWaitsForItsDatabase) {
  variables["TOLVI_DB_TYPE"] = "postgres";
  // libpq takes a host that begins with a slash for the folder of a Unix socket, so connecting
  // fails at once and without a network.
  variables["TOLVI_DB_DSN"] = "host=/nowhere";
  std::promise<void> waiting;
  // A promise may be set once, so this reacts to the first attempt alone.
  const auto hear = [&](std::string_view line) {
    if (line.contains("attempt 1 of")) waiting.set_value();
  };
  auto panel =
      ChildProcess::Start({.Program = PANEL_PROGRAM, .Environment = variables},
                          {.Line = hear, .Ended = [&](const Finished& end) { status = end.Status; }});
  ASSERT_EQ(waiting.get_future().wait_for(20s), std::future_status::ready);
  End(std::move(panel).value());
  // No orderly end here: the signal itself kills the program while it waits, whereas a panel that
  // serves ends with 0.
  EXPECT_EQ(status, -SIGTERM);
}

TEST_P(ProgramTest, ShowsTheFirstUserToTheOperatorAlone) {
  End(Start());
  const std::string kept = variables["TOLVI_DB_FOLDER"] + "/first-login";  // as the console is no terminal
  const std::string text = ReadFile(kept).value();
  // Finds the line that is indented by four spaces and starts with the label, and returns the word
  // behind it. The 5 stands for the line break and the four spaces: for `password` the rest begins
  // 5 + 8 = 13 characters after the start of the match, and >> skips the blanks before the word.
  const auto shown = [&text](const std::string& label) {
    std::string word;
    std::istringstream(text.substr(text.find("\n    " + label) + 5 + label.size())) >> word;
    return word;
  };
  ASSERT_THAT(text, HasSubstr("\n    password  "));
  const std::string name = shown("name");
  const std::string password = shown("password");
  EXPECT_THAT(text, HasSubstr(fmt::format(":{}/\n", port)));
  const std::string log = ReadFile(variables["TOLVI_LOG_FOLDER"] + "/korvo.log").value();
  EXPECT_THAT(log, HasSubstr("Starting korvo"));
  for (const std::string& read : {log, console}) {  // the console ends in the system's journal
    EXPECT_THAT(read, HasSubstr(kept));
    EXPECT_THAT(read, Not(HasSubstr(password)));
  }
  EXPECT_EQ(std::filesystem::status(kept).permissions(), std::filesystem::perms(0600));

  // With a new port the address in the file is out of date. The next start must write the new one
  // and keep the password, which is still unused.
  port = static_cast<std::uint16_t>(test::FreePort());
  variables["TOLVI_PORT"] = std::to_string(port);
  console.clear();
  auto panel = Start();
  EXPECT_THAT(ReadFile(kept).value(), AllOf(HasSubstr(password), EndsWith(fmt::format(":{}/\n\n", port))));
  test::LogIn(port, name, "mistyped");
  EXPECT_TRUE(std::filesystem::exists(kept));
  test::LogIn(port, name, password);
  EXPECT_FALSE(std::filesystem::exists(kept)) << "nobody needs it any more";
  End(std::move(panel));
  EXPECT_THAT(console, Not(HasSubstr("password")));
}

TEST_P(ProgramTest, TellsSystemdThatItServes) {
  const std::string path = variables["TOLVI_DB_FOLDER"] + "-notify";
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  // One byte less than the array, which starts out zeroed, so the path ends with a zero.
  path.copy(address.sun_path, sizeof address.sun_path - 1);
  const Descriptor systemd(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  // Bound before the start, because a message to a path that nobody has bound can't be delivered.
  ASSERT_EQ(::bind(systemd.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  variables["NOTIFY_SOCKET"] = path;
  const auto panel = Start();
  constexpr timeval patience = {.tv_sec = 20, .tv_usec = 0};
  ::setsockopt(systemd.Get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  char message[100] = {};
  ::recv(systemd.Get(), message, sizeof message - 1, 0);
  EXPECT_STREQ(message, "READY=1");
  std::filesystem::remove(path);
}

TEST_P(ProgramTest, RestartsWhenAskedAndEndsWhenTold) {
  const std::string token = Call({"setting", "-password", "new", "-createToken", "test"}).Output;
  const std::string authorization = "Authorization: Bearer " + token.substr(0, token.find('\n')) + "\r\n";
  auto panel = Start();
  const Context patience = Context().WithTimeout(20s);

  EXPECT_EQ(test::Ask(port, "GET /").Status, 200);  // it has read its settings
  EXPECT_EQ(Call({"setting", "-webBasePath", "/new"}).Status, 0);
  EXPECT_EQ(test::Ask(port, "GET /new/").Status, 404);
  // The panel restarts within its process, so `panel` stays valid and the new path answers after a
  // while.
  panel->Signal(SIGHUP);
  while (test::Ask(port, "GET /new/").Status != 200) ASSERT_TRUE(patience.Sleep(5ms));

  EXPECT_EQ(Call({"setting", "-webBasePath", "/newer"}).Status, 0);
  EXPECT_EQ(test::Ask(port, "POST /new/panel/api/setting/restartPanel", authorization).Status, 200);
  while (test::Ask(port, "GET /newer/").Status != 200) ASSERT_TRUE(patience.Sleep(5ms));

  End(std::move(panel), SIGINT);
  EXPECT_EQ(status, 0);
}

TEST_P(ProgramTest, ReadsTheEnvironmentFileOnceTheLogStands) {
  folder = variables["TOLVI_DB_FOLDER"];
  ASSERT_TRUE(MakeFolder(folder));
  // The port comes from the file alone, so an answer proves that the file was read. The other two
  // lines must come too late to matter: `loud` is no log level and would stop a start if it were
  // in the environment, and `/` would not answer with 200 if /late/ had become the base path.
  ASSERT_TRUE(WriteFile(
      folder + "/.env",
      "TOLVI_LOG_LEVEL=loud\nTOLVI_INIT_WEB_BASE_PATH=/late/\nTOLVI_PORT=" + variables["TOLVI_PORT"]));
  variables.erase("TOLVI_PORT");
  const auto panel = Start();
  EXPECT_EQ(test::Ask(port, "GET /").Status, 200);
}

TEST_P(ProgramTest, ShowsTheEnvironmentFileToItsLibraries) {
  folder = variables["TOLVI_DB_FOLDER"];
  ASSERT_TRUE(MakeFolder(folder));
  // PGSSLMODE is a variable that libpq reads by itself. Its complaint about `perhaps` shows that
  // the file has reached the environment of the process and not just the panel's own settings.
  ASSERT_TRUE(WriteFile(folder + "/.env", "TOLVI_DB_TYPE=postgres\nPGSSLMODE=perhaps"));
  variables["TOLVI_DB_DSN"] = "host=/nowhere";
  EXPECT_THAT(Call({"migrate-db", "-dump", "dump"}).Errors, HasSubstr("invalid sslmode value"));
}

TEST_P(ProgramTest, MakesWayForANewExecutable) {
  auto panel = Start();
  panel->Signal(SIGUSR2);
  const Context patience = Context().WithTimeout(20s);
  // Until the log tells of the end, the old server still answers, and the next loop could take it
  // for the new one. The process must outlive the change, as the test holds the same child
  // throughout.
  while (!ReadFile(variables["TOLVI_LOG_FOLDER"] + "/korvo.log")->contains("Shutting down"))
    ASSERT_TRUE(patience.Sleep(5ms));
  while (test::Ask(port, "GET /").Status != 200) ASSERT_TRUE(patience.Sleep(5ms));
  EXPECT_TRUE(panel->Running());
  End(std::move(panel));
  EXPECT_EQ(status, 0);
}

TEST_P(ProgramTest, AStartWithoutItsPortFails) {
  const test::SmallServer other([](test::Peer&) {});
  variables["TOLVI_PORT"] = std::to_string(other.Port());
  const Finished finished = Call({});
  EXPECT_EQ(finished.Status, 1);
  EXPECT_THAT(finished.Errors, HasSubstr("Error starting web server: "));
  variables["TOLVI_LOG_LEVEL"] = "loud";
  EXPECT_THAT(Call({"run"}).Errors, HasSubstr("Unknown log level: loud"));
}

TEST_P(ProgramTest, ASecondPanelOnTheSameDatabaseIsRefused) {
  const auto panel = Start();
  const Environment environment(variables);
  db::Database database(db::SourceOf(environment));
  // A start that goes on to prepare the database would fill this table again. It must still be
  // empty after the second panel has ended, which shows that it was refused before it wrote there.
  ASSERT_TRUE(database.Execute("DELETE FROM history_of_seeders"));
  // With a port of its own the second panel can't fail for the port instead.
  variables["TOLVI_PORT"] = std::to_string(test::FreePort());
  const Finished second = Call({});
  EXPECT_EQ(second.Status, 1);
  EXPECT_EQ(database.Query<std::string>("SELECT seeder_name FROM history_of_seeders"),
            std::vector<std::string>());
  EXPECT_THAT(second.Errors, HasSubstr("another panel is running"));
  EXPECT_EQ(test::Ask(port, "GET /").Status, 200);
}

TEST_P(ProgramTest, ThePagesTellOfAnotherPanelThatGotInWhileTheDatabaseRestarted) {
  if (GetParam() == test::Engine::Sqlite) GTEST_SKIP() << "it has no server";
  // Read before application_name is added, so the connections of the test don't carry that name
  // and survive when those of the panel are ended below.
  const Environment environment(variables);
  const std::string name = fmt::format("restarts_{}", port);
  variables["TOLVI_DB_DSN"] += " application_name=" + name;
  const std::string authorization =
      "Authorization: Bearer " + Call({"setting", "-createToken", "test"}).Output;
  const std::string headers = authorization.substr(0, authorization.find('\n')) + "\r\n";
  const auto panel = Start();
  const auto awaitTrouble = [&](bool isTold) {
    const Context patience = Context().WithTimeout(30s);
    while (test::Ask(port, "GET /panel/api/server/status", headers).Body.contains(R"("part":"claim")") !=
           isTold)
      ASSERT_TRUE(patience.Sleep(50ms));
  };

  db::Database server(db::SourceOf(environment));
  Result<db::Claim> other = Fail("not yet");
  // Ends the panel's connections and tries at once to take the claim before the panel has it back.
  // Either may win, so this is repeated up to 20 times.
  for (int tries = 0; !other && tries < 20; ++tries) {
    ASSERT_TRUE(server.Execute(
        "SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE application_name = ?", name));
    other = db::Claim::Take(environment);
  }
  ASSERT_TRUE(other) << other.error().Text;
  awaitTrouble(true);
  // Assigning the failure destroys the claim and so gives it up, after which the panel can take it
  // again and the trouble must go.
  other = Fail("ended");
  awaitTrouble(false);
}

TEST_P(ProgramTest, KeepsEveryAnsweredChangeWhenItIsKilled) {
  const std::string authorization =
      "Authorization: Bearer " + Call({"setting", "-createToken", "test"}).Output;
  const std::string headers =
      authorization.substr(0, authorization.find('\n')) + "\r\nContent-Type: application/json\r\n";
  std::mutex mutex;
  std::set<std::string> answered;
  for (int round = 0; round < 8; ++round) {
    const auto panel = Start();
    std::atomic<int> done = 0;
    std::vector<std::thread> callers;
    // Each caller creates tokens under names made of round, caller and count, such as 3-0-7, so
    // none comes twice. It notes a name only after the answer, and stops at the first request that
    // isn't answered with success, which is how it learns of the kill.
    for (int caller = 0; caller < 4; ++caller)
      callers.emplace_back([&, caller] {
        for (int i = 0;; ++i) {
          const std::string name = fmt::format("{}-{}-{}", round, caller, i);
          const test::Answer answer = test::Ask(port, "POST /panel/api/setting/apiTokens/create", headers,
                                                fmt::format(R"({{"name":"{}"}})", name));
          if (!answer.Body.contains(R"("success":true)")) return;
          std::lock_guard lock(mutex);
          answered.insert(name);
          ++done;
        }
      });
    const int enough = 5 + static_cast<int>(RandomBelow(20));
    while (done < enough && panel->Running()) std::this_thread::yield();
    panel->Signal(SIGKILL);
    for (std::thread& caller : callers) caller.join();
  }
  // 8 rounds with at least 5 answers each make 40. With fewer, a panel ended before it was killed,
  // and the check below would prove little.
  EXPECT_GE(answered.size(), 40);

  const auto panel = Start();
  const json::object list =
      test::Json(test::Ask(port, "GET /panel/api/setting/apiTokens", headers).Body).as_object();
  for (const json::value& token : list.at("obj").as_array())
    answered.erase(std::string(token.at("name").as_string()));
  // What is left was answered and then lost. Tokens that were stored without their answer getting
  // through may be in the list besides; they do no harm here.
  EXPECT_THAT(answered, testing::IsEmpty());
}

// Works over a line that breaks at random: before the panel has got a request, before it has answered, or in
// the middle of the answer.
class Seller {
 public:
  Seller(std::uint16_t port, std::string headers) : port_(port), headers_(std::move(headers)) {}

  // Repeats the request until an answer arrives.
  void Do(const std::string& path, const std::string& body) const {
    // The key is made once for a call and stays the same in every repetition, by which the panel
    // can tell a repeated request from a new one.
    const std::string request = fmt::format(
        "POST /panel/api{} HTTP/1.1\r\nHost: a\r\n{}Idempotency-Key: {}\r\nContent-Length: {}\r\n\r\n{}",
        path, headers_, NewUuid(), body.size(), body);
    for (;;) {
      test::Line line(port_);
      // Of the six fates, 0 cuts the request off, 1 hangs up right after sending and 2 after
      // reading a first bit of the answer. With 3 to 5 the answer is awaited, so about half the
      // tries break. `continue` destroys the line, which closes the connection, and the next try
      // opens another.
      const std::int64_t fate = RandomBelow(6);
      line.Send(fate == 0 ? request.substr(0, RandomBelow(std::ssize(request))) : request);
      if (fate == 2) line.Read(1);
      if (fate <= 2) continue;
      const test::Answer answer = line.ReadAnswer();
      // Status 0 means that no answer came, as when the panel is being killed, and 503 asks to
      // come back.
      if (answer.Status == 0 || answer.Status == 503) continue;
      const bool isDone = answer.Status == 410 || answer.Body.contains(R"("success":true)");
      EXPECT_TRUE(isDone) << path << body << answer.Status << answer.Body;
      return;
    }
  }

 private:
  const std::uint16_t port_;
  const std::string headers_;
};

TEST_P(ProgramTest, ADaysWorkIsDoneOnceHoweverOftenLinesBreakAndThePanelIsKilled) {
  const std::string authorization =
      "Authorization: Bearer " + Call({"setting", "-createToken", "test"}).Output;
  const std::string headers =
      authorization.substr(0, authorization.find('\n')) + "\r\nContent-Type: application/json\r\n";
  const auto ask = [&](const std::string& question) {
    return test::Json(test::Ask(port, "GET /panel/api" + question, headers).Body).at("obj");
  };
  constexpr UnixMs day = 86'400'000;
  const UnixMs start = SystemClock() + 365 * day;
  const Seller owner(port, headers);
  auto panel = Start();
  owner.Do("/inbounds/add",
           fmt::format(R"({{"port":{},"protocol":"vless","settings":{{"clients":[],"decryption":"none"}}}})",
                       test::FreePort()));
  for (const char* name : {"ann", "ben"})
    owner.Do("/clients/add",
             fmt::format(R"({{"client":{{"email":"{}","expiryTime":{}}},"inboundIds":[1]}})", name, start));

  std::map<std::string, std::int64_t> days;
  std::multiset<std::string> made;
  std::mutex mutex;
  std::atomic<int> steps = 0;
  // Each worker does 40 steps. Every step extends ann or ben by i days, which makes 820 per
  // worker, and does one more thing by i % 4: x1 is a group, x2 a client that step 3 deletes
  // again, x4 a host, x5 the next group. Groups and hosts go into `made`, 20 per worker, so 40 in
  // the end. The results are noted after the requests are through, under the mutex that both
  // workers share.
  const auto work = [&](const char* who) {
    const Seller seller(port, headers);
    for (int i = 1; i <= 40; ++i, ++steps) {
      const std::string name = fmt::format("{}{}", who, i);
      const std::string customer = RandomBelow(2) ? "ann" : "ben";
      seller.Do("/clients/bulkAdjust", fmt::format(R"({{"emails":["{}"],"addDays":{}}})", customer, i));
      if (i % 4 == 0) seller.Do("/hosts/add", fmt::format(R"({{"remark":"{}","inboundIds":[1]}})", name));
      if (i % 4 == 1) seller.Do("/clients/groups/create", fmt::format(R"({{"name":"{}"}})", name));
      if (i % 4 == 2)
        seller.Do("/clients/add", fmt::format(R"({{"client":{{"email":"{}"}},"inboundIds":[1]}})", name));
      if (i % 4 == 3) seller.Do(fmt::format("/clients/del/{}{}", who, i - 1), "");
      const std::lock_guard lock(mutex);
      days[customer] += i;
      if (i % 4 < 2) made.insert(name);
    }
  };
  std::thread first(work, "x"), second(work, "y");
  // Kills after about 20, 40 and 60 of the 80 steps, while work is under way. The workers repeat
  // their requests until the next panel answers on the same port.
  for (int kills = 1; kills <= 3; ++kills) {
    while (steps < kills * 20) std::this_thread::yield();
    End(std::move(panel), SIGKILL);
    panel = Start();
  }
  first.join();
  second.join();

  // Multisets keep doubles, so a host or group that was made twice shows up as a difference, just
  // as a lost one does.
  std::multiset<std::string> found;
  const json::value hosts = ask("/hosts/list"), groups = ask("/clients/groups"),
                    clients = ask("/clients/list");
  for (const json::value& host : hosts.as_array()) found.emplace(host.at("remark").as_string());
  for (const json::value& group : groups.as_array()) found.emplace(group.at("name").as_string());
  EXPECT_EQ(found, made);
  EXPECT_EQ(clients.as_array().size(), 2);
  for (const json::value& client : clients.as_array())
    EXPECT_EQ((client.at("expiryTime").as_int64() - start) / day,
              days[std::string(client.at("email").as_string())])
        << client.at("email");
}

// Between the commit and the call to the core. The next start makes up for it.
TEST_P(ProgramTest, ServesEveryStoredInboundAfterItWasKilled) {
  const std::string authorization =
      "Authorization: Bearer " + Call({"setting", "-createToken", "test"}).Output;
  const std::string headers =
      authorization.substr(0, authorization.find('\n')) + "\r\nContent-Type: application/json\r\n";
  test::StandinCore core(variables["TOLVI_BIN_FOLDER"]);
  // The core receives the call and doesn't answer it, so the panel can be killed in the time after
  // the commit.
  core.Give("AddInbound", {.Hang = true});
  const Environment environment(variables);
  test::FreeCorePorts(*wiring::Storage::Open(environment).value());
  auto panel = Start();
  ASSERT_NE(core.WaitFor("started"), "");
  // The first ones may come before the panel knows that its core has started.
  int created = 0;
  // Adds one inbound after another until a request gets no 200, which happens when the panel is
  // killed. `created` counts that last request as well: it hung after its commit, so the next
  // start must serve its inbound too.
  std::thread caller([&] {
    for (test::Answer answer{.Status = 200}; answer.Status == 200; ++created)
      answer = test::Ask(port, "POST /panel/api/inbounds/add", headers,
                         fmt::format(R"({{"enable":true,"port":{},"protocol":"vless","tag":"stored-{}",)"
                                     R"("settings":{{"clients":[],"decryption":"none"}}}})",
                                     test::FreePort(), created));
  });
  EXPECT_NE(core.WaitFor("AddInbound stored"), "");
  const int orphan = core.Running().at(0);
  End(std::move(panel), SIGKILL);
  caller.join();
  EXPECT_TRUE(core.WaitForEnd(orphan)) << "the core has outlived its panel";

  const PrivateFolder trial = ::core::NewTrialFolder(environment).value();  // as one that was under way
  panel = Start();
  ASSERT_NE(core.WaitFor("started"), "");
  EXPECT_FALSE(std::filesystem::exists(trial.Path()));
  const std::string config = ReadFile(variables["TOLVI_BIN_FOLDER"] + "/config.json").value();
  for (int i = 0; i < created; ++i) EXPECT_THAT(config, HasSubstr(fmt::format(R"("stored-{}")", i)));
}

// Pages answer 503 then, so the operator restarts the panel.
TEST_P(ProgramTest, WithoutItsDatabaseServerTheCoreServesOnAndEachByteIsCharged) {
  if (GetParam() == test::Engine::Sqlite) GTEST_SKIP() << "it has no server";
  test::PostgresRelay relay;
  const std::string dsn = variables["TOLVI_DB_DSN"];
  // The panel reaches its server through the relay, which can fall silent. The plain DSN is kept
  // for the test, which reads the result directly.
  variables["TOLVI_DB_DSN"] = relay.Through(dsn);
  const std::string authorization =
      "Authorization: Bearer " + Call({"setting", "-createToken", "test"}).Output;
  const std::string headers =
      authorization.substr(0, authorization.find('\n')) + "\r\nContent-Type: application/json\r\n";
  test::StandinCore core(variables["TOLVI_BIN_FOLDER"]);
  test::FreeCorePorts(*wiring::Storage::Open(Environment(variables)).value());
  auto panel = Start();
  ASSERT_NE(core.WaitFor("started"), "");
  const auto post = [&](const std::string& path, const std::string& body) {
    EXPECT_THAT(test::Ask(port, "POST /panel/api/" + path, headers, body).Body,
                HasSubstr(R"("success":true)"));
  };
  const auto client = [](const char* email) {
    return json::object{{"email", email}, {"id", NewUuid()}, {"enable", true}};
  };
  const json::object settings{{"clients", json::array{client("ann"), client("bob")}}, {"decryption", "none"}};
  post("inbounds/add", CompactJson({{"enable", true},
                                    {"port", test::FreePort()},
                                    {"protocol", "vless"},
                                    {"tag", "home"},
                                    {"settings", settings}}));
  ASSERT_NE(core.WaitFor("AddInbound home"), "");
  // A change after the core's start. If the next panel worked from an older state, bob would be
  // back in its configuration.
  post("clients/del/bob", "{}");
  ASSERT_NE(core.WaitFor("RemoveUser home bob"), "");

  relay.FallSilent();
  // The core counts these 1000 bytes while nothing can be stored. The panel has to keep them
  // beyond its own end, for the next one to charge.
  core.Flow("user>>>ann>>>traffic>>>downlink", 1000);
  End(std::move(panel));
  console.clear();
  std::unique_ptr<ChildProcess> next;
  // Start() waits until the port answers, so it runs beside the test, which has to see the core
  // start while the database is still silent. A jthread joins by itself, also when an ASSERT
  // leaves the test early.
  std::jthread start([&] { next = Start(); });
  ASSERT_NE(core.WaitFor("started"), "");
  EXPECT_THAT(ReadFile(variables["TOLVI_BIN_FOLDER"] + "/config.json").value(),
              AllOf(HasSubstr("\"ann\""), Not(HasSubstr("\"bob\""))));
  core.Flow("user>>>ann>>>traffic>>>downlink", 500);
  relay.Speak();
  start.join();
  db::Database database(db::Postgres(dsn));
  const Context patience = Context().WithTimeout(30s);
  const auto charged = [&] {
    return database.Query<std::int64_t>("SELECT down FROM client_traffics WHERE email = 'ann'").value().at(0);
  };
  while (charged() < 1500) ASSERT_TRUE(patience.Sleep(10ms)) << charged() << console;
  // 1000 + 500. The loop stops at 1500 or more, so this check finds bytes that were charged twice.
  EXPECT_EQ(charged(), 1500);
  End(std::move(next));
}

// As after a bad sector. Everybody would be offline until somebody notices.
TEST_P(ProgramTest, WithADamagedDatabaseTheCoreServesOn) {
  if (GetParam() != test::Engine::Sqlite) GTEST_SKIP() << "it has a server";
  test::StandinCore core(variables["TOLVI_BIN_FOLDER"]);
  test::FreeCorePorts(*wiring::Storage::Open(Environment(variables)).value());
  auto panel = Start();
  ASSERT_NE(core.WaitFor("started"), "");
  End(std::move(panel));

  const std::string path = Environment(variables).GetDBPath();
  std::string bytes = ReadFile(path).value();
  // Overwrites 64 KiB from the middle on and keeps the length, so the file still begins like a
  // database and the damage lies inside.
  ASSERT_TRUE(WriteFile(path, bytes.replace(bytes.size() / 2, 64 << 10, 64 << 10, 'x')));
  console.clear();
  const auto damaged =
      ChildProcess::Start({.Program = PANEL_PROGRAM, .Environment = variables, .Folder = folder},
                          {.Line = [this](std::string_view line) { console += std::string(line) + "\n"; },
                           .Ended = [this](const Finished& finished) { status = finished.Status; }})
          .value();
  ASSERT_NE(core.WaitFor("started"), "");
  EXPECT_EQ(core.Running().size(), 1u);
  damaged->Signal(SIGTERM);
  EXPECT_TRUE(damaged->WaitFor(20s));
  EXPECT_EQ(status, 0);
  EXPECT_THAT(core.Running(), testing::IsEmpty());
  EXPECT_THAT(console, AllOf(HasSubstr("is damaged"), HasSubstr("put a backup in their place"),
                             HasSubstr("Until then the core serves")));
}

TEST_ON_BOTH_ENGINES(ProgramTest);

// The script ./run, with stand-ins for the build and the program.
TEST(RunTest, StartsTheLastProgramIfTheBuildFailsAndFindsVariablesAsThePanelDoes) {
  const PrivateFolder folder = PrivateFolder::Create().value();
  const auto add = [&](const std::string& name, const std::string& text) {
    ASSERT_TRUE(MakeFolder(std::filesystem::path(folder.Path() + name).parent_path()));
    ASSERT_TRUE(WriteFile(folder.Path() + name, text, 0755));
  };
  add("/run", ReadFile(RUN_SCRIPT).value());
  add("/tools/build", "#!/bin/sh\nexit 1\n");
  add("/.env", " TOLVI_DB_FOLDER = /x\nexport TOLVI_BIN_FOLDER=/y\n");
  const auto run = [&](std::vector<std::string> words) {
    return RunCommand({}, {.Program = folder.Path() + "/run", .Arguments = std::move(words)}).value();
  };
  EXPECT_EQ(run({}).Status, 1);
  add("/build/tolvi", "#!/bin/sh\necho $TOLVI_DB_FOLDER $TOLVI_LOG_FOLDER $TOLVI_BIN_FOLDER\n");
  // Now there is a program, but with words for it the failed build is still an error; the plain
  // start below falls back.
  EXPECT_EQ(run({"-v"}).Status, 1);
  const Finished started = run({});
  // The program echoes three variables. The folders from the .env are missing, as neither the line
  // with blanks around the `=` nor the one with export counts, and just the log folder has a
  // value.
  EXPECT_EQ(started.Output, "data/log\n");
  EXPECT_THAT(started.Errors, HasSubstr("The build failed"));
}

// With a stand-in for the compiler and the linker, which loses the old program when it fails.
TEST(RunTest, AFailedLinkKeepsTheProgramThatStarts) {
  const test::TemporaryFolder folder;
  const auto add = [&](const std::string& name, const std::string& text) {
    ASSERT_TRUE(MakeFolder(std::filesystem::path(folder / name).parent_path()));
    ASSERT_TRUE(WriteFile(folder / name, text, 0755));
  };
  for (const char* script : {"run", "tools/build"})
    add(script, ReadFile(std::filesystem::path(RUN_SCRIPT).parent_path() / script).value());
  for (const char* tool : {"tools/install", "tools/build-ui", "tools/jobs"}) add(tool, "#!/bin/sh\n");
  add("build/release/build.ninja", "");
  const auto run = [&](const char* linker) {
    add("bin/cmake", std::string("#!/bin/sh\n") + linker);
    return RunCommand({}, {.Program = folder / "run",
                           .Environment = {{"PATH", folder / "bin:" + std::getenv("PATH")}}})
        .value();
  };
  EXPECT_EQ(run("cp /bin/true build/release/tolvi").Status, 0);
  // The linker deletes the old program and fails. Status 0 then means that `run` still had a
  // program to start, so a copy must have outlived the failed link.
  const Finished failed = run("rm build/release/tolvi; exit 1");
  EXPECT_EQ(failed.Status, 0) << failed.Errors;
  EXPECT_THAT(failed.Errors, HasSubstr("The build failed"));
}

}  // namespace
