// The routes below /server on a whole panel, with the stand-in core.
#include <fstream>

#include <gmock/gmock.h>

#include "app/open_page.h"
#include "app/panel_fixture.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "core/program/executable.h"
#include "support/json.h"
#include "support/silent_server.h"
#include "support/standin_core.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ServerTest : public test::PanelTest {
 protected:
  void TearDown() override {
    PanelTest::TearDown();
    Core.reset();
  }

  test::RunningPanel& StartWithCore() {
    const auto variables = FreshVariables();
    Core.emplace(variables.at("TOLVI_BIN_FOLDER"));
    return StartPanel(variables);
  }

  std::optional<test::StandinCore> Core;
};

// Asks the panel anew on each call, so two calls around a change show the state before and after
// it.
json::value coreOf(const test::RunningPanel& panel) {
  return panel.Get("/server/status").at("obj").at("xray");
}

TEST_P(ServerTest, TheStatusSaysWhereAMissingCoreBelongs) {
  test::RunningPanel& panel = StartPanel();
  EXPECT_EQ(coreOf(panel).at("state"), "error");
  EXPECT_EQ(FindText(coreOf(panel), "errorMsg"),
            "the core's executable is missing; it belongs at " + core::GetBinaryPath(panel.Environment));
  // With no executable, a restart and the making of keys are both refused by an answer whose
  // success is false.
  EXPECT_EQ(panel.Post("/server/restartXrayService", {}).at("success"), false);
  EXPECT_EQ(panel.Get("/server/getNewmldsa65").at("success"), false);
}

TEST_P(ServerTest, TheStatusFollowsAStopAndARestartAtOnce) {
  test::RunningPanel& panel = StartWithCore();
  EXPECT_EQ(coreOf(panel).at("state"), "running");
  EXPECT_EQ(panel.Post("/server/stopXrayService", {}).at("msg"), "Xray has been successfully stopped.");
  // Read straight after the stop, without a wait, so a status left over from before the stop would
  // fail here.
  EXPECT_EQ(coreOf(panel).at("state"), "stop");
  EXPECT_THAT(Core->Running(), IsEmpty());
  EXPECT_EQ(panel.Post("/server/restartXrayService", {}).at("success"), true);
  EXPECT_EQ(coreOf(panel).at("state"), "running");
}

TEST_P(ServerTest, OpenPagesHearOfAStopAndARestart) {
  test::RunningPanel& panel = StartWithCore();
  test::OpenPage page(panel);
  // The second stop finds no core running. It yields the error state and no notification, while
  // the first stop and the restart yield a state and a notification each: 2 + 1 + 2 = 5 messages,
  // expected in exactly this order.
  for (const char* route : {"stop", "stop", "restart"})
    panel.Post(fmt::format("/server/{}XrayService", route), {});
  for (const char* message : {
           R"(xray_state {"errorMsg":"","state":"stop"})",
           R"(notification {"level":"warning","message":"Xray service has been stopped",)"
           R"("title":"Xray has been successfully stopped."})",
           R"(xray_state {"errorMsg":"xray is not running","state":"error"})",
           R"(xray_state {"errorMsg":"","state":"running"})",
           R"(notification {"level":"success","message":"Xray service has been restarted successfully",)"
           R"("title":"Xray has been successfully relaunched."})",
       })
    EXPECT_EQ(page.NextButFigures(), message);
}

TEST_P(ServerTest, OpenPagesHearOfAChangeThatNoRequestMade) {
  test::RunningPanel& panel = StartPanel();
  test::OpenPage page(panel);
  page.Next("status");  // the page has joined
  ASSERT_TRUE(panel.Panel->Wings.Changes.Groups.CreateGroup("family"));
  EXPECT_EQ(page.NextButFigures(), R"(invalidate {"type":"clients"})");
}

