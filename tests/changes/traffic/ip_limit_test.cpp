#include "changes/traffic/ip_limit.h"

#include <gmock/gmock.h>

#include "base/child_process.h"
#include "base/files.h"
#include "base/text.h"
#include "changes/changes_fixture.h"
#include "store/inbounds/rows.h"
#include "store/traffic/limits.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class IpLimitTest : public test::ChangesTest {
 protected:
  void SetUp() override {
    ChangesTest::SetUp();
    if (IsSkipped()) return;
    disconnector.emplace(changes::Disconnector::Sources{Database(), Writer(), Router, Changes().Locks},
                         Hooks());
    job.emplace(changes::CheckClientIpJob::Sources{environment, Database(), Settings(), *disconnector,
                                                   [this] { return std::optional(online); }},
                Storage().Now);
  }

  static Client WithLimit(const std::string& email, std::int64_t limit = 1) {
    Client client = Named(email);
    client.LimitIP = limit;
    return client;
  }

  // Connects the client from these addresses, each a second after the one before.
  void Connect(const std::string& email, const std::vector<std::string>& ips = {"192.0.2.1", "192.0.2.2"}) {
    core::OnlineUser& user = online.emplace_back(core::OnlineUser{.Email = email});
    for (const std::string& ip : ips) user.Ips.push_back({ip, Now / 1000 - 60 + std::ssize(user.Ips)});
  }

  // Runs the job and returns the lines that it logged, as "email address".
  std::vector<std::string> Run() {
    const std::size_t before = ReadFile(log).value_or("").size();
    job->Run({});
    std::vector<std::string> bans;
    for (const std::string& line : Split(ReadFile(log).value_or("").substr(before), '\n'))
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
  const std::string log = folder / "koripl.log";
  Environment environment = test::EnvironmentIn(folder.Path());
  std::vector<core::OnlineUser> online;
  std::optional<changes::Disconnector> disconnector;
  std::optional<changes::CheckClientIpJob> job;
};

TEST_P(IpLimitTest, AnAddressBeyondTheLimitIsLoggedOnceForEachNewConnection) {
  AddInbound({.Protocol = "vless"}, {WithLimit("ann"), WithLimit("ann|b"), WithLimit("bob", 2)});
  for (const char* email : {"ann", "ann|b", "bob"}) Connect(email);
  EXPECT_THAT(Run(), IsEmpty());
  EXPECT_THAT(Recorded("ann"), ElementsAre("192.0.2.1", "192.0.2.2"));
  const auto attributed = store::GetClientIpsByGuid(Database(), Now).value().at(*Settings().GetPanelGuid());
  EXPECT_EQ(attributed.at("ann").at(1).Timestamp, Now / 1000);

  EXPECT_THAT(Run(), ElementsAre("ann 192.0.2.1", "ann|b 192.0.2.1"));
  EXPECT_THAT(Calls(), ElementsAre("local: RemoveAccount vless-1 ann", "local: RemoveAccount vless-1 ann|b",
                                   "local: AddAccount vless-1 ann", "local: AddAccount vless-1 ann|b"));
  EXPECT_THAT(Recorded("ann"), ElementsAre("192.0.2.2"));
  EXPECT_THAT(Run(), IsEmpty());
  EXPECT_THAT(Calls(), IsEmpty());

  for (auto& ip : online[0].Ips) ip.LastSeen += 10;
  EXPECT_THAT(Run(), ElementsAre("ann 192.0.2.1"));
  EXPECT_EQ(Restarts(), 0);
}

TEST_P(IpLimitTest, SomeClientsAreOnlyRecordedAndOthersOnlyLogged) {
  const auto first = AddInbound({.Protocol = "vless"}, {WithLimit("off")});
  ASSERT_TRUE(
      Writer().Run([&](store::Write& write) { return store::SetInboundEnable(write, first, false); }));
  Client reverse = WithLimit("reverse");
  reverse.ReverseTag = "home";
  AddInbound({.Protocol = "vless"}, {WithLimit("free", 0), WithLimit("office"), reverse});
  AddInbound({.Protocol = "wireguard"}, {WithLimit("tunnel")});
  AddInbound({.Protocol = "vless", .NodeID = AddNode()}, {WithLimit("far")});
  ASSERT_TRUE(Settings().SetString("ipLimitAllowlist", "2001:db8::/32"));
  for (const char* email : {"off", "free", "reverse", "tunnel", "far"}) Connect(email);
  Connect("office", {"[2001:db8::1]", "192.0.2.2"});

  environment.Set("TOLVI_ENABLE_FAIL2BAN", "TRUE");
  Run();
  EXPECT_THAT(Run(), IsEmpty());
  environment.Set("TOLVI_ENABLE_FAIL2BAN", "true");
  EXPECT_THAT(Run(), ElementsAre("far 192.0.2.1", "reverse 192.0.2.1", "tunnel 192.0.2.1"));
  EXPECT_THAT(Calls(), IsEmpty());
  for (const char* email : {"off", "free", "office"}) EXPECT_EQ(Recorded(email).size(), 2) << email;
}

