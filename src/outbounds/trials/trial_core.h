// Tests outbounds end to end: a core of its own gives each a SOCKS inbound on loopback, through which a page
// is fetched. The panel's core is not touched.
#pragma once

#include "base/process/environment.h"
#include "base/threads/context.h"
#include "core/assembly/amneziawg_outbounds.h"
#include "outbounds/trials/result.h"

namespace outbounds {

// The results to fill in, one for each outbound under test. They have its tag and the mode already.
using Trials = std::span<TestOutboundResult* const>;

struct TrialSources {
  const ::Environment& Environment;
  core::ServerAccess Servers{};  // through which AmneziaWG outbounds lead
};

struct TrialOptions {
  // Those under test, and then others that they may send their connections through. Of several with one tag,
  // the first counts.
  json::array Outbounds;

  // The page to fetch. Every answer is a success.
  std::string Url;

  // See ProbeEgressTrace.
  std::string TraceUrl;

  // Measures the first request, in place of one on an open connection, and asks for no egress.
  bool Real = false;
};

inline constexpr int ProbesAtOnce = 16;

// Fetches the page through a SOCKS proxy, and fills in the result.
void Probe(const Context& context, const std::string& proxy, const TrialOptions& options,
           TestOutboundResult& result);

// The core has refused its configuration or crashed, which may be the fault of a single outbound.
inline constexpr ErrorKind TrialCoreEnded;

// Fills in the results of all trials, or fails and fills in none. Ends the core in any case, which also dies
// with the panel.
Result<void> RunTrials(const Context& context, const TrialSources& sources, Trials trials,
                       const TrialOptions& options);

}  // namespace outbounds
