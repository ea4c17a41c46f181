#include "servers/mtproto/servers.h"

#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>
#include <signal.h>

#include "base/text/text.h"
#include "net/dial.h"
#include "net/listen_trial.h"
#include "servers/mtproto/proxy/serve.h"
#include "servers/mtproto/proxy/telegram_fixture.h"
#include "servers/serving.h"
#include "support/own_command.h"
#include "support/standin_mtg.h"
#include "support/temporary_folder.h"
#include "support/until.h"
#include "support/warnings.h"

namespace servers::mtproto {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Stands in for the panel's executable.
const test::OwnCommand serve(ServeCommand, [](const std::string& file) {
  fmt::print(stderr, "{}\n", servers::mtproto::Serve(file).Text);
  return 1;
});

Secret secretOf(const std::string& email, char digit) {
  return {.Email = email, .Text = test::MtgSecret(digit), .TrafficID = digit - '0'};
}

class MtprotoServersTest : public testing::Test {
 protected:
  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "needs root, to make a network";
    telegram.emplace();
    test::NewWarnings();
  }

  using App = std::unique_ptr<test::TelegramApp>;

  App connect(char digit) const {
    return std::make_unique<test::TelegramApp>(instance.Port, test::MtgSecret(digit));
  }

  // Returns what comes back for the text: less than it if the connection has ended.
  static std::string say(const App& app, const std::string& text) { return app->Say(text); }

  // "ann:5/5" for 5 bytes in each direction.
  std::vector<std::string> traffic() {
    std::vector<std::string> sums;
    for (const ClientTrafficDelta& delta : servers.CollectClientTraffic())
      sums.push_back(fmt::format("{}:{}/{}", delta.Email, delta.Up, delta.Down));
    return sums;
  }

  std::optional<test::DataCentres> telegram;
  test::TemporaryFolder folder;
  const std::string bin = folder / "bin";
  const Environment environment{{{"TOLVI_BIN_FOLDER", bin}}};
  Servers servers{environment};
  Instance instance{.Id = 1,
                    .Listen = "127.0.0.1",
                    .Port = net::ReservedPort::Take()->Number(),
                    .Secrets = {secretOf("ann", '1'), secretOf("ben", '2')}};
};

TEST_F(MtprotoServersTest, AChangeOfClientsInterruptsNoOther) {
  ASSERT_TRUE(Serve(servers, instance));
  App ann = connect('1');
  const App ben = connect('2');
  EXPECT_EQ(say(ann, "hello") + say(ben, "there"), "hellothere");
  instance.Secrets = {secretOf("ann", '1'), secretOf("carl", '3')};
  instance.Secrets[0].Quota = 1000;
  ASSERT_TRUE(Serve(servers, instance));
  const App carl = connect('3');
  EXPECT_EQ(say(ann, "hello") + say(carl, "you"), "helloyou");
  EXPECT_EQ(say(ben, "there"), "");
  EXPECT_THAT(traffic(), testing::UnorderedElementsAre("ann:10/10", "ben:5/5", "carl:3/3"));
  EXPECT_THAT(servers.GetActiveClients(), ElementsAre("ann", "carl"));

  instance.Server.Debug = true;
  ASSERT_TRUE(Serve(servers, instance));
  EXPECT_EQ(say(ann, "hello"), "") << "this takes a new process";
}

TEST_F(MtprotoServersTest, AnInboundWithoutAnAddressListensOnThoseOfBothFamilies) {
  instance.Listen = "";
  ASSERT_TRUE(Serve(servers, instance));
  EXPECT_EQ(say(connect('1'), "hello"), "hello");
  EXPECT_TRUE(net::Dial({}, "::1", static_cast<std::uint16_t>(instance.Port), net::Reach::Private));
}

TEST_F(MtprotoServersTest, EachByteIsReturnedOnce) {
  ASSERT_TRUE(Serve(servers, instance));
  App ann = connect('1');
  say(ann, "12345");
  Drop(servers, 1);
  ASSERT_TRUE(Serve(servers, instance));
  ann = connect('1');
  say(ann, "123");
  EXPECT_THAT(traffic(), ElementsAre("ann:8/8"));
  instance.Secrets[0].Text = test::MtgSecret('3');  // the program counts her anew
  ASSERT_TRUE(Serve(servers, instance));
  ann = connect('3');
  say(ann, "12345");
  EXPECT_THAT(traffic(), ElementsAre("ann:5/5"));
  say(ann, "1");
  instance.Secrets[0].Email = "anna";  // her traffic row stays
  ASSERT_TRUE(Serve(servers, instance));
  ann = connect('3');
  say(ann, "12");
  EXPECT_THAT(traffic(), ElementsAre("anna:3/3"));
  servers.StopAll();
  EXPECT_THAT(traffic(), IsEmpty());
}