TEST_P(ServerTest, TheJobGathersTheCoresFigures) {
  test::RunningPanel& panel = StartWithCore();
  Core->Set("observatory", test::Json(R"({"far/away": {"alive": true, "delay": 42}})"));
  test::OpenPage page(panel);
  page.Next("status");  // the round before this one is over, and began after the outbound was set
  page.Next("status");
  EXPECT_EQ(panel.Get("/server/xrayMetricsState").at("obj").at("enabled"), true);
  // The shift gives 24 MiB in bytes, 25165824.
  EXPECT_EQ(panel.Get("/server/xrayMetricsHistory/xrSys/2").at("obj").at(0).at("v"), 24 << 20);
  EXPECT_EQ(panel.Get("/server/xrayObservatory").at("obj").at(0).at("tag"), "far/away");
  // The slash in the tag is escaped as %2F, so that it stays inside one segment of the path.
  EXPECT_EQ(panel.Get("/server/xrayObservatoryHistory/far%2Faway/2").at("obj").at(0).at("v"), 42);
}

TEST_P(ServerTest, ASilentSourceOfSponsorsHoldsUpNobody) {
  test::SilentServer source;
  auto variables = FreshVariables();
  variables["TOLVI_SPONSORS"] = fmt::format("http://127.0.0.1:{}/list", source.Port());
  const test::RunningPanel& panel = StartPanel(variables);
  std::atomic<int> answered = 0;
  constexpr int visits = 150;
  constexpr int patient = 4;
  // Declared after the counter that the threads use, so they are joined before it is destroyed,
  // even if the test leaves early.
  std::vector<std::jthread> visitors;
  for (int i = 0; i < visits; ++i)
    visitors.emplace_back([&] {
      test::Ask(panel.Port, "GET /sponsors");
      ++answered;
      answered.notify_all();
    });
  // Goes on once 146 of the 150 visitors have their answer; up to four may still be waiting. Each
  // pass sleeps until the counter differs from the value just read, so an increase between the
  // read and the wait is not missed.
  for (int now; (now = answered) < visits - patient;) answered.wait(now);
  source.Await(1);
  EXPECT_EQ(panel.Get("/inbounds/list").at("success"), true);
  // The source still holds its one request, so the visitors were answered without it, and 150
  // visits led to a single request.
  EXPECT_EQ(source.Waiting(), 1) << "the answers came only when the source was given up";
  const auto stops = std::chrono::steady_clock::now();
  // The request to the source is still open here, so the stop must not wait for its answer.
  panel.Panel->Stop();
  EXPECT_LT(std::chrono::steady_clock::now() - stops, std::chrono::seconds(5));
}

