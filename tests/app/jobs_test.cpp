#include "app/jobs.h"

#include <filesystem>

#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "base/logger.h"
#include "web/hub.h"
#include "wiring/notify.h"

namespace {

class JobsTest : public test::PanelTest {};

TEST_P(JobsTest, APanelWithoutACoreHasItsFolderReadyAndWaitsQuietly) {
  const auto variables = FreshVariables();
  app::Panel& panel = *StartPanel(variables).Panel;
  EXPECT_TRUE(std::filesystem::is_directory(variables.at("TOLVI_BIN_FOLDER")));

  web::Hub hub(panel.Wings.Storage.Now);
  wiring::Notify notify(panel.Wings, panel.Languages, panel.TelegramMemory);
  const auto runJobs = [&] {
    panel.Wings.Core.Xray.MayLack("an inbound");
    for (const app::PeriodicJob& job : app::PeriodicJobs(panel, hub, notify)) job.Run(Context());
  };
  runJobs();
  logger::Debug("from here on");
  runJobs();
  EXPECT_THAT(logger::GetLogs(1, "debug").at(0), testing::HasSubstr("from here on"));
}

TEST_ON_BOTH_ENGINES(JobsTest);

}  // namespace
