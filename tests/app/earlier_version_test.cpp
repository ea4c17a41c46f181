// What apps, pages and masters got from an earlier release, they get from this version, too: a difference may
// cut off people who have done nothing, or let in who was kept out. One that is meant is named in `meant`,
// and in package/changes if operators must know it.
//
// docs/development.md tells how the folder of a release is made.
#include <regex>

#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/text/text.h"
#include "db/sqlite_files.h"
#include "store/inbounds/rows.h"
#include "store/schema/copies.h"
#include "store/schema/migrations.h"
#include "support/json.h"

namespace {

using testing::AnyOf;
using testing::Each;
using testing::ElementsAreArray;
using testing::UnorderedElementsAreArray;

// Day names the folder of the release's files and must equal what ReleaseBehind() reads from its
// database. Monthly and Others hold people who are off at first and come back later; whoever was
// off by hand belongs in neither, as the test of resets expects to find the named ones and nobody
// else.
struct Release {
  std::string Day;
  UnixMs Then;  // when its files were made
  std::vector<std::string> Monthly;  // who come back with the next monthly reset
  std::vector<std::string> Others;  // who come back when all traffic is reset
};

// Both moments lie in the last days of December 2026, so 31 days later it is January and a monthly
// reset has fallen due.
const Release releases[] = {
    {"2026-12-28", 1798604364303, {}, {"carl"}},
    {"2026-12-29", 1798722466966, {"nia"}, {"carl"}},
};

// A missing file fails at value() instead of passing as an empty text, which would leave nothing
// to compare.
std::string contentOf(const Release& release, const char* file) {
  return ReadFile(fmt::format("{}/{}/{}", EARLIER_VERSIONS, release.Day, file)).value();
}

// Request is what follows the mark: path, blank and app in profiles.txt, method and path in
// node.txt. Head keeps the newline of its last line, so that a body can be appended to it
// directly.
struct Exchange {
  std::string Request;
  std::string Head;  // lines
  std::string Body;
};

// Cuts a text into exchanges, each a line "=== request", head lines, a blank line and a body. The
// text has to start with a mark, each exchange needs its blank line, and no line of a body may
// start with "=== ". Empty content gives no exchanges.
std::vector<Exchange> exchangesIn(const std::string& content) {
  std::vector<Exchange> exchanges;
  // The newline in front lets the first mark be found like the later ones, which follow a line's
  // end.
  const std::string text = "\n" + content;
  const std::string mark = "\n=== ";
  for (std::size_t start = 0; start < text.size() - 1;) {
    // The last exchange has no mark behind it and ends at the text's final newline, which doesn't
    // count as body. The loop stops there, too.
    const std::size_t end = std::min(text.find(mark, start + 1), text.size() - 1);
    // The search for the blank line starts at the newline before the head, so that an empty head
    // is found as well. With "\n=== /a\n200\n\nhi\n", head is 8, body 13 and end 15, which gives
    // "/a", "200\n" and "hi".
    const std::size_t head = text.find('\n', start + 1) + 1, body = text.find("\n\n", head - 1) + 2;
    exchanges.push_back({text.substr(start + mark.size(), head - 1 - start - mark.size()),
                         text.substr(head, body - 1 - head), text.substr(body, end - body)});
    start = end;
  }
  return exchanges;
}

// Returns a body so that a difference shows in a line of its own.
std::string readable(const std::string& body) {
  // JSON is laid out anew with a member to a line, which the patterns in meant rely on.
  if (const auto document = ParseJson(body)) return WrittenJson(*document);
  // Text that isn't Base64 becomes empty here, and plain text may decode to nonsense by chance.
  // The decoded form therefore counts where it holds a link, and the body stays as it is
  // otherwise.
  std::string links = Base64Decode(body).value_or("");
  return links.contains("://") ? links : body;
}

// An allowed difference. Its pattern should match no more than what was meant, since whatever it
// matches is no longer compared.
struct Difference {
  const char* Reason;
  std::regex Text;  // doesn't count in either answer
};

// The patterns work on what readable() returns. The second takes a line from the newline before it
// up to its end, comma included, so it suits values that are written on one line.
const Difference meant[] = {
    {"Apps that can't tell a certificate by its hash connect all the same where it signs itself.",
     std::regex("\\b(allowInsecure|insecure)=1&|\\n +skip-cert-verify: true")},
    {"The clients' page knows the devices, what keeps a client from being served, and the operator's time "
     "zone.",
     std::regex("\\n +\"(devices|deviceLimit|hindrance|hinderedServers|timeZone)\": [^\\n]*")},
};

// Has to be applied to the expected and the new answer alike, as either may hold the text.
std::string withoutMeant(std::string answer) {
  for (const Difference& one : meant) answer = std::regex_replace(answer, one.Text, "");
  return answer;
}

// Answers its master as a node of the release did, and notes what else it is asked.
class EarlierNode {
 public:
  explicit EarlierNode(const Release& release) : exchanges_(exchangesIn(contentOf(release, "node.txt"))) {}