TEST_F(MtprotoServersTest, WhoHasUsedUpHisQuotaGoesOnAfterAResetOrWithALargerOne) {
  instance.Secrets[0].Quota = 15;
  ASSERT_TRUE(Serve(servers, instance));
  App ann = connect('1');
  EXPECT_EQ(say(ann, "12345"), "12345");
  say(ann, "12345");
  EXPECT_EQ(say(ann, "1"), "");
  servers.ResetQuotas({"ben", "nobody", "ann"});
  ann = connect('1');
  EXPECT_EQ(say(ann, "12345"), "12345");
  servers.ResetAllQuotas();
  EXPECT_EQ(say(ann, "12345"), "12345");
  say(ann, "12345");
  EXPECT_EQ(say(ann, "1"), "");
  instance.Secrets[0].Quota = 1000;
  ASSERT_TRUE(Serve(servers, instance));
  EXPECT_EQ(say(connect('1'), "12345"), "12345");
}

TEST_F(MtprotoServersTest, AProcessThatEndedIsReplaced) {
  ASSERT_TRUE(Serve(servers, instance));
  const std::vector<int> processes = test::MtgProcesses(bin);
  ASSERT_EQ(processes.size(), 1);
  ::kill(processes[0], SIGKILL);
  EXPECT_TRUE(test::Until([&] {
    ServeOnly(servers, std::vector{instance});
    return say(connect('1'), "hello") == "hello";
  }));
  EXPECT_NE(test::MtgProcesses(bin), processes);
}

TEST_F(MtprotoServersTest, TheOperatorsProgramIsPreferredAndReplacedIfItRejectsItsSecrets) {
  test::InstallMtg(bin, "--rejects-updates");
  ASSERT_TRUE(Serve(servers, instance));
  const std::vector<int> processes = test::MtgProcesses(bin);
  instance.Secrets.pop_back();
  ASSERT_TRUE(Serve(servers, instance));
  EXPECT_THAT(test::NewWarnings(), ElementsAre(HasSubstr("live secret update unavailable for inbound 1")));
  EXPECT_NE(test::MtgProcesses(bin), processes);
}

TEST_F(MtprotoServersTest, TheLogSaysOnceWhyAnInboundIsNotServed) {
  const auto reasonFor = [&](const Instance& wanted) {
    for (int attempt = 0; attempt < 2; ++attempt) ServeOnly(servers, std::vector{wanted});
    EXPECT_FALSE(servers.HasRunning());
    return Join(test::NewWarnings(), "\n");
  };
  const test::SmallServer taken([](test::Peer&) {});
  instance.Port = taken.Port();
  EXPECT_THAT(reasonFor(instance),
              testing::ContainsRegex("^[^\n]*inbound 1: mtg has ended: .*in use[^\n]*$"));
}

TEST_F(MtprotoServersTest, SecretsStandOnlyInTheFileWhileItIsUsed) {
  ASSERT_TRUE(Serve(servers, instance));
  const std::string file = bin + "/mtproto/mtg-1.toml";
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0640));
  instance.Secrets[0].Text = std::string(40, '7');  // refused, and cited
  instance.Server.Debug = true;
  EXPECT_FALSE(Serve(servers, instance));
  for (const std::string& line : logger::GetLogs(1000, "debug"))
    for (const char digit : {'1', '7'}) EXPECT_FALSE(line.contains(std::string(32, digit))) << line;
  EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(MtprotoServersTest, WhatAKilledPanelHasLeftIsRemoved) {
  ASSERT_TRUE(Serve(servers, instance));
  const std::string stale = bin + "/mtproto/mtg-9.toml";
  std::ofstream(stale) << "secret";
  std::ofstream(bin + "/mtproto/notes.toml") << "the operator's";
  const auto leaveWhereabouts = [&](const std::string& name, std::chrono::hours age) {
    const std::string file = bin + "/mtproto/" + name + WhereaboutsSuffix;
    std::ofstream(file) << "[]";
    std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() - age);
    return file;
  };
  const std::string deleted = leaveWhereabouts("mtg-8.toml", std::chrono::hours(48));
  const std::string justSwitchedOff = leaveWhereabouts("mtg-7.toml", std::chrono::hours(1));
  Servers next(environment);
  ServeNone(next);
  EXPECT_FALSE(std::filesystem::exists(stale));
  EXPECT_FALSE(std::filesystem::exists(deleted));
  EXPECT_TRUE(std::filesystem::exists(justSwitchedOff));
  EXPECT_TRUE(std::filesystem::exists(bin + "/mtproto/notes.toml"));
  EXPECT_THAT(test::MtgProcesses(bin), IsEmpty());
}

}  // namespace
}  // namespace servers::mtproto
