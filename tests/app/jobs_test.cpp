#include "app/jobs.h"

#include <filesystem>

#include <gmock/gmock.h>

#include "api/frame/hub.h"
#include "app/open_page.h"
#include "app/panel_fixture.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "core/program/executable.h"
#include "host/upkeep/mirror_fixture.h"
#include "model/panel/xray_template.h"
#include "net/http_client.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/standin_core.h"
#include "wiring/notify.h"

namespace {

using namespace std::chrono_literals;

class JobsTest : public test::PanelTest {};

TEST_P(JobsTest, APanelWithoutACoreHasItsFolderReadyAndWaitsQuietly) {
  const auto variables = FreshVariables();
  app::Panel& panel = *StartPanel(variables).Panel;
  EXPECT_TRUE(std::filesystem::is_directory(variables.at("TOLVI_BIN_FOLDER")));

  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  const auto runJobs = [&] {
    // Before each pass the core is said to lack something, so that the jobs have a reason to turn
    // to it and must still keep quiet.
    panel.Wings.Core.Xray.MayLack("an inbound");
    for (const app::PeriodicJob& job : app::PeriodicJobs(panel, hub, notify)) job.Run(Context());
  };
  // The first pass may say what it likes. The second is what would fill the log, run after run, on
  // a panel that waits for its core.
  runJobs();
  logger::Debug("from here on");
  runJobs();
  // The newest entry comes first, so if the second pass had logged anything, the marker wouldn't
  // be at the top.
  EXPECT_THAT(logger::GetLogs(1, "debug").at(0), testing::HasSubstr("from here on"));
}

TEST_P(JobsTest, ACoreThatHasJustStartedLacksNothing) {
  const auto variables = FreshVariables();
  const test::StandinCore core(variables.at("TOLVI_BIN_FOLDER"));
  app::Panel& panel = *StartPanel(variables).Panel;
  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  logger::Debug("from here on");
  for (const app::PeriodicJob& job : app::PeriodicJobs(panel, hub, notify)) job.Run(Context());
  // Whatever was put off for the core is settled here, so a message about it would be in the log
  // before it is read.
  panel.Wings.Core.Xray.PayDebts();
  for (const std::string& line : logger::GetLogs(10'000, "debug")) {
    // The log is read from the newest line back; all beyond the marker was written while the panel
    // started.
    if (line.contains("from here on")) break;
    EXPECT_THAT(line, testing::Not(testing::HasSubstr("the core may lack")));
  }
}

TEST_P(JobsTest, AScheduleThatNobodyCanReadIsNotSaved) {
  test::RunningPanel& running = StartPanel();
  app::Panel& panel = *running.Panel;
  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  for (const app::PeriodicJob& job : app::PeriodicJobs(panel, hub, notify)) {
    // A job without a setting has a schedule that nobody can change on the page.
    if (!job.Setting) continue;
    const char* key = KeyOf(job.Setting);
    EXPECT_EQ(running.Post("/setting/update", {{key, "soon"}}).at("success"), false)
        << key << " has no rule in store/panel/setting_rules.cpp";
  }
}

TEST_P(JobsTest, NoneIsSoRareThatAStopOfThePanelSkipsItForLong) {
  app::Panel& panel = *StartPanel().Panel;
  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  for (const app::PeriodicJob& job : app::PeriodicJobs(panel, hub, notify)) {
    // Without a schedule there is no gap to measure.
    if (job.Schedule.empty()) continue;
    const auto schedule = ParseSchedule(job.Schedule).value();
    // The gap is measured between two runs, as the time from now to the first depends on when the
    // test is run. UTC has no change of clocks; elsewhere, a daily job could have a day of 25
    // hours, or 90,000,000 ms, and break the limit of 86,400,000.
    const UnixMs next = schedule->Next(SystemClock(), TimeZone::Utc());
    // What the clients have used since a charge is lost if the panel is killed.
    const bool charges = job.Name == "core traffic" || job.Name.ends_with(" servers");
    // Intervals begin anew with each restart of the panel's server.
    const UnixMs longest = charges ? 5'000 : job.Schedule.starts_with("@every") ? 3'600'000 : 86'400'000;
    EXPECT_LE(schedule->Next(next, TimeZone::Utc()) - next, longest)
        << job.Name << " must look more often, and note what it has done, as PeriodicResets does";
  }
}

TEST_P(JobsTest, ADomainIsTakenBackIfNobodyComesUnderIt) {
  test::RunningPanel& running = StartPanel();
  app::Panel& panel = *running.Panel;
  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  // Runs just the job that ends the trial of a domain. The list is made anew with each call, so it
  // also fits the panel after a restart.
  const auto endTrial = [&] {
    for (const app::PeriodicJob& job : app::PeriodicJobs(panel, hub, notify))
      if (job.Name == std::string_view("new domain")) job.Run(Context());
  };
  const auto domain = [&] { return panel.Wings.Storage.Settings.GetString("webDomain").value(); };
  const auto save = [&](const char* name) {
    EXPECT_EQ(running.Post("/setting/update", {{"webDomain", name}}).at("success"), true);
  };
  save("localhots");
  endTrial();
  EXPECT_EQ(domain(), "localhots") << "it doesn't count before the restart";
  ASSERT_TRUE(panel.Restart());
  // The request comes under another name and is refused. So it doesn't count as a visit under the
  // new domain, and the trial ends with the former, empty value.
  EXPECT_EQ(test::Ask(running.Port, "GET /").Status, 403);
  endTrial();
  EXPECT_EQ(domain(), "");

  // The setting is written past the form, so the trial has to be proposed separately; the empty
  // string is what would come back.
  ASSERT_TRUE(panel.Wings.Storage.Settings.SetString("webDomain", "localhost"));
  ASSERT_TRUE(panel.Wings.Control.DomainTrial.Propose(""));
  ASSERT_TRUE(panel.Restart());
  // The login comes under the right name, which confirms the domain, so the end of the trial
  // leaves it alone.
  test::OpenPage{running};  // logs in
  endTrial();
  EXPECT_EQ(domain(), "localhost");
  // The wrong name is replaced before any restart, so it has never been in force. The domain ends
  // up as the one that was confirmed, and nobody has to visit again to keep it.
  save("localhots");
  save("localhost");
  ASSERT_TRUE(panel.Restart());
  endTrial();
  EXPECT_EQ(domain(), "localhost") << "it was saved under this name";
}

TEST_ON_BOTH_ENGINES(JobsTest);

// After a move, the core is installed beside a database whose rules need more than it brings.
class MissingListTest : public test::PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    auto variables = FreshVariables();
    const std::string binFolder = variables.at("TOLVI_BIN_FOLDER");
    standin.emplace(binFolder);
    // As this file exists, "geosite:typo" in a later test is a wrong name in a list at hand, not a
    // list that is still to come.
    ASSERT_TRUE(WriteFile(binFolder + "/geosite.dat", "\n\2cn"));
    // Has to be set before the panel starts, so that downloads go to the mirror of this test.
    variables["TOLVI_DOWNLOAD_HOST"] = mirror.Options().Host;
    panel = &StartPanel(variables);
    // An open proxy through the core, by which a test can send a request and see which outbound it
    // takes.
    panel->Post(
        "/inbounds/add",
        {{"protocol", "mixed"}, {"port", port}, {"enable", true}, {"settings", {{"auth", "noauth"}}}});
  }