  std::uint16_t Port() const { return server_.Port(); }

  // Returns a copy made under the lock, since the server may add calls while a test looks at them.
  std::vector<std::string> OtherCalls() {
    const std::lock_guard lock(mutex_);
    return otherCalls_;
  }

 private:
  // Answers one connection until the peer sends no more requests. A known call gets the same
  // answer however often it comes, so the node seems never to change.
  void serve(test::Peer& peer) {
    while (const auto request = peer.ReadRequest()) {
      const std::string call = request->substr(0, request->find(" HTTP/"));
      const auto known = std::ranges::find(exchanges_, call, &Exchange::Request);
      // An unknown call gets a 404 and the connection goes on, so that the test can judge by
      // OtherCalls() what the master tried.
      if (known == exchanges_.end()) {
        const std::lock_guard lock(mutex_);
        otherCalls_.push_back(call);
        peer.Write(test::HttpAnswer("", "404 Not Found"));
        continue;
      }
      // The file keeps head lines with bare newlines, while HTTP wants CRLF.
      peer.Write(
          test::HttpAnswer(known->Body, "200 OK", std::regex_replace(known->Head, std::regex("\n"), "\r\n")));
    }
  }

  // Constant after construction and so read without the lock; the mutex guards otherCalls_.
  const std::vector<Exchange> exchanges_;
  std::mutex mutex_;
  std::vector<std::string> otherCalls_;
  // Declared last, so that what serve() uses exists before the server starts and is destroyed
  // after it.
  test::SmallServer server_{[this](test::Peer& peer) { serve(peer); }};
};

class EarlierVersionTest : public test::NodePanelsTest {
 protected:
  // Starts no panels, because update() needs the database in place before the master opens it.
  void SetUp() override { PanelTest::SetUp(); }

  // Starts this version on a database of the release.
  void update(const Release& release) {
    // The panel of the previous release has to stop before the next line destroys the node that it
    // talks to.
    if (master_) master_->Panel.reset();
    there_.emplace(release);
    const auto variables = On(GetParam());
    const Environment environment(variables);
    ASSERT_TRUE(MakeFolder(environment.GetDBFolderPath()));
    const std::string dump = environment.GetDBFolderPath() + "/dump", path = environment.GetDBPath();
    // The database names the servers of these tests by the ports that they had then.
    ASSERT_TRUE(
        WriteFile(dump, std::regex_replace(contentOf(release, "database.sql"), std::regex("127.0.0.1:8900"),
                                           fmt::format("127.0.0.1:{}", friends_.Port()))));
    ASSERT_TRUE(db::RestoreSQLite(dump, path));
    {
      // The block closes this connection before the file is migrated or opened by the panel.
      db::Database database(db::Sqlite(path));
      EXPECT_EQ(store::ReleaseBehind(database).value(), release.Day);
      // Leads the master to the EarlierNode, whose port differs from run to run.
      ASSERT_TRUE(database.Execute("UPDATE nodes SET port = ?", there_->Port()));
      ASSERT_TRUE(database.Execute("DELETE FROM api_tokens"));  // StartPanel makes one of the same name
      // Read before this version changes anything, so it tells whom the release itself served.
      served_ = database.Query<std::string>(served).value();
    }
    // The release's files hold a SQLite dump. For Postgres it is restored in the same way first
    // and then moved over by the migration, which is thereby tested as well.
    if (environment.IsPostgres()) {
      ASSERT_TRUE(store::PrepareSQLiteForMigration(path));
      ASSERT_TRUE(store::MigrateData(path, environment.GetDBDSN()));
    }
    // The clock starts when the files were made; with today's time, terms could have run out and
    // resets fallen due meanwhile.
    now_ = release.Then;
    master_ = &StartPanel(variables, [this] { return now_.load(); });
  }