TEST_P(IpLimitTest, RecordsGoWithTheirClientOrWithTime) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  Connect("ann");
  Connect("deleted");
  const RawJson ips = ToJson(std::vector<ClientIpEntry>{{"192.0.2.1", Now / 1000}});
  ASSERT_TRUE(store::MergeInboundClientIps(Database(), {{.ClientEmail = "deleted", .Ips = ips}}, Now));
  Run();
  EXPECT_THAT(Recorded("deleted"), IsEmpty());

  online.clear();
  Now += 1'801'000;
  Run();
  EXPECT_THAT(store::GetAllInboundClientIps(Database()).value(), IsEmpty());
  EXPECT_THAT(Database().Query<std::string>("SELECT email FROM node_client_ips").value(), IsEmpty());
}

TEST_P(IpLimitTest, AnEntryWithoutAnAttachmentIsLimitedToo) {
  AddInbound({.Protocol = "vless"}, {WithLimit("ann")});
  ASSERT_TRUE(Database().Execute("DELETE FROM client_inbounds"));
  Connect("ann");
  Connect("later");
  Run();
  AddInbound({.Protocol = "vless"}, {WithLimit("later")});
  EXPECT_THAT(Run(), ElementsAre("ann 192.0.2.1"));
  EXPECT_THAT(Run(), ElementsAre("later 192.0.2.1"));
}

TEST_P(IpLimitTest, ARunNeedsNoStatementForEachClient) {
  std::vector<Client> clients;
  for (int i = 0; i < 100; ++i) {
    clients.push_back(WithLimit(fmt::format("client{}", i), 2));
    Connect(clients.back().Email);
    Connect(fmt::format("deleted{}", i));
  }
  AddInbound({.Protocol = "vless"}, clients);
  for (int run = 0; run < 2; ++run) {
    for (core::OnlineUser& user : online)
      for (auto& ip : user.Ips) ++ip.LastSeen;
    FailAt(50);
    Run();
    EXPECT_FALSE(FailNoMore()) << run;
  }
}

TEST_P(IpLimitTest, NobodyIsDisconnectedUntilTheLogCanBeWritten) {
  AddInbound({.Protocol = "vless"}, {WithLimit("ann")});
  Connect("ann");
  job->Run({});
  for (const char* target : {"/dev/full", "/"}) {
    std::filesystem::create_symlink(target, log);
    job->Run({});
    std::filesystem::remove(log);
    EXPECT_THAT(Calls(), IsEmpty()) << target;
  }
  EXPECT_THAT(Run(), ElementsAre("ann 192.0.2.1"));
}

TEST_P(IpLimitTest, NoFailureOfTheDatabaseLeavesAClientOutOfTheCore) {
  AddInbound({.Protocol = "vless"}, {WithLimit("ann")});
  Connect("ann");
  Run();
  for (int statement = 0, failed = true; failed; ++statement) {
    for (auto& ip : online[0].Ips) ++ip.LastSeen;
    FailAt(statement);
    Run();
    failed = FailNoMore();
    EXPECT_THAT(Calls(),
                testing::AnyOf(IsEmpty(), ElementsAre(HasSubstr("RemoveAccount"), HasSubstr("AddAccount"))))
        << statement;
  }
}

TEST_P(IpLimitTest, AClientComesBackUnlessItWasDisabledMeanwhile) {
  const auto inbound = AddInbound({.Protocol = "trojan"}, {Named("ann")});
  int refusals = 0;
  Router.Answer = [&](const std::string& call) -> Result<void> {
    if (call.contains("AddAccount") && refusals-- > 0) return Fail("busy");
    return {};
  };
  for (const auto& [refused, restarts] : {std::pair(3, 0), std::pair(4, 1)}) {
    refusals = refused;
    disconnector->DisconnectClientsTemporarily(inbound, {{"ann", {"192.0.2.1"}}});
    EXPECT_EQ(Calls().size(), 5);
    EXPECT_EQ(Restarts(), restarts);
  }

  Router.Answer = [&](const std::string&) {
    return Writer().Run([](store::Write& write) { return store::SetClientsEnabled(write, {"ann"}, false); });
  };
  disconnector->DisconnectClientsTemporarily(inbound, {{"ann", {"192.0.2.1"}}});
  EXPECT_THAT(Calls(), ElementsAre("local: RemoveAccount trojan-1 ann"));
}

TEST_P(IpLimitTest, Fail2banFindsExactlyTheLoggedAddresses) {
  const std::string sly = "x || Disconnecting OLD IP = 203.0.113.9 || Timestamp = 1";
  const std::string forged = sly + "\n2026/01/31 14:05:09 [LIMIT_IP] Email = y";
  AddInbound({.Protocol = "vless"}, {WithLimit("ann"), WithLimit(sly), WithLimit(forged)});
  Connect("ann", {"192.0.2.1", "[2001:db8::1]", "203.0.113.8 || Timestamp = 1\n", "192.0.2.3"});
  Connect(sly, {"198.51.100.1", "198.51.100.2"});
  Connect(forged, {"198.51.100.3", "198.51.100.4"});
  Run();
  Run();

  const std::string filter = FAIL2BAN_FILES "/filter.d/korvo-ip-limit.conf";
  const auto found =
      RunCommand({}, {.Program = "fail2ban-regex", .Arguments = {"--out", "<ip> <time>", log, filter}});
  ASSERT_TRUE(found) << found.error().Text;
  EXPECT_EQ(
      found->Output,
      fmt::format("192.0.2.1 {0}.0\n2001:db8::1 {0}.0\n198.51.100.1 {0}.0\n198.51.100.3 {0}.0\n", Now / 1000))
      << found->Errors;
}

TEST_ON_BOTH_ENGINES(IpLimitTest);

}  // namespace
