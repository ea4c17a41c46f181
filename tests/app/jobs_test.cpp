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

class JobsTest : public test::PanelTest {};

TEST_P(JobsTest, APanelWithoutACoreHasItsFolderReadyAndWaitsQuietly) {
  const auto variables = FreshVariables();
  app::Panel& panel = *StartPanel(variables).Panel;
  EXPECT_TRUE(std::filesystem::is_directory(variables.at("TOLVI_BIN_FOLDER")));

  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  const auto runJobs = [&] {
    panel.Wings.Core.Xray.MayLack("an inbound");
    for (const app::PeriodicJob& job : app::PeriodicJobs(panel, hub, notify)) job.Run(Context());
  };
  runJobs();
  logger::Debug("from here on");
  runJobs();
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
  panel.Wings.Core.Xray.PayDebts();
  for (const std::string& line : logger::GetLogs(10'000, "debug")) {
    if (line.contains("from here on")) break;
    EXPECT_THAT(line, testing::Not(testing::HasSubstr("the core may lack")));
  }
}

// After a move, the core is installed beside a database whose rules need more than it brings.
TEST_P(JobsTest, UntilAMissingListIsFetchedEverybodyLeavesByTheOperatorsOwnWay) {
  test::Mirror mirror;
  auto variables = FreshVariables();
  const test::StandinCore core(variables.at("TOLVI_BIN_FOLDER"));
  ASSERT_TRUE(WriteFile(variables.at("TOLVI_BIN_FOLDER") + "/geosite.dat", "\n\2cn"));
  variables["TOLVI_DOWNLOAD_HOST"] = mirror.Options().Host;
  test::RunningPanel& running = StartPanel(variables);
  app::Panel& panel = *running.Panel;
  core::XrayService& xray = panel.Wings.Core.Xray;
  const std::uint16_t port = test::FreePort();
  running.Post("/inbounds/add",
               {{"protocol", "mixed"}, {"port", port}, {"enable", true}, {"settings", {{"auth", "noauth"}}}});
  const std::string lastTemplate = core::GetLastTemplatePath(panel.Wings.Storage.Environment);
  const auto moveWith = [&](const std::string& list, const char* ranBefore) -> bool {
    json::value config = test::Json(DefaultXrayTemplate);
    config.at("metrics").at("listen") = fmt::format("127.0.0.1:{}", test::FreePort());
    json::array& outbounds = config.at("outbounds").as_array();
    outbounds.insert(outbounds.begin(), json::object{{"tag", "abroad"}, {"protocol", "freedom"}});
    config.at_pointer("/routing/rules")
        .as_array()
        .push_back({{"type", "field"}, {"ip", json::array{list}}, {"outboundTag", "direct"}});
    EXPECT_TRUE(panel.Wings.Storage.Settings.SetString("xrayTemplateConfig", CompactJson(config)));
    std::ignore = xray.StopXray();
    EXPECT_TRUE(WriteFile(lastTemplate, ranBefore, 0600));
    return panel.Wings.Upkeep.InstalledCore.Restart().has_value();  // as after an install and an import
  };
  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  const auto fetch = [&] {
    for (const app::PeriodicJob& job : app::PeriodicJobs(panel, hub, notify))
      if (job.Name == "missing geofile") job.Run(Context());
  };
  const auto waysSinceTheLastTime = [&] {
    const core::CoreTraffic news = xray.GetXrayTraffic().value();
    std::set<std::string> tags;
    for (const core::Traffic& traffic : news.Tags)
      if (traffic.IsOutbound && traffic.Down > 0) tags.insert(traffic.Tag);
    return tags;
  };

  EXPECT_FALSE(moveWith("ext:mine.dat:ir", ""));  // which nobody can fetch
  EXPECT_FALSE(xray.IsXrayRunning());
  EXPECT_TRUE(moveWith("ext:geoip_IR.dat:ir", DefaultXrayTemplate));
  EXPECT_TRUE(xray.IsXrayRunning());
  const std::string proxy = fmt::format("socks5://127.0.0.1:{}", port);
  EXPECT_TRUE(net::HttpClient().Send({}, {.Url = mirror.Options().Host, .Proxy = proxy}));
  EXPECT_THAT(waysSinceTheLastTime(), testing::ElementsAre("abroad"));
  // The list may never come if the core doesn't follow its operator until then.
  EXPECT_TRUE(running.Post("/setting/update", {{"panelOutbound", "abroad"}}).at("success").as_bool());
  fetch();
  EXPECT_THAT(waysSinceTheLastTime(), testing::ElementsAre("abroad"));
  const auto saveWith = [&](const char* list, const json::object& item) {
    json::value config = test::Json(panel.Wings.Core.Template.GetXraySetting().value());
    config.at_pointer(list).as_array().push_back(item);
    return running.Post("/xray/update", {{"xraySetting", CompactJson(config)}}).at("success").as_bool();
  };
  const char* rules = "/routing/rules";
  EXPECT_FALSE(saveWith(rules, {{"domain", json::array{"geosite:typo"}}, {"outboundTag", "blocked"}}));
  EXPECT_FALSE(saveWith("/inbounds", {{"tag", "own"}, {"protocol", "mixed"}, {"port", running.Port}}));
  EXPECT_TRUE(saveWith(rules, {{"port", "25"}, {"outboundTag", "blocked"}}));
  EXPECT_THAT(xray.CurrentProcess()->GetConfig()->RouterConfig.Text, testing::HasSubstr(R"("port":"25")"));
  EXPECT_THAT(xray.GetHeldBackConfig(), testing::HasSubstr("geoip_IR.dat"));
  EXPECT_EQ(ReadFile(lastTemplate).value(), DefaultXrayTemplate);
  mirror.PublishGeofile("Chocolate4U/Iran-v2ray-rules", "geoip.dat", "\n\2ir");
  fetch();
  EXPECT_EQ(xray.GetHeldBackConfig(), "");
  EXPECT_THAT(xray.CurrentProcess()->GetConfig()->RouterConfig.Text, testing::HasSubstr("geoip_IR.dat"));
}

TEST_P(JobsTest, AScheduleThatNobodyCanReadIsNotSaved) {
  test::RunningPanel& running = StartPanel();
  app::Panel& panel = *running.Panel;
  api::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Outbox, panel.TelegramMemory, panel.DiscordReport);
  for (const app::PeriodicJob& job : app::PeriodicJobs(panel, hub, notify)) {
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
    if (job.Schedule.empty()) continue;
    const auto schedule = ParseSchedule(job.Schedule).value();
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
  EXPECT_EQ(test::Ask(running.Port, "GET /").Status, 403);
  endTrial();
  EXPECT_EQ(domain(), "");

  ASSERT_TRUE(panel.Wings.Storage.Settings.SetString("webDomain", "localhost"));
  ASSERT_TRUE(panel.Wings.Control.DomainTrial.Propose(""));
  ASSERT_TRUE(panel.Restart());
  test::OpenPage{running};  // logs in
  endTrial();
  EXPECT_EQ(domain(), "localhost");
  save("localhots");
  save("localhost");
  ASSERT_TRUE(panel.Restart());
  endTrial();
  EXPECT_EQ(domain(), "localhost") << "it was saved under this name";
}

TEST_ON_BOTH_ENGINES(JobsTest);

}  // namespace
