// 5,000 clients who leave an inbound of the running core and come back: told to it together, beside one by
// one. Asks the real core that TEST_REAL_CORE names, or else the tests' stand-in.
#include <cstdlib>
#include <filesystem>

#include "core/program/executable.h"
#include "core/service.h"
#include "support/ports.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"
#include "table.h"

namespace {

// Times two ways to move the same accounts into a running core and out again. measure() puts a
// program for the core in a temporary folder, starts the service on it and prepares two lists, one
// that adds the clients and one that removes them. The two lambdas at the end send these lists as
// a whole or change by change. Both work on the same core, so a run has to remove what it added
// before the next begins.
constexpr int clients = 5'000;

// The "in" inbound starts with an empty client list, so its accounts come from the measured calls
// alone. Its InboundID of 1 and its protocol are what those calls pass to name it.
core::Config withOneInbound() {
  core::Config config;
  config.API = {R"({"services":["HandlerService","RoutingService"],"tag":"api"})"};
  config.RouterConfig = {R"({"rules":[{"inboundTag":["api"],"outboundTag":"api"}]})"};
  config.OutboundConfigs = {R"([{"protocol":"freedom","tag":"direct"}])"};
  config.InboundConfigs = {{.Listen = {R"("127.0.0.1")"},
                            .Port = test::FreePort(),
                            .Protocol = "tunnel",
                            .Settings = {R"({"rewriteAddress":"127.0.0.1"})"},
                            .Tag = "api"},
                           {.Listen = {R"("127.0.0.1")"},
                            .Port = test::FreePort(),
                            .Protocol = "vless",
                            .Settings = {R"({"clients":[],"decryption":"none"})"},
                            .Tag = "in",
                            .InboundID = 1}};
  return config;
}

int measure() {
  const test::TemporaryFolder folder;
  const test::StandinCore standin(folder.Path());
  if (const char* real = std::getenv("TEST_REAL_CORE")) {
    const std::string program = folder.Path() + "/" + core::GetBinaryName();
    // copy_file without options fails if its target exists, so the file under the core's name goes
    // first.
    std::filesystem::remove(program);
    std::filesystem::copy_file(real, program);
  }
  const Environment environment{{{"TOLVI_BIN_FOLDER", folder.Path()}, {"TOLVI_LOG_FOLDER", folder.Path()}}};
  const std::unique_ptr<core::Loader> loader = core::Loader::Create(environment);
  const core::Config config = withOneInbound();
  // GetXrayConfig captures the configuration by reference. It is declared before the service and
  // so outlives it.
  core::XrayService xray(environment, *loader,
                         {.GetXrayConfig = [&]() -> Result<core::Config> { return config; },
                          .RestartXrayOnClientDisable = []() -> Result<bool> { return false; },
                          .Crashed = {}});
  if (const auto started = xray.RestartXray(core::Force::Yes); !started)
    return fmt::print("{}\n", started.error().Text), 1;

  std::vector<core::AccountChange> come, go;
  for (int i = 0; i < clients; ++i) {
    const std::string email = fmt::format("client-{}@example.org", i);
    // The padding keeps the form of a UUID: client 42 gets 00000042-0000-4000-8000-000000000000.
    come.push_back({.Next = json::object{{"email", email},
                                         {"id", fmt::format("{:08d}-0000-4000-8000-000000000000", i)}}});
    go.push_back({.Gone = email});
  }
  const auto together = [&] {
    std::size_t done = 0;
    for (const auto& changes : {come, go})
      done += static_cast<std::size_t>(
          std::ranges::count_if(xray.Live().ChangeUsers("vless", 1, changes), &Result<void>::has_value));
    // 5,000 additions and 5,000 removals must succeed. A run with refusals throws, as its time
    // would say nothing.
    if (done != 2 * clients) throw std::runtime_error("the core refuses clients");
    return done;
  };
  const auto oneByOne = [&] {
    std::size_t done = 0;
    for (const core::AccountChange& change : come)
      done += xray.Live().AddUser("vless", 1, *change.Next).has_value();
    for (const core::AccountChange& change : go) done += xray.Live().RemoveUser(1, change.Gone).has_value();
    return done;
  };
  return bench::UsuallyAtMost("5,000 clients told to the core together, beside one by one", 0.5, together,
                              oneByOne)
             ? 0
             : 1;
}

}  // namespace

int main() { return bench::OnAWorker(measure); }
