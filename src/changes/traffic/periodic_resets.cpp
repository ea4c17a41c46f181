#include "changes/traffic/periodic_resets.h"

#include "base/logger.h"
#include "base/parallel.h"
#include "store/traffic/counters.h"
#include "store/traffic/resets.h"
#include "store/views/inbound_lists.h"

namespace changes {
namespace {

constexpr int inboundsAtOnce = 8;

bool inboundQuotaDisabled(const Inbound& inbound, UnixMs now) {
  const bool isDepleted = inbound.Total > 0 && store::UsedTraffic(inbound.Up, inbound.Down) >= inbound.Total;
  const bool isExpired = inbound.ExpiryTime > 0 && inbound.ExpiryTime <= now;
  return !inbound.Enable && !inbound.NodeID && isDepleted && !isExpired;
}

}  // namespace

bool MonthlyResetDue(std::int64_t day, const CivilTime& date) {
  const auto lastDay = (std::chrono::year(date.Year) / date.Month / std::chrono::last).day();
  return date.Day == std::clamp<std::int64_t>(day, 1, static_cast<unsigned>(lastDay));
}

void PeriodicResets::Run(const std::string& period, const TimeZone& zone) {
  const CivilTime today = zone.At(clock_());
  const IsDue isDue = [&](std::int64_t day) { return period != "monthly" || MonthlyResetDue(day, today); };
  resetInboundsOnSchedule(period, isDue);
  resetClientsOnTheirOwnCycle(period, isDue);
}

void PeriodicResets::resetInboundsOnSchedule(const std::string& period, const IsDue& isDue) {
  auto inbounds = store::GetInboundsByTrafficReset(sources_.Database, period);
  if (!inbounds)
    return logger::Warning("Failed to get inbounds for traffic reset: {}", inbounds.error().Text);
  std::erase_if(*inbounds, [&](const Inbound& inbound) { return !isDue(inbound.TrafficResetDay); });
  if (inbounds->empty()) return;

  logger::Info("Running periodic traffic reset job for period: {} ({} matching inbounds)", period,
               inbounds->size());
  const auto answers = Parallel(
      inbounds->size(), inboundsAtOnce, [&](std::size_t i) { return resetInbound((*inbounds)[i]); },
      [](std::size_t) { return "in periodic-traffic-reset"; });
  const auto count = std::ranges::count_if(answers, [](const auto& done) { return done.value_or(false); });
  if (count) logger::Info("Periodic traffic reset completed: {} inbounds reset", count);
}

// Returns whether both the inbound and its clients were reset.
bool PeriodicResets::resetInbound(const Inbound& inbound) {
  const auto reset = sources_.Inbounds.ResetInboundTraffic(inbound.Id);
  if (!reset) logger::Warning("Failed to reset traffic for inbound {} : {}", inbound.Id, reset.error().Text);
  if (reset && inboundQuotaDisabled(inbound, clock_()))
    if (const auto enabled = sources_.Inbounds.SetInboundEnable(inbound.Id, true); !enabled)
      logger::Warning("Failed to re-enable inbound {} after traffic reset: {}", inbound.Id,
                      enabled.error().Text);
  const auto clientsReset = sources_.ClientResets.ResetAllClientTraffics(inbound.Id);
  if (!clientsReset)
    logger::Warning("Failed to reset traffic for all users of inbound {} : {}", inbound.Id,
                    clientsReset.error().Text);
  return reset && clientsReset;
}

// All at once: enabling them one by one would rewrite their inbounds for each of them.
void PeriodicResets::resetClientsOnTheirOwnCycle(const std::string& period, const IsDue& isDue) {
  const auto clients = store::GetClientsByTrafficReset(sources_.Database, period);
  if (!clients) return logger::Warning("Failed to get clients for traffic reset: {}", clients.error().Text);
  std::vector<std::string> emails;
  for (const store::ClientResetCycle& client : *clients)
    if (isDue(client.TrafficResetDay) && (client.Enable || client.Depleted())) emails.push_back(client.Email);
  if (emails.empty()) return;

  logger::Info("Running periodic traffic reset job for period: {} ({} matching clients)", period,
               emails.size());
  const auto count = sources_.ClientResets.BulkResetTraffic(emails);
  if (!count)
    return logger::Warning("Failed to reset traffic for client {}{} : {}", emails[0],
                           emails.size() > 1 ? fmt::format(" and {} more", emails.size() - 1) : "",
                           count.error().Text);
  if (*count) logger::Info("Periodic traffic reset completed: {} clients reset", *count);
}

}  // namespace changes
