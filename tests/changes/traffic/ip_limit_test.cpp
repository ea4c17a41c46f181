/*
 * Runs the job that holds clients to their number of addresses, against a scripted core and a
 * clock moved by hand. Connect() and Disconnect() change the lists that the job's sources hand
 * out, Live() advances the clock and runs the job once a second, and what the job asks of the core
 * collects in `calls` as text. The tests compare that text, the ban log, the recorded addresses
 * and BeyondLimit(). An address stays connected until Disconnect(), so a second Connect() adds a
 * device and doesn't move the first.
 */
#include "changes/traffic/ip_limit.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "changes/changes_fixture.h"
#include "store/inbounds/rows.h"

namespace {

using std::chrono_literals::operator""ms;
using testing::ElementsAre;
using testing::IsEmpty;

class IpLimitTest : public test::ChangesTest {
 protected:
  using Visits = changes::CheckClientIpJob::Visits;

  void SetUp() override {
    ChangesTest::SetUp();
    if (IsSkipped()) return;
    const auto note = [this](const char* what) {
      return [this, what](const Visits& visits) {
        for (const auto& visit : visits) calls.push_back(what + visit.Email + " " + visit.Address);
      };
    };
    // The sources capture `this` and read the fields when they are called, so a test can change
    // these between runs without building the job anew.
    job.emplace(changes::CheckClientIpJob::Sources{
                    .Environment = environment,
                    .Database = Database(),
                    .Settings = Settings(),
                    .GetOnlineUsers = [this] { return std::optional(online); },
                    .TakeSightings = [this](auto) { return sightings; },
                    .KeepOut =
                        [this, note](const Visits& visits) {
                          // The call is recorded even if nothing can be ended. With canEnd false
                          // all visits come back as failed, which is what leads the job to write
                          // bans to the log.
                          note("keep out ")(visits);
                          std::vector<std::pair<core::LiveCore::Visit, std::string>> left;
                          for (const auto& visit : visits)
                            if (!canEnd) left.emplace_back(visit, "forbidden");
                          return left;
                        },
                    .LetIn = note("let in "),
                    .TidyUp = note("tidy up "),
                    .GetServerClients = [this] { return own; }},
                Storage().Now, Storage().Now);
  }

  static Client WithLimit(const std::string& email, std::int64_t limit = 1) {
    Client client = Named(email);
    client.LimitIP = limit;
    return client;
  }

  // From now on data comes from there.
  void Connect(const std::string& email, const std::string& ip) {
    sightings.push_back({email, ip, 0ms});
    auto user = std::ranges::find(online, email, &core::OnlineUser::Email);
    // One entry for each email holds all its addresses. The time is in seconds and remains that of
    // the Connect(), however long the address stays listed.
    if (user == online.end()) user = online.insert(user, {.Email = email});
    user->Ips.push_back({ip, Now / 1000});
  }
  void Disconnect() {
    sightings.clear();
    online.clear();
  }

  // Lives on for some seconds. Returns what the core was told, each thing once.
  std::vector<std::string> Live(int seconds = 10) {
    calls.clear();
    for (; seconds > 0; --seconds) {
      Now += 1000;
      job->Run();
    }
    // std::ranges::unique drops only equal neighbours, hence the sort. It also means that the
    // result doesn't show which call came first.
    std::ranges::sort(calls);
    calls.erase(std::ranges::unique(calls).begin(), calls.end());
    return calls;
  }

  // Returns the lines of the log, as "email address".
  std::vector<std::string> Bans() {
    std::vector<std::string> bans;
    for (const std::string& line : Split(ReadFile(log).value_or(""), '\n'))
      if (const auto words = Split(line, ' '); words.size() > 11) bans.push_back(words[5] + " " + words[11]);
    return bans;
  }

  std::vector<std::string> Recorded(const std::string& email) {
    std::vector<std::string> ips;
    for (const auto& info : store::GetClientIpsWithNodes(Database(), email, "", Now, TimeZone::Utc()))
      ips.push_back(info.IP);
    return ips;
  }