TEST_P(ServerTest, TheMachinesHistoryOutlivesThePanel) {
  const auto variables = FreshVariables();
  app::Panel& first = *StartPanel(variables).Panel;
  // The samples lie ten and five minutes in the past, in milliseconds.
  first.Wings.Host.Monitor.SystemHistory.Append("online", SystemClock() - 600'000, 7);
  first.Wings.Host.Monitor.SystemHistory.Append("online", SystemClock() - 300'000, 7);
  first.Stop();

  const Environment environment(variables);
  // Opened with the same variables after the first panel has stopped, so a value of 7 can only
  // come from what the first one left behind.
  const auto second = app::Panel::Open(environment, {}).value();
  const auto points = second->Wings.Host.Monitor.SystemHistory.Aggregate("online", 30, 60, SystemClock());
  EXPECT_THAT(points, testing::Contains(testing::Field(&MetricSample::V, 7)));
}

TEST_P(ServerTest, TheCoreMakesEveryKindOfKey) {
  test::RunningPanel& panel = StartWithCore();
  const auto keysOf = [](const json::object& answer) {
    std::vector<std::string> keys;
    // Keeps the names in the order of the answer and leaves out those with an empty value, so a
    // key that the core failed to make is missed by ElementsAre. A value that is not a string
    // throws.
    for (const auto& [key, value] : answer.at("obj").as_object())
      if (!value.as_string().empty()) keys.push_back(key);
    return keys;
  };
  EXPECT_THAT(keysOf(panel.Get("/server/getNewUUID")), ElementsAre("uuid"));
  EXPECT_THAT(keysOf(panel.Get("/server/getNewX25519Cert")), ElementsAre("privateKey", "publicKey"));
  EXPECT_THAT(keysOf(panel.Get("/server/getNewmldsa65")), ElementsAre("seed", "verify"));
  EXPECT_THAT(keysOf(panel.Get("/server/getNewmlkem768")), ElementsAre("seed", "client"));
  EXPECT_THAT(keysOf(panel.Post("/server/getNewEchCert", {{"sni", "example.org"}})),
              ElementsAre("echServerKeys", "echConfigList"));
  EXPECT_EQ(panel.Get("/server/getNewVlessEnc").at("obj").at("auths").as_array().size(), 6);
}

TEST_P(ServerTest, TheAccessLogIsWhereTheCoresConfigurationSays) {
  test::RunningPanel& panel = StartPanel();
  const std::string log = panel.Environment.GetBinFolderPath() + "/access.log";
  ASSERT_TRUE(MakeFolder(panel.Environment.GetBinFolderPath()));
  // No configuration has been written yet, and the answer is an empty list, not an error.
  EXPECT_EQ(panel.Post("/server/xraylogs/10", {}).at("obj"), json::array());

  // The stream is a temporary and closes at the end of the statement, so the file is complete
  // before the next request reads it.
  std::ofstream(core::GetConfigPath(panel.Environment)) << json::object{{"log", {{"access", log}}}};
  for (const char* way : {"[in >> direct] email: ann", "[in >> far] email: bob"})
    std::ofstream(log, std::ios::app) << "2026/01/02 15:04:05 from 192.0.2.7:5 accepted a:1 " << way << "\n";
  const auto emails = [&](const std::string& count, const json::object& form) {
    const json::object answer = panel.Post("/server/xraylogs/" + count, form);
    std::vector<std::string> found;
    for (const json::value& entry : Elements(answer, "obj")) found.emplace_back(FindText(entry, "Email"));
    return found;
  };
  // Only "false", as text or as a JSON boolean, hides lines; "no" hides none. Hiding direct
  // traffic leaves bob, hiding the rest leaves ann, and a negative count gives nothing.
  EXPECT_THAT(emails("10", {{"showDirect", "no"}}), ElementsAre("ann", "bob"));
  EXPECT_THAT(emails("10", {{"showDirect", "false"}}), ElementsAre("bob"));
  EXPECT_THAT(emails("10", {{"showProxy", false}}), ElementsAre("ann"));
  EXPECT_THAT(emails("-1", {}), IsEmpty());
}

TEST_P(ServerTest, FindsTheLinesAboutAmneziaWG) {
  test::RunningPanel& panel = StartPanel();
  for (const char* line : {"AmneziaWG: Ann came", "amneziawg: ann left", "amneziawg: bob came", "ann paid"})
    logger::Debug("{}", line);
  const auto logs = [&](const std::string& count) {
    return panel.Post("/server/amneziawglogs/" + count, {{"filter", " ANN "}}).at("obj");
  };
  // A count that is no number still gets a well-formed answer.
  EXPECT_EQ(logs("many").at("peers"), json::array());
  EXPECT_EQ(logs("1").at("events").as_array().size(), 1);
  // A count of 0 gives both lines, the newest first. The filter ignores case and the spaces around
  // it; "bob came" fails the filter, and "ann paid" does not mention AmneziaWG.
  EXPECT_THAT(json::serialize(logs("0").at("events")),
              testing::ContainsRegex("^[^,]*ann left[^,]*,[^,]*Ann came"));
}

TEST_ON_BOTH_ENGINES(ServerTest);

}  // namespace
