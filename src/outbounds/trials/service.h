// Tests outbounds for the pages, before or after they are saved. Thread-safe.
#pragma once

#include <atomic>

#include "outbounds/trials/egress.h"
#include "outbounds/trials/in_use.h"
#include "outbounds/trials/trial_core.h"

namespace outbounds {

struct TestRequest {
  std::string Mode;  // "tcp", "real", or anything else for "http"
  std::string Url;  // of the page that is fetched; see TrialOptions
  std::string AllOutbounds;  // a JSON array of outbounds that those under test may dial through, or ""
  bool MayInterrupt = false;  // tests also what cuts others meanwhile; see TrialWay
};

class OutboundTests {
 public:
  explicit OutboundTests(TrialSources sources, std::string traceUrl = DefaultTraceUrl,
                         RunningOutbounds running = {})
      : sources_(std::move(sources)), traceUrl_(std::move(traceUrl)), running_(std::move(running)) {}

  // Tests one outbound, given as JSON. Whatever fails is told by the result.
  TestOutboundResult TestOutbound(const Context& context, const std::string& outbound,
                                  const TestRequest& request);

  // Tests up to 50 outbounds, given as a JSON array, and returns their results in the same order. Those that
  // need a core are refused while others are being tested with one. May take some minutes if one of them
  // crashes the core, as each is then tested alone.
  Result<std::vector<TestOutboundResult>> TestOutbounds(const Context& context, const std::string& outbounds,
                                                        const TestRequest& request);

 private:
  std::vector<TestOutboundResult> test(const Context& context, const std::vector<json::value>& outbounds,
                                       const TestRequest& request);
  Result<void> runTrials(const Context& context, json::array tested, Trials trials,
                         const TestRequest& request);
  void runInOwnCore(const Context& context, Trials trials, const TrialOptions& options);
  void runInRunningCore(const Context& context, Trials trials, const TrialOptions& options);

  const TrialSources sources_;
  const std::string traceUrl_;
  const RunningOutbounds running_;
  std::atomic_flag busy_;
};

}  // namespace outbounds
