#include "core/moved_ports.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/assembly/outbounds.h"
#include "net/listen_trial.h"

namespace core {
namespace {

// Whoever opens the metrics to others counts on their port.
constexpr std::string_view localMetrics = "127.0.0.1:";

// Returns 0 if others than this panel may read the metrics, or there are none.
std::int64_t localMetricsPort(const Config& config) {
  const json::value metrics = ParseJson(config.Metrics.Text).value_or(nullptr);
  const std::string_view listen = FindText(metrics, "listen");
  if (!listen.starts_with(localMetrics)) return 0;
  return ParseInteger(listen.substr(localMetrics.size())).value_or(0);
}

void setLocalMetricsPort(Config& config, std::int64_t port) {
  json::value metrics = ParseJson(config.Metrics.Text).value();
  metrics.as_object()["listen"] = fmt::format("{}{}", localMetrics, port);
  config.Metrics = {CompactJson(metrics)};
}

}  // namespace

// Each of the two ports is the wanted one, or was moved. One that was moved stays so in all configurations
// that want the same port, until that is free at a start. A running core keeps the ports that it has.

std::int64_t MovedPorts::place(Port& known, std::int64_t wanted, std::int64_t running, const char* whose) {
  if (running == (known.Wanted == wanted ? known.Taken : wanted)) return running;
  const bool isMoved = known.Taken == wanted;  // a repeated start already asks for the new port
  if (net::TryListen("127.0.0.1", wanted)) {
    if (!isMoved) known = {};
    return wanted;
  }
  const auto free = net::ReservedPort::Take();
  if (!free) return wanted;
  logger::Warning("port {} is taken by another program, so the core's {} gets port {}", wanted, whose,
                  free->Number());
  known = {.Wanted = isMoved ? known.Wanted : wanted, .Taken = free->Number()};
  return known.Taken;
}

void MovedPorts::Place(Config& next, const Process* running) {
  const std::string hidden = CorePorts(next);
  const auto api = std::ranges::find(next.InboundConfigs, "api", &InboundConfig::Tag);
  if (api != next.InboundConfigs.end())
    api->Port = place(api_, api->Port, running ? running->GetAPIPort() : 0, "API");
  // No running core restarts for the metrics. Who chooses a taken port then is told.
  if (const std::int64_t wanted = localMetricsPort(next)) {
    const std::int64_t kept = metrics_.Wanted == wanted ? metrics_.Taken : wanted;
    const std::int64_t port = running ? kept : place(metrics_, wanted, 0, "metrics page");
    if (port != wanted) setLocalMetricsPort(next, port);
  }
  HideMovedPorts(next, hidden);
}

}  // namespace core
