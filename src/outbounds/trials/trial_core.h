// Tests outbounds end to end: a core of its own gives each a SOCKS inbound on loopback, through which a page
// is fetched. The panel's core is not touched.
#pragma once

#include "base/context.h"
#include "base/environment.h"
#include "core/assembly/relays.h"
#include "outbounds/trials/result.h"

namespace outbounds {

// An outbound under test. Its result has the tag and mode already.
struct Trial {
  json::object Outbound;  // its tag is not empty, and no other trial has it
  TestOutboundResult* Result = nullptr;
};

struct TrialSources {
  const ::Environment& Environment;
  core::ProtocolServers Servers{};  // through which AmneziaWG outbounds lead
};

struct TrialOptions {
  // Outbounds that those under test may refer to. One with the tag of a trial is tested in its place.
  json::array Others;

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
Result<void> RunTrials(const Context& context, const TrialSources& sources, std::span<const Trial> trials,
                       const TrialOptions& options);

}  // namespace outbounds