  const test::TemporaryFolder folder;
  // Initialised from `folder`, as is `environment`, so both have to be declared after it.
  const std::string log = folder / "koripl.log";
  Environment environment = test::EnvironmentIn(folder.Path());
  std::vector<core::OnlineUser> online;
  std::vector<core::Sighting> sightings;
  store::ClientIpsByEmail own;
  bool canEnd = true;
  std::vector<std::string> calls;
  // Empty until SetUp() has a database to give it, and still empty when the test is skipped.
  std::optional<changes::CheckClientIpJob> job;
};

TEST_P(IpLimitTest, TheOlderOfTwoAddressesIsKeptOutWithoutFail2ban) {
  AddInbound({.Protocol = "vless"}, {WithLimit("ann"), WithLimit("bob", 2), Named("free")});
  for (const char* email : {"ann", "bob", "free"}) Connect(email, "192.0.2.1");
  EXPECT_THAT(Live(), IsEmpty());
  for (const char* email : {"ann", "bob", "free"}) Connect(email, "192.0.2.2");
  EXPECT_THAT(Live(20), ElementsAre("keep out ann 192.0.2.1"));
  EXPECT_THAT(Bans(), IsEmpty());
  EXPECT_THAT(job->BeyondLimit(), ElementsAre("ann"));
  EXPECT_THAT(Recorded("ann"), ElementsAre("192.0.2.2"));
  EXPECT_EQ(Recorded("bob").size(), 2);

  Disconnect();
  // Her other address was in use a moment ago, so this one is kept out at first, then let in
  // within the ten seconds as the only one still sending.
  Connect("ann", "192.0.2.1");
  EXPECT_THAT(Live(), ElementsAre("keep out ann 192.0.2.1", "let in ann 192.0.2.1"));
  EXPECT_THAT(Live(60), ElementsAre("tidy up ann 192.0.2.2"));
}

TEST_P(IpLimitTest, WhoUsesTooManyDevicesIsToldSoUntilHeKeepsWithinHisLimit) {
  AddInbound({.Protocol = "vless"}, {WithLimit("ann"), WithLimit("moving")});
  const auto move = [&](const char* from, const char* to) {
    for (const char* address : {from, to}) Connect("moving", address);
    Live(3);  // both networks for a moment
    // Removes the old address however often it was connected, but leaves it in `online` with its
    // old time. The overlap of three seconds must not count as a second device.
    std::erase_if(sightings, [&](const auto& one) { return one.Name == "moving" && one.Address == from; });
  };
  Connect("moving", "192.0.2.1");
  Connect("ann", "192.0.2.1");
  Live();
  move("192.0.2.1", "192.0.2.2");
  Connect("ann", "192.0.2.2");
  Live(20);
  move("192.0.2.2", "192.0.2.1");
  EXPECT_THAT(job->BeyondLimit(), ElementsAre("ann"));

  Disconnect();  // she gives up, and writes to whoever gave her the access
  // Being offline proves nothing about keeping the limit, so five minutes of silence don't clear
  // her. The 400 seconds with a single address below do.
  Live(300);
  EXPECT_THAT(job->BeyondLimit(), ElementsAre("ann"));
  Connect("ann", "192.0.2.2");
  Live(400);
  EXPECT_THAT(job->BeyondLimit(), IsEmpty());

  Connect("ann", "192.0.2.3");
  Live(20);
  EXPECT_THAT(job->BeyondLimit(), ElementsAre("ann"));
  // Two addresses fit the new limit, so she is cleared within ten seconds and needs no long spell
  // of good conduct.
  ASSERT_TRUE(Database().Execute("UPDATE clients SET limit_ip = 2"));
  Live();
  EXPECT_THAT(job->BeyondLimit(), IsEmpty());
}

// Until then the core ends whatever begins there.
TEST_P(IpLimitTest, WhereNothingComesFromAnyMoreNobodyIsKeptOut) {
  AddInbound({.Protocol = "vless"}, {WithLimit("ann")});
  Connect("ann", "192.0.2.1");
  Live();
  Connect("ann", "192.0.2.2");
  EXPECT_THAT(Live(), ElementsAre("keep out ann 192.0.2.1"));
  Disconnect();
  Connect("ann", "192.0.2.2");
  // 125 seconds goes just past the 120 after which SelectIpsToBan no longer counts an address as
  // live.
  EXPECT_THAT(Live(125), ElementsAre("let in ann 192.0.2.1"));
  EXPECT_THAT(job->BeyondLimit(), IsEmpty());
}

TEST_P(IpLimitTest, OnlyWhatThePanelCannotEndIsBannedAndNeverWhereOthersAre) {
  AddInbound({.Protocol = "vless"}, {WithLimit("ann"), WithLimit("eve"), WithLimit("tuic"), Named("ben")});
  canEnd = false;
  Connect("ben", "192.0.2.1");
  Live(11);
  sightings.clear();
  online.clear();  // he sleeps
  Connect("ann", "192.0.2.1");
  Connect("eve", "192.0.2.3");
  own["tuic"] = {{"192.0.2.5", Now / 1000}};
  Live();
  Connect("ann", "192.0.2.2");
  Connect("eve", "192.0.2.4");
  for (int i = 0; i < 3; ++i) {
    // Stamped afresh before each ten seconds, since these entries come with a fixed time. tuic
    // appears only in `own`, not among the sightings or online users.
    own["tuic"] = {{"192.0.2.5", Now / 1000}, {"192.0.2.6", Now / 1000}};
    Live();
  }
  EXPECT_THAT(Bans(), testing::UnorderedElementsAre("eve 192.0.2.3", "tuic 192.0.2.5"));
  EXPECT_EQ(Recorded("ben"), std::vector<std::string>{"192.0.2.1"});
}

TEST_P(IpLimitTest, TheSwitchAndTheAllowlistLiftTheLimit) {
  AddInbound({.Protocol = "vless"}, {WithLimit("ann")});
  Connect("ann", "192.0.2.1");
  Live();
  Connect("ann", "192.0.2.2");
  // The value is compared exactly: "TRUE" lifts the limit and "true" enforces it. After each
  // change the first Live() absorbs whatever the change itself causes, and the second shows the
  // lasting state.
  environment.Set("TOLVI_ENABLE_FAIL2BAN", "TRUE");
  Live();
  EXPECT_THAT(Live(), IsEmpty());
  environment.Set("TOLVI_ENABLE_FAIL2BAN", "true");
  Live();
  EXPECT_THAT(Live(), ElementsAre("keep out ann 192.0.2.1"));
  ASSERT_TRUE(Settings().SetString("ipLimitAllowlist", "192.0.2.0/24"));
  Live();
  EXPECT_THAT(Live(), IsEmpty());
}

TEST_P(IpLimitTest, RecordsGoWithTheirClientOrWithTime) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  Connect("ann", "192.0.2.1");
  Connect("deleted", "192.0.2.1");
  const RawJson ips = ToJson(std::vector<ClientIpEntry>{{"192.0.2.1", Now / 1000}});
  ASSERT_TRUE(store::MergeInboundClientIps(Database(), {{.ClientEmail = "deleted", .Ips = ips}}, Now));
  Live(1);
  EXPECT_THAT(Recorded("deleted"), IsEmpty());
  const auto attributed = store::GetClientIpsByGuid(Database(), Now).value().at(*Settings().GetPanelGuid());
  EXPECT_EQ(attributed.at("ann").at(0).Timestamp, Now / 1000);

