// Asks a public page how it sees the traffic of a proxy: with which addresses, and from which country.
#pragma once

#include "base/threads/context.h"
#include "outbounds/trials/result.h"

namespace outbounds {

inline constexpr const char* DefaultTraceUrl = "https://cloudflare.com/cdn-cgi/trace";

// `proxy` is as in net::Request. Asks over IPv4 and IPv6 at once, and takes about 6 s at most. Returns
// nullopt if no answer comes.
std::optional<TestEgressResult> ProbeEgressTrace(const Context& context, const std::string& proxy,
                                                 const std::string& url);

// Adds an answer of the page, "key=value" in each line, to what others have told.
void ApplyEgressTrace(TestEgressResult& result, const std::string& answer);

}  // namespace outbounds
