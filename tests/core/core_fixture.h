// A fixture with an XrayService and a stand-in core. The stored configuration is kept in the fixture instead
// of a database:
//
//   TEST_F(SomethingTest, ...) {
//     Start();
//     Edit([](core::Config& config) { config.InboundConfigs.push_back(Vless("in-1", {"a"})); });
//     ASSERT_TRUE(xray.RestartXray(core::Force::No));
//     EXPECT_THAT(standin.Calls(), ElementsAre("AddInbound in-1"));
//   }
#pragma once

#include <gmock/gmock.h>

#include "core/service.h"
#include "support/ports.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"

namespace test {

// A configuration with its API, metrics and two outbounds, and no inbound for clients.
core::Config EmptyConfig();

// The inbound "in-3" has the id 3.
core::InboundConfig Vless(const std::string& tag, const std::vector<std::string>& emails,
                          std::int64_t port = FreePort());

class CoreTest : public testing::Test {
 protected:
  CoreTest();

  // Starts the core, and clears the calls recorded so far.
  void Start();

  // Stops the process until SIGCONT. Its threads might still answer for a moment after a mere SIGSTOP.
  static void Freeze(int id);

  core::Config Stored() const;
  void Store(core::Config config);
  template <class Change>
  void Edit(Change change) {
    core::Config config = Stored();
    change(config);
    Store(std::move(config));
  }

  const TemporaryFolder folder;
  StandinCore standin{folder / "bin"};
  const Environment environment{{{"TOLVI_BIN_FOLDER", folder / "bin"}, {"TOLVI_LOG_FOLDER", folder / "log"}}};
  const std::unique_ptr<core::Loader> loader = core::Loader::Create(environment);
  core::People people;  // whom the panel knows
  std::function<void()> whileAChangeIsPrepared;  // runs once
  std::function<void()> beforeACoreStarts = [] {};
  std::atomic<bool> restartOnClientDisable = true;
  std::string whyItCrashed;  // the latest time
  std::atomic<int> crashes = 0;
  std::atomic<bool> isMemoryShort = false;
  std::vector<std::string> told;  // what clients did to others
  std::atomic<bool> isDatabaseAway = false;

 private:
  mutable std::mutex mutex_;
  core::Config stored_ = EmptyConfig();

 protected:
  core::XrayService xray;
};

}  // namespace test