  // Asks for a profile as an app would and writes the answer in the form of profiles.txt. The
  // request needs its blank even without an app: "/sub/a " sends no User-Agent, while without the
  // blank the path itself would be taken for the app.
  std::string answerTo(const std::string& request) const {
    const std::size_t blank = request.find(' ');
    const std::string app = request.substr(blank + 1);
    test::Line line(master_->SubPort);
    line.Send(fmt::format("GET {} HTTP/1.1\r\nHost: vpn.example.org:2096\r\n{}\r\n", request.substr(0, blank),
                          app.empty() ? "" : fmt::format("User-Agent: {}\r\nX-HWID: a-phone\r\n", app)));
    const test::Answer answer = line.ReadAnswer();
    // Status, headers and their order have to match the head lines of the files. A header that is
    // absent or empty gets no line.
    std::string head = fmt::format("{}\n", answer.Status);
    for (const char* name :
         {"Content-Disposition", "Content-Type", "Profile-Title", "Profile-Update-Interval",
          "Subscription-Userinfo", "Support-Url", "X-Hwid-Active"})
      if (const std::string value = answer.Header(name); !value.empty())
        head += fmt::format("{}: {}\n", name, value);
    // The panel listens on a port of this run, whereas the recorded answers name 2096.
    return head + std::regex_replace(readable(answer.Body), std::regex(fmt::format(":{}/", master_->SubPort)),
                                     ":2096/");
  }

