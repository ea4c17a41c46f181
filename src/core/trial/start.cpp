/*
 * Judges inbounds by running a real core on a configuration made for the trial, which it reads
 * from its standard input. TryStart first turns down sockets in use, then takes a port for the
 * trial's own API and hands the written configuration to run. There the core passes if it is still
 * running once AwaitAnswer returns; if it has exited, its output or its exit is the reason.
 */
#include "core/trial/start.h"

#include "base/text/text.h"
#include "core/config/socket_files.h"
#include "core/program/executable.h"
#include "net/listen_trial.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr auto startTime = 5s;

// The API answers only once all inbounds listen.
Config withOwnApi(const Config& config, std::span<const InboundConfig> inbounds, std::int64_t apiPort) {
  // The inbound, the rule and the API section belong together through the tag "api". The blackhole
  // is the only outbound, so whatever enters elsewhere is dropped.
  Config trial{.LogConfig = {R"({"loglevel":"none"})"},
               .RouterConfig = {R"({"rules":[{"inboundTag":["api"],"outboundTag":"api"}]})"},
               .InboundConfigs = {{.Listen = {R"("127.0.0.1")"},
                                   .Port = apiPort,
                                   .Protocol = "tunnel",
                                   .Settings = {R"({"rewriteAddress":"127.0.0.1"})"},
                                   .Tag = "api"}},
               .OutboundConfigs = {R"([{"protocol":"blackhole"}])"},
               .API = {R"({"services":["StatsService"],"tag":"api"})"},
               .Stats = {"{}"},
               .FakeDNS = config.FakeDNS,
               .Env = config.Env};
  // The trial has its own inbound "api", and a second one with that tag would clash with it.
  std::ranges::copy_if(inbounds, std::back_inserter(trial.InboundConfigs),
                       [](const InboundConfig& inbound) { return inbound.Tag != "api"; });
  return trial;
}

Result<void> run(const Environment& environment, std::string config, CoreApi& api) {
  std::string words;
  const auto hear = [&](std::string_view line) {
    // The first such line is kept. The way the process ended is used only if there was none.
    if (words.empty() && (line.starts_with("Failed to start: ") || line.starts_with("panic: "))) words = line;
  };
  const auto ended = [&](const Finished& finished) {
    if (words.empty()) words = finished.Describe();
  };
  Command command = CoreCommand(environment, {"-c", "stdin:"});
  command.Input = std::move(config);
  auto child = TRY(ChildProcess::Start(command, {.Line = hear, .Ended = ended}));
  AwaitAnswer(api, [&] { return child->Running(); });
  // A core that runs but hasn't answered within the time passes too.
  if (child->Running()) return {};
  child.reset();  // waits for the callbacks
  return Fail("{}", words);
}

}  // namespace

Result<void> TryStart(const Environment& environment, const Config& config,
                      std::span<const InboundConfig> inbounds) {
  // The core would wait for such a socket without end.
  for (const InboundConfig& inbound : inbounds)
    if (const std::string path = SocketPathOf(inbound); IsSocketInUse(path))
      return Fail("can't bind {}: address already in use", path);

  const net::ReservedPort apiPort = TRY(net::ReservedPort::Take());
  const auto api = TRY(CoreApi::Connect(apiPort.Number()));
  const Config trial = withOwnApi(config, inbounds, apiPort.Number());
  std::string text = TRY(WriteConfig(trial));
  // Sockets in use have been turned down above, and a configuration that can't be written returns
  // before any file is touched. The second removal clears what the trial leaves behind, also after
  // a failed start, which is why the result is kept until then.
  RemoveStaleSockets(trial);
  const Result<void> started = run(environment, std::move(text), *api);
  RemoveStaleSockets(trial);
  return started;
}

void AwaitAnswer(CoreApi& api, const std::function<bool()>& isRunning) {
  const auto deadline = std::chrono::steady_clock::now() + startTime;
  // The short waits let an exit be noticed between them instead of after the full time. The caller
  // isn't told why the wait ended, so run asks again whether the child is running.
  while (isRunning() && std::chrono::steady_clock::now() < deadline)
    if (api.WaitUntilReady(50ms)) return;
}

}  // namespace core