  Disconnect();
  // 1,801 seconds, and one more in Live(), carry the records past the 1,800 for which an address
  // is kept.
  Now += 1'801'000;
  Live(1);
  EXPECT_THAT(store::GetAllInboundClientIps(Database()).value(), IsEmpty());
  EXPECT_THAT(Database().Query<std::string>("SELECT email FROM node_client_ips").value(), IsEmpty());
}

TEST_P(IpLimitTest, ARunNeedsNoStatementForEachClient) {
  std::vector<Client> clients;
  for (int i = 0; i < 100; ++i) {
    clients.push_back(WithLimit(fmt::format("client{}", i), 2));
    Connect(clients.back().Email, "192.0.2.1");
    Connect(fmt::format("deleted{}", i), "192.0.2.1");
  }
  AddInbound({.Protocol = "vless"}, clients);
  for (int run = 0; run < 2; ++run) {
    // Live() makes ten runs, and together they must not reach the armed statement. With 200 names,
    // one statement for each would reach it in the first run.
    FailAt(50);
    Live();
    EXPECT_FALSE(FailNoMore()) << run;
  }
}

TEST_P(IpLimitTest, Fail2banFindsExactlyTheLoggedAddresses) {
  // An email that reads like the rest of a log line, and below it one that adds a whole forged
  // line. Neither may make the filter pick 203.0.113.9.
  const std::string sly = "x || Disconnecting OLD IP = 203.0.113.9 || Timestamp = 1";
  const std::string forged = sly + "\n2026/01/31 14:05:09 [LIMIT_IP] Email = y";
  AddInbound({.Protocol = "vless"}, {WithLimit("ann"), WithLimit("v6"), WithLimit(sly), WithLimit(forged)});
  canEnd = false;
  Connect("ann", "192.0.2.1");
  Connect("v6", "[2001:db8::1]");
  Connect(sly, "198.51.100.1");
  Connect(forged, "198.51.100.3");
  Live(2);
  Connect("ann", "203.0.113.8 || Timestamp = 1\n");
  Live(3);
  Connect("ann", "192.0.2.3");
  Connect("v6", "[2001:db8:0:1::2]");
  Connect(sly, "198.51.100.2");
  Connect(forged, "198.51.100.4");
  Live(3);

  // FAIL2BAN_FILES has to expand to a string literal, because it is joined with the rest at
  // compile time.
  const std::string filter = FAIL2BAN_FILES "/filter.d/korvo-ip-limit.conf";
  const auto found =
      RunCommand({}, {.Program = "fail2ban-regex", .Arguments = {"--out", "<ip>", log, filter}});
  ASSERT_TRUE(found) << found.error().Text;
  auto addresses = Split(found->Output, '\n');
  std::ranges::sort(addresses);
  // The output ends in a line break, so Split() yields an empty last part; sorted first, it gives
  // the leading space. The brackets around the IPv6 address are gone.
  EXPECT_EQ(Join(addresses, " "), " 192.0.2.1 198.51.100.1 198.51.100.3 2001:db8::1") << found->Errors;
}

TEST_ON_BOTH_ENGINES(IpLimitTest);

}  // namespace