  // Gives the same two links whatever is asked. update() writes its port into the database in
  // place of the recorded one.
  test::SmallServer friends_{[](test::Peer& peer) {
    while (peer.ReadRequest())
      peer.Write(
          test::HttpAnswer("trojan://secret@far.example.net:443?security=tls&sni=far.example.net#Far%20away\n"
                           "ss://YWVzLTI1Ni1nY206cHc=@ss.example.net:8388#SS\n"));
  }};
  static constexpr const char* served = "SELECT email FROM client_traffics WHERE enable ORDER BY email";
  std::vector<std::string> served_;  // by the release
  // Atomic, because the panel can read the clock from its own threads while a test moves it on.
  std::atomic<UnixMs> now_;
  std::optional<EarlierNode> there_;
};

TEST_P(EarlierVersionTest, AppsAndPagesGetWhatTheyGot) {
  for (const Release& release : releases) {
    SCOPED_TRACE(release.Day);
    update(release);
    // The recorded body goes through readable() just as the new one does in answerTo(), so layout
    // and encoding make no difference.
    for (const auto& [request, head, body] : exchangesIn(contentOf(release, "profiles.txt")))
      EXPECT_EQ(withoutMeant(answerTo(request)), withoutMeant(head + readable(body))) << request;
  }
}

TEST_P(EarlierVersionTest, WhoWasServedIsServedAndWhoWasOffByHandStaysOff) {
  for (const Release& release : releases) {
    SCOPED_TRACE(release.Day);
    update(release);
    EXPECT_THAT(column(*master_, served), UnorderedElementsAreArray(served_));

    // No month is longer than 31 days, so one monthly reset is certain to be due. UnixMs keeps the
    // product of 2,678,400,000 from overflowing an int.
    now_ += UnixMs{31} * 86'400'000;
    master().Traffic.PeriodicResets.Run();
    // The expected list grows with each step, so a person who comes back too early fails the check
    // before.
    served_.insert(served_.end(), release.Monthly.begin(), release.Monthly.end());
    EXPECT_THAT(column(*master_, served), UnorderedElementsAreArray(served_));

    call(*master_, "/clients/resetAllTraffics", {});
    served_.insert(served_.end(), release.Others.begin(), release.Others.end());
    EXPECT_THAT(column(*master_, served), UnorderedElementsAreArray(served_));
  }
}

TEST_P(EarlierVersionTest, ItsUserGetsIn) {
  for (const Release& release : releases) {
    update(release);
    EXPECT_TRUE(master().Access.Users.CheckUser(Context(), "admin", "earlier", ""))
        << "an update from " << release.Day << " locks the operator out";
  }
}

TEST_P(EarlierVersionTest, ItsInboundsCanBeEdited) {
  for (const Release& release : releases) {
    SCOPED_TRACE(release.Day);
    update(release);
    db::Database& database = master().Storage.Database;
    const auto ids = database.Query<std::int64_t>("SELECT id FROM inbounds").value();
    for (const std::int64_t id : ids)
      for (const auto sender : {changes::Sender::Panel, changes::Sender::Master}) {
        // Read anew for each sender, as the first update may have changed the row. The inbound is
        // saved as it was read: what a release has stored must pass today's checks.
        const Inbound inbound = store::GetInbound(database, id).value();
        const auto edited = master().Changes.Inbounds.UpdateInbound(inbound, sender);
        EXPECT_TRUE(edited) << inbound.Remark << ": " << edited.error().Text;
      }
  }
}

TEST_P(EarlierVersionTest, WhoIsToldOfWhatIsUsualIsToldOfWhatIsNew) {
  for (const Release& release : releases) {
    SCOPED_TRACE(release.Day);
    update(release);
    // The second value holds the defaults of this version. The database of the release must have
    // its own defaults in these lists, or the comparison means nothing.
    const AllSetting now = master().Storage.Settings.GetAllSetting().value(), usual{};
    for (const auto list :
         {&AllSetting::TgEnabledEvents, &AllSetting::DiscordEnabledEvents, &AllSetting::SmtpEnabledEvents})
      EXPECT_EQ(now.*list, usual.*list) << "a migration like extendAlerts is missing";
  }
}

TEST_P(EarlierVersionTest, ItsNodeStaysInStep) {
  for (const Release& release : releases) {
    SCOPED_TRACE(release.Day);
    update(release);
    // Puts a row into one text, so that a change of the switch, the traffic or the terms shows
    // with the client's name.
    const auto clients = [&] {
      return column(*master_,
                    "SELECT email || ' ' || enable || ' ' || up || ' ' || down || ' ' || total || ' ' || "
                    "expiry_time FROM client_traffics ORDER BY email");
    };
    const std::vector<std::string> before = clients();
    // Several rounds, since a first sync may leave something behind that shows in the next.
    for (int i = 0; i < 3; ++i) {
      probe(*master_, 1);
      sync(*master_, 1);
    }
    EXPECT_THAT(clients(), ElementsAreArray(before));
    // Each() also accepts an empty list, so these two calls are allowed but not required.
    EXPECT_THAT(there_->OtherCalls(),
                Each(AnyOf("POST /panel/api/inbounds/calendar", "POST /panel/api/inbounds/mark")))
        << "the node has everything, and no client or inbound may change there";
    const Node node = master().Nodes.Registry.GetById(1).value();
    EXPECT_EQ(node.Status, "online") << node.LastError;
    EXPECT_EQ(node.SilentReason, "");
  }
}

TEST_ON_BOTH_ENGINES(EarlierVersionTest);

}  // namespace
