// One round of the core's counters with 50,000 clients: asked for, made into traffic, listed twice and
// booked. It happens every 5 s and takes at most 100 ms of the processor.
#include <ctime>

#include "core/program/process.h"
#include "core/readings/traffic.h"
#include "support/ports.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"
#include "table.h"

namespace {

constexpr int clients = 50'000;
constexpr double limit = 100;  // ms

std::string nameOf(int client) { return fmt::format("client-{}@example.org", client); }

void flow(test::StandinCore& standin) {
  json::object flows;
  for (int i = 0; i < clients; ++i)
    for (const char* way : {"uplink", "downlink"})
      flows[fmt::format("user>>>{}>>>traffic>>>{}", nameOf(i), way)] = 1000;
  standin.Set("flows", std::move(flows));
}

std::int64_t round(core::CoreApi& api, const core::Names& names, core::TrafficCounters& counters) {
  const auto read = api.QueryStats(std::chrono::seconds(30));
  // measure() expects 100,000, so a 0 from a failed query ends the benchmark.
  if (!read) return 0;
  counters.Take(*read, names);
  const core::CoreTraffic news = counters.News();
  const core::CoreTraffic owed = counters.Collect();
  // Each client belongs in both lists: 50,000 + 50,000 is the 2 * clients that measure() checks.
  return static_cast<std::int64_t>(news.Clients.size() + owed.Clients.size());
}

int measure() {
  const test::TemporaryFolder folder;
  test::StandinCore standin(folder.Path());
  const Environment environment{{{"TOLVI_BIN_FOLDER", folder.Path()}, {"TOLVI_LOG_FOLDER", folder.Path()}}};
  core::Config config;
  config.API = {R"({"services":["StatsService"],"tag":"api"})"};
  config.RouterConfig = {R"({"rules":[{"inboundTag":["api"],"outboundTag":"api"}]})"};
  config.InboundConfigs = {{.Port = test::FreePort(), .Protocol = "tunnel", .Tag = "api"}};
  core::Process process(environment, config);
  if (!process.Start()) return 1;
  const auto api = core::CoreApi::Connect(process.GetAPIPort()).value();
  if (!api->WaitUntilReady(std::chrono::seconds(30))) return 1;

  core::Names names;
  for (int i = 0; i < clients; ++i) names.Join(nameOf(i), i + 1, "");
  core::TrafficCounters counters;
  double fastest = 1e9;
  for (int i = 0; i < 10; ++i) {
    flow(standin);
    // The clock starts after flow(), so preparing the traffic isn't counted. std::clock counts the
    // processor time of the process, not the time it waits.
    const std::clock_t start = std::clock();
    if (round(*api, names, counters) != 2 * clients) return 1;
    fastest = std::min(fastest, 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
  }
  const char* what = "a round of 50,000 clients' counters, ms of the processor";
  return bench::Row(what, fastest, bench::Bound::Most, limit) ? 0 : 1;
}

}  // namespace

int main() { return bench::OnAWorker(measure); }
