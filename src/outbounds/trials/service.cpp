#include "outbounds/trials/service.h"

#include <set>

#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "core/config/outbounds.h"
#include "outbounds/trials/tcp.h"

namespace outbounds {
namespace {

constexpr std::size_t mostOutbounds = 50;
constexpr int tcpTestsAtOnce = 8;
constexpr const char* defaultUrl = "https://www.gstatic.com/generate_204";

std::string modeOf(const std::string& mode) { return mode == "tcp" || mode == "real" ? mode : "http"; }

constexpr const char* mustBeStored = "Save it first: an AmneziaWG outbound is tested as it is stored";
constexpr const char* wouldInterrupt =
    "Not tested: that would stop an outbound in use for about 15 s, as the server knows both by one key";

void refuse(TestOutboundResult& trial, const char* needs, const char* reason) {
  trial.Needs = needs;
  trial.Error = reason;
}

// Why a core can't test the outbound, or "".
std::string obstacle(const json::object& outbound, const std::string& tag, std::set<std::string>& tags) {
  const std::string protocol = LowerAscii(FindText(outbound, "protocol"));
  if (tag.empty()) return "Outbound has no tag";
  if (protocol == "blackhole" || tag == "blocked") return "Blocked/blackhole outbound cannot be tested";
  if (protocol == "loopback") return "Loopback outbound cannot be tested";
  if (protocol == "freedom" || protocol == "dns") return "Direct/DNS outbound cannot be tested";
  return tags.insert(tag).second ? "" : "Duplicate outbound tag in batch: " + tag;
}

}  // namespace

TestOutboundResult OutboundTests::TestOutbound(const Context& context, const std::string& outbound,
                                               const TestRequest& request) {
  const auto parsed = ParseJson(outbound);
  if (!parsed)
    return {.Error = "Invalid outbound JSON: " + parsed.error().Text, .Mode = modeOf(request.Mode)};
  return test(context, {*parsed}, request).front();
}

Result<std::vector<TestOutboundResult>> OutboundTests::TestOutbounds(const Context& context,
                                                                     const std::string& outbounds,
                                                                     const TestRequest& request) {
  const auto list = TRY(Wrap(SplitJsonArray(outbounds), "invalid outbounds JSON"));
  if (list.size() > mostOutbounds) return Fail("too many outbounds in one request (max {})", mostOutbounds);
  std::vector<json::value> parsed;
  for (const std::string_view outbound : list) parsed.push_back(ParseJson(outbound).value_or(nullptr));
  return test(context, parsed, request);
}

std::vector<TestOutboundResult> OutboundTests::test(const Context& context,
                                                    const std::vector<json::value>& outbounds,
                                                    const TestRequest& request) {
  const std::string mode = modeOf(request.Mode);
  std::vector<TestOutboundResult> results(outbounds.size());
  std::vector<std::size_t> overTcp;
  json::array tested;
  std::vector<TestOutboundResult*> trials;
  std::set<std::string> tags;
  for (std::size_t i = 0; i < outbounds.size(); ++i) {
    const json::object* outbound = outbounds[i].if_object();
    if (!outbound) {
      results[i] = {.Error = "Invalid outbound JSON", .Mode = mode};
    } else if (mode == "tcp" && !IsOverUdp(*outbound)) {
      overTcp.push_back(i);
    } else {
      const std::string tag(FindText(*outbound, "tag"));
      results[i] = {
          .Tag = tag, .Error = obstacle(*outbound, tag, tags), .Mode = mode == "real" ? "real" : "http"};
      if (!results[i].Error.empty()) continue;
      tested.push_back(*outbound);
      trials.push_back(&results[i]);
    }
  }
  RunParallel(overTcp.size(), tcpTestsAtOnce, [&](std::size_t i) {
    results[overTcp[i]] = TestOverTcp(context, outbounds[overTcp[i]].get_object());
  });
  if (trials.empty()) return results;
  if (const auto done = runTrials(context, std::move(tested), trials, request); !done)
    for (TestOutboundResult* trial : trials) trial->Error = done.error().Text;
  return results;
}

Result<void> OutboundTests::runTrials(const Context& context, json::array tested, Trials trials,
                                      const TestRequest& request) {
  TrialOptions options{.Outbounds = std::move(tested),
                       .Url = request.Url.empty() ? defaultUrl : request.Url,
                       .TraceUrl = traceUrl_,
                       .Real = request.Mode == "real"};
  if (!request.AllOutbounds.empty()) {
    auto others = TRY(Wrap(ParseJson(request.AllOutbounds), "Invalid allOutbounds JSON"));
    if (!others.is_array()) return Fail("Invalid allOutbounds JSON: not an array");
    std::ranges::move(others.get_array(), std::back_inserter(options.Outbounds));
  }
  if (busy_.test_and_set()) return Fail("Another outbound test is already running, please wait");
  struct Finally {
    std::atomic_flag& Busy;
    ~Finally() { Busy.clear(); }
  };
  const Finally finally{busy_};

  std::vector<TestOutboundResult*> inOwnCore, inRunningCore;
  for (TestOutboundResult* trial : trials) {
    const json::value& outbound = *core::FindTag(options.Outbounds, trial->Tag);
    const TrialWay way = WayToTest(outbound, options.Outbounds, running_);
    if (way == TrialWay::RunningCore) inRunningCore.push_back(trial);
    else if (way == TrialWay::NotStored) refuse(*trial, "save", mustBeStored);
    else if (way == TrialWay::Interrupting && !request.MayInterrupt)
      refuse(*trial, "consent", wouldInterrupt);
    else inOwnCore.push_back(trial);
  }
  runInOwnCore(context, inOwnCore, options);
  runInRunningCore(context, inRunningCore, options);
  return {};
}

void OutboundTests::runInOwnCore(const Context& context, Trials trials, const TrialOptions& options) {
  if (trials.empty()) return;
  const auto together = RunTrials(context, sources_, trials, options);
  if (together) return;
  const bool isOneToBlame = trials.size() > 1 && together.error().Is(TrialCoreEnded);
  for (TestOutboundResult* const& trial : trials) {
    const auto alone = isOneToBlame ? RunTrials(context, sources_, {&trial, 1}, options) : together;
    if (!alone) trial->Error = alone.error().Text;
  }
}

void OutboundTests::runInRunningCore(const Context& context, Trials trials, const TrialOptions& options) {
  RunParallel(trials.size(), ProbesAtOnce, [&](std::size_t i) {
    TestOutboundResult& result = *trials[i];
    running_.WithProxy(result.Tag, [&](const std::string& proxy) {
      if (proxy.empty()) result.Error = "The core can't be asked now";
      else Probe(context, proxy, options, result);
    });
  });
}

}  // namespace outbounds
