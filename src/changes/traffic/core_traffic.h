// The job that reads the core's counters every few seconds and has them charged. It also sends the operator's
// report, and keeps track of who is online.
#pragma once

#include "changes/traffic/charge.h"
#include "net/http_client.h"

namespace changes {

// What a run found, for the open pages.
struct TrafficNews {
  std::vector<core::Traffic> Tags;  // all inbounds and outbounds, with their bytes since the previous run
  std::vector<ClientTraffic> Moved;  // the clients that moved bytes; only Email, Up and Down are set
  std::vector<std::string> ActiveEmails;  // of Moved, then of those that are connected but idle
};

class XrayTrafficJob {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    const store::Settings& Settings;
    core::XrayService& Xray;
    changes::Charge& Charge;
    const net::HttpClient& Http;
  };
  XrayTrafficJob(Sources sources, Clock clock) : sources_(sources), clock_(std::move(clock)) {}

  // Returns nullopt if the core isn't running or doesn't answer. Logs all other failures. Thread-safe.
  std::optional<TrafficNews> Run(const Context& context);

 private:
  void addIdleClients(std::vector<std::string>& active);

  const Sources sources_;
  const Clock clock_;
};

// Returns the request that posts `traffic` to `url`.
net::Request TrafficReportRequest(std::string url, const core::CoreTraffic& traffic);

// Sends the report if the settings ask for it and there is anything to list. Waits up to 3 s, refuses private
// addresses and ignores the response. A failure is logged, and that traffic is not reported again.
void ReportTraffic(const Context& context, const net::HttpClient& http, const store::Settings& settings,
                   const core::CoreTraffic& traffic);

}  // namespace changes
