#include "outbounds/trials/trial_core.h"

#include "base/threads/parallel.h"
#include "base/time/duration.h"
#include "core/assembly/outbound_config.h"
#include "core/config/outbounds.h"
#include "core/program/executable.h"
#include "core/program/process.h"
#include "net/dial.h"
#include "net/http_client.h"
#include "net/listen_trial.h"
#include "outbounds/trials/egress.h"
#include "outbounds/trials/in_use.h"

namespace outbounds {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr std::chrono::seconds startTime(10);
constexpr std::chrono::seconds probeTime(10);
constexpr milliseconds crashTime(200);

// Returns those under test and what they need. Another one might be refused, and then none would run.
json::array outboundsOf(const TrialSources& sources, Trials trials, const json::array& all) {
  std::vector<const json::value*> needed;
  for (const TestOutboundResult* trial : trials)
    for (const json::value* one : ChainOf(*core::FindTag(all, trial->Tag), all))
      if (!std::ranges::count(needed, one)) needed.push_back(one);
  json::array outbounds;
  for (const json::value* outbound : needed) {
    if (!core::IsAmneziaWGOutbound(*outbound)) outbounds.push_back(core::OutboundForCore(*outbound));
    else if (auto bridge = core::BuildSocksBridge(*outbound, sources.Servers))
      outbounds.push_back(*std::move(bridge));
  }
  return outbounds;
}

core::Config configOf(json::array outbounds, Trials trials, const std::vector<net::ReservedPort>& ports) {
  core::Config config{.LogConfig = {R"({"loglevel":"warning","access":"none","error":"","dnsLog":false})"},
                      .OutboundConfigs = {CompactJson(std::move(outbounds))},
                      .Policy = {"{}"},
                      .Stats = {"{}"}};
  json::array rules;
  for (std::size_t i = 0; i < trials.size(); ++i) {
    const std::string tag = fmt::format("test-in-{}", i);
    config.InboundConfigs.push_back({.Listen = {R"("127.0.0.1")"},
                                     .Port = ports[i].Number(),
                                     .Protocol = "socks",
                                     .Settings = {R"({"auth":"noauth","udp":false})"},
                                     .Tag = tag});
    rules.push_back({{"type", "field"}, {"inboundTag", json::array{tag}}, {"outboundTag", trials[i]->Tag}});
  }
  config.RouterConfig.Text = CompactJson({{"domainStrategy", "AsIs"}, {"rules", std::move(rules)}});
  return config;
}

std::string lastWords(const core::Process& process) { return "Xray process exited: " + process.GetResult(); }

Result<void> awaitInbounds(const Context& caller, const core::Process& process,
                           const std::vector<net::ReservedPort>& ports) {
  const Context context = caller.WithTimeout(startTime);
  for (const net::ReservedPort& port : ports) {
    const auto number = static_cast<std::uint16_t>(port.Number());
    while (!net::Dial(context.WithTimeout(100ms), "127.0.0.1", number, net::Reach::Private)) {
      if (!process.IsRunning()) return FailAs(TrialCoreEnded, "{}", lastWords(process));
      if (context.Sleep(50ms)) continue;
      TRY(caller.Check());
      return Fail("Xray failed to open test inbounds: port {} not ready after {}", number,
                  FormatDuration(startTime));
    }
  }
  return {};
}

std::int64_t wholeMs(std::chrono::microseconds time) {
  return std::max<std::int64_t>(std::chrono::duration_cast<milliseconds>(time).count(), 1);
}

}  // namespace

void Probe(const Context& context, const std::string& proxy, const TrialOptions& options,
           TestOutboundResult& result) {
  const net::HttpClient http;  // for connections that nobody else has opened
  const net::Request request{.Url = options.Url,
                             .Proxy = proxy,
                             .Redirects = 0,
                             .Time = probeTime,
                             .BodyLimit = 256 << 10,
                             .LongBody = net::Request::IsCut};
  const auto cold = http.Send(context, request);
  if (!cold) {
    result.Error = cold.error().Text;
    return;
  }
  result.Success = true;
  result.HTTPStatus = cold->Status;
  if (cold->Connecting) result.ConnectMs = wholeMs(*cold->Connecting);
  if (cold->TlsHandshake) result.TLSMs = wholeMs(*cold->TlsHandshake);
  result.TTFBMs = result.Delay = wholeMs(cold->FirstByte);
  if (options.Real) return;
  if (const auto warm = http.Send(context, request)) result.Delay = wholeMs(warm->FirstByte);
  result.Egress = ProbeEgressTrace(context, proxy, options.TraceUrl);
}

Result<void> RunTrials(const Context& context, const TrialSources& sources, Trials trials,
                       const TrialOptions& options) {
  TRY(context.Check());
  std::vector<net::ReservedPort> ports;
  for (std::size_t i = 0; i < trials.size(); ++i) {
    auto port = TRY(Wrap(net::ReservedPort::Take(), "Failed to reserve test ports"));
    ports.push_back(std::move(port));
  }
  if (!core::IsInstalled(sources.Environment))
    return Fail("Failed to start test xray instance: {}: no such file or directory",
                core::GetBinaryPath(sources.Environment));
  const auto folder =
      TRY(Wrap(core::NewTrialFolder(sources.Environment), "Failed to create test config path"));
  core::Process process(sources.Environment,
                        configOf(outboundsOf(sources, trials, options.Outbounds), trials, ports), {},
                        folder.Path() + "/outbounds.json");
  if (auto started = process.Start(); !started) {
    started.error().Kinds.push_back(&TrialCoreEnded);
    return Wrap(std::move(started).error(), "Failed to start test xray instance");
  }
  TRY(awaitInbounds(context, process, ports));

  RunParallel(trials.size(), ProbesAtOnce, [&](std::size_t i) {
    const std::string proxy = fmt::format("socks5://127.0.0.1:{}", ports[i].Number());
    Probe(context, proxy, options, *trials[i]);
  });
  const auto works = [](const TestOutboundResult* trial) { return trial->Success; };
  // A crash breaks the connections a moment before the process is gone.
  if (std::ranges::all_of(trials, works) || !process.WaitForEnd(crashTime)) return {};
  for (TestOutboundResult* trial : trials)
    if (!works(trial)) trial->Error = lastWords(process);
  return {};
}

}  // namespace outbounds