  wiring::Wings& Wings() { return panel->Panel->Wings; }
  core::XrayService& Xray() { return Wings().Core.Xray; }
  // This is the config that the current process was given, not the saved template, so rules that
  // are held back don't appear. There must be a process.
  std::string Rules() { return Xray().CurrentProcess()->GetConfig()->RouterConfig.Text; }
  std::string LastTemplatePath() { return core::GetLastTemplatePath(panel->Environment); }

  // Starts the core with rules that need the list and lead everybody else by the outbound "abroad". Returns
  // whether that succeeds. The core has run with the template `ranBefore`.
  bool MoveWith(const std::string& list, const char* ranBefore) {
    json::value config = test::Json(Wings().Core.Template.GetXraySetting().value());
    json::array& outbounds = config.at("outbounds").as_array();
    // The core sends whatever matches no rule to the first outbound, so the place at the front
    // makes "abroad" the way for everybody else.
    outbounds.insert(outbounds.begin(), json::object{{"tag", "abroad"}, {"protocol", "freedom"}});
    const json::object rule{{"ip", json::array{list}}, {"outboundTag", "direct"}};
    // If this rule were simply dropped, its addresses would leave by "abroad" instead of "direct".
    config.at_pointer("/routing/rules").as_array().push_back(rule);
    EXPECT_TRUE(Wings().Storage.Settings.SetString("xrayTemplateConfig", CompactJson(config)));
    std::ignore = Xray().StopXray();
    // Written between the stop and the start, so that the start finds the template which the test
    // wants to have run before.
    EXPECT_TRUE(WriteFile(LastTemplatePath(), ranBefore, 0600));
    return Wings().Upkeep.InstalledCore.Restart().has_value();  // as after an install and an import
  }

  bool Succeeds(const std::string& path, const json::object& body) {
    return panel->Post(path, body).at("success").as_bool();
  }

  // Saves the template with another element in one of its lists.
  bool SaveWith(const char* list, const json::object& element) {
    // Begins with the saved template each time, so an element that was refused isn't in the next
    // attempt.
    json::value config = test::Json(Wings().Core.Template.GetXraySetting().value());
    config.at_pointer(list).as_array().push_back(element);
    return Succeeds("/xray/update", {{"xraySetting", CompactJson(config)}});
  }

