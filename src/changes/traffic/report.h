// The report of the core's traffic to a URL of the operator's.
#pragma once

#include "core/readings/traffic.h"
#include "net/http_client.h"
#include "store/panel/settings.h"

namespace changes {

// Returns the request that posts `traffic` to `url`.
net::Request TrafficReportRequest(std::string url, const core::CoreTraffic& traffic);

// Sends the report if the settings ask for it and there is anything to list. Waits up to 3 s, refuses private
// addresses and ignores the response. A failure is logged, and that traffic is not reported again.
void ReportTraffic(const Context& context, const net::HttpClient& http, const store::Settings& settings,
                   const core::CoreTraffic& traffic);

}  // namespace changes
