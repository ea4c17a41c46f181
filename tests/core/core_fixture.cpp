/*
 * Sets up an XrayService whose surroundings are fields of the fixture. The constructor passes the
 * service callbacks that read the stored configuration, the known people and a few flags, so a
 * test changes the world by changing a field, and the service sees it at its next call. What the
 * service reports comes back the same way, in told, crashes and whyItCrashed.
 */
#include "core/core_fixture.h"

#include <csignal>

#include <sys/wait.h>

#include "base/text/text.h"

namespace test {

core::Config EmptyConfig() {
  core::Config config;
  config.LogConfig = {R"({"loglevel":"warning"})"};
  config.API = {R"({"services":["HandlerService","StatsService","RoutingService"],"tag":"api"})"};
  // Listen holds JSON, hence the inner quotes. The tag "api" has to be the same here, in API and
  // in the routing rule, which sends what arrives at this inbound to the API.
  config.InboundConfigs.push_back({.Listen = {"\"127.0.0.1\""},
                                   .Port = FreePort(),
                                   .Protocol = "tunnel",
                                   .Settings = {R"({"rewriteAddress":"127.0.0.1"})"},
                                   .Tag = "api"});
  config.OutboundConfigs = {
      R"([{"protocol":"freedom","tag":"direct"},{"protocol":"blackhole","tag":"blocked"}])"};
  config.RouterConfig = {R"({"rules":[{"inboundTag":["api"],"outboundTag":"api","type":"field"}]})"};
  config.Policy = {
      R"({"levels":{"0":{"statsUserUplink":true,"statsUserDownlink":true,"statsUserOnline":true}}})"};
  config.Stats = {"{}"};
  // Doubled braces are how fmt writes a single one.
  config.Metrics = {fmt::format(R"({{"listen":"127.0.0.1:{}"}})", FreePort())};
  config.Template = "{}";
  return config;
}

// The clients share one id and differ only by email. A tag without "in-", or with no number after
// it, gives the InboundID 0.
core::InboundConfig Vless(const std::string& tag, const std::vector<std::string>& emails, std::int64_t port) {
  json::array clients;
  for (const std::string& email : emails)
    clients.push_back({{"email", email}, {"id", "d342d11e-d424-4583-b36e-524ab1f0afa4"}});
  return {.Listen = {"\"127.0.0.1\""},
          .Port = port,
          .Protocol = "vless",
          .Settings = {CompactJson({{"clients", clients}, {"decryption", "none"}})},
          .Tag = tag,
          .InboundID = tag.starts_with("in-") ? ParseInteger(tag.substr(3)).value_or(0) : 0};
}

// The callbacks capture this, which works because xray is the last member declared: the fields
// they use are built before it and destroyed after it.
CoreTest::CoreTest()
    : xray(environment, *loader,
           {.GetXrayConfig = [this]() -> Result<core::Config> {
              if (isDatabaseAway) return Fail("the database is away");
              return Stored();
            },
            .FindPeople = [this](const std::vector<std::string>& emails) -> Result<core::People> {
              // The hook is emptied before it runs, so it can't run again even if it leads to
              // another search for people.
              if (const auto act = std::exchange(whileAChangeIsPrepared, nullptr)) act();
              core::People found;
              // Unknown emails are left out of the result and are no error.
              for (const std::string& email : emails)
                if (const auto row = people.find(email); row != people.end()) found.insert(*row);
              return found;
            },
            .RestartXrayOnClientDisable = [this]() -> Result<bool> { return restartOnClientDisable.load(); },
            .Tell = [this](auto& email, auto& what) { told.push_back(email + ": " + what); },
            .GetMemory = [this] { return std::pair<std::int64_t, std::int64_t>(isMemoryShort, 1); },
            .Starting = [this] { beforeACoreStarts(); },
            .Crashed =
                [this](const Error& error) {
                  // The text is set before the count goes up, so a test that waits for the first
                  // crash finds the reason already there.
                  whyItCrashed = error.Text;
                  ++crashes;
                }}) {}

void CoreTest::Start() {
  const Result<void> started = xray.RestartXray(core::Force::Yes);
  ASSERT_TRUE(started) << started.error().Text;
  standin.Calls();
}

// The process must be a child of this one, or waitid fails. WNOWAIT leaves its state to be
// collected by a later wait.
void CoreTest::Freeze(int id) {
  kill(id, SIGSTOP);
  siginfo_t state;
  ASSERT_EQ(waitid(P_PID, id, &state, WSTOPPED | WNOWAIT), 0);
}

core::Config CoreTest::Stored() const {
  std::lock_guard lock(mutex_);
  return stored_;
}

void CoreTest::Store(core::Config config) {
  std::lock_guard lock(mutex_);
  stored_ = std::move(config);
}

}  // namespace test