  // Tries once and doesn't tell whether it worked. Callers look at the config that is held back.
  void Fetch() {
    api::Hub hub(Wings().Storage.Now);
    app::Panel& whole = *panel->Panel;
    wiring::Notify notify(whole.Wings, whole.Outbox, whole.TelegramMemory, whole.DiscordReport);
    for (const app::PeriodicJob& job : app::PeriodicJobs(whole, hub, notify))
      if (job.Name == "missing geofile") job.Run(Context());
  }

  // Returns the outbounds through which anything has come since the previous call. Waits for the first, as
  // the core counts a connection when it ends.
  std::set<std::string> Ways() {
    std::set<std::string> tags;
    // Each reading gives only what is new, so an outbound is reported once per use. If nothing
    // comes within 30 seconds, the set stays empty and the caller's comparison fails.
    for (const Context patience = Context().WithTimeout(30s); tags.empty() && !patience.Ended();) {
      const core::CoreTraffic news = Xray().GetXrayTraffic().value();
      // Only an outbound by which an answer has come back counts; one that merely sent something
      // doesn't.
      for (const core::Traffic& traffic : news.Tags)
        if (traffic.IsOutbound && traffic.Down > 0) tags.insert(traffic.Tag);
    }
    return tags;
  }

  test::Mirror mirror;
  const std::uint16_t port = test::FreePort();
  // Its folder is known only in `SetUp`, so it can't be made together with the other members.
  std::optional<test::StandinCore> standin;
  test::RunningPanel* panel = nullptr;
};

TEST_P(MissingListTest, UntilItIsFetchedEverybodyLeavesByTheOperatorsOwnWay) {
  EXPECT_TRUE(MoveWith("ext:geoip_IR.dat:ir", DefaultXrayTemplate));
  const std::string proxy = fmt::format("socks5://127.0.0.1:{}", port);
  // The mirror is just something to reach; what matters is that the request goes through the core.
  EXPECT_TRUE(net::HttpClient().Send({}, {.Url = mirror.Options().Host, .Proxy = proxy}));
  EXPECT_THAT(Ways(), testing::ElementsAre("abroad"));
  // From here on the panel's own downloads use this outbound, too, so the attempt below leaves a
  // trace there.
  EXPECT_TRUE(Succeeds("/setting/update", {{"panelOutbound", "abroad"}}));
  // The mirror has nothing yet, so the list remains missing. The traffic shows that the attempt
  // was made, and by which way.
  Fetch();
  EXPECT_THAT(Ways(), testing::ElementsAre("abroad"));
  EXPECT_THAT(Xray().GetHeldBackConfig(), testing::HasSubstr("geoip_IR.dat"));
  // The core runs without one rule, and that makeshift mustn't be noted as a template with which
  // it has run.
  EXPECT_EQ(ReadFile(LastTemplatePath()).value(), DefaultXrayTemplate);

  mirror.PublishGeofile("Chocolate4U/Iran-v2ray-rules", "geoip.dat", "\n\2ir");
  // Now the list is there: nothing is held back any more, and the running config has the rule.
  Fetch();
  EXPECT_EQ(Xray().GetHeldBackConfig(), "");
  EXPECT_THAT(Rules(), testing::HasSubstr("geoip_IR.dat"));
}

// Otherwise he couldn't mend the way by which it is to come.
TEST_P(MissingListTest, UntilItIsFetchedTheCoreFollowsItsOperator) {
  EXPECT_TRUE(MoveWith("ext:geoip_IR.dat:ir", DefaultXrayTemplate));
  const char* rules = "/routing/rules";
  // Waiting for one list is no excuse for other mistakes. No download would bring this name, and
  // the inbound below wants the port on which the panel itself listens.
  EXPECT_FALSE(SaveWith(rules, {{"domain", json::array{"geosite:typo"}}, {"outboundTag", "blocked"}}));
  EXPECT_FALSE(SaveWith("/inbounds", {{"tag", "own"}, {"protocol", "mixed"}, {"port", panel->Port}}));
  // A sound rule is taken and reaches the running config at once, although the list is still
  // missing.
  EXPECT_TRUE(SaveWith(rules, {{"port", "25"}, {"outboundTag", "blocked"}}));
  EXPECT_THAT(Rules(), testing::HasSubstr(R"("port":"25")"));
}

TEST_P(MissingListTest, OneThatNobodyCanFetchKeepsTheCoreDown) {
  // Nobody knows where to get this file, and no template has run before. Running without the rule
  // could last for ever, so the core stays down.
  EXPECT_FALSE(MoveWith("ext:mine.dat:ir", ""));
  EXPECT_FALSE(Xray().IsXrayRunning());
}

TEST_ON_BOTH_ENGINES(MissingListTest);

}  // namespace
