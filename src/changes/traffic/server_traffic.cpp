/*
 * Runs one round of a protocol's server traffic: apply the stored instances, collect the counts,
 * pass them to the charge, refresh who is online, and return news for the pages. Run, Collect and
 * Forget share one mutex, so that counts taken by one of them are handed over or dropped before
 * another collects.
 */
#include "changes/traffic/server_traffic.h"

#include "base/logging/logger.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

constexpr UnixMs serverOnlineWindow = 20'000;
constexpr UnixMs usualInterval = 5'000;

void addIdle(std::vector<ClientTraffic>& records, const std::vector<std::string>& activeEmails) {
  std::unordered_set<std::string> known;
  for (const ClientTraffic& record : records) known.insert(record.Email);
  for (const std::string& email : activeEmails)
    if (known.insert(email).second) records.emplace_back().Email = email;
}

}  // namespace

std::optional<ServerNews> ServerTraffic::Run() {
  const LockGuard lock(mutex_);
  const auto served = sync_.ApplyAll();
  if (logger::WarnIfFailed(served, "{} job: get desired instances failed", Protocol())) return std::nullopt;

  // Collecting comes first, since the active clients are those that this collection has found.
  core::CoreTraffic counted = TrafficOf(sync_.Servers.CollectClientTraffic());
  const auto active = sync_.Servers.GetActiveClients();  // as the collection has found them
  sources_.Charge.Take(counted);
  const bool isBooked = counted.Empty() ? sources_.Charge.BookTraffic() : sources_.Charge.SettleTraffic();
  showOnline(active, *served);
  if (!isBooked) return std::nullopt;

  const UnixMs now = clock_();
  // With lastNews_ at 100,000 and now at 108,000 this gives 8,000 ms. A first run, or a clock that
  // hasn't advanced, gives 5,000. A run that fails to book leaves lastNews_ as it was.
  const UnixMs interval = lastNews_ && now > lastNews_ ? now - lastNews_ : usualInterval;
  lastNews_ = now;
  addIdle(counted.Clients, active);
  return ServerNews{Protocol(), std::move(counted.Clients), std::chrono::milliseconds(interval)};
}

void ServerTraffic::Collect() {
  const LockGuard lock(mutex_);
  sources_.Charge.Take(TrafficOf(sync_.Servers.CollectClientTraffic()));
}

// The servers end before the collection, so that it includes their last bytes.
void ServerTraffic::End() {
  // An admin can still make the core restart, which applies what is stored to the servers.
  sync_.Servers.End();
  Collect();
}

void ServerTraffic::Forget() {
  sync_.Servers.StopAll();
  const LockGuard lock(mutex_);
  std::ignore = sync_.Servers.CollectClientTraffic();
}

void ServerTraffic::showOnline(const std::vector<std::string>& emails,
                               const std::vector<std::string>& inboundTags) {
  if (!emails.empty()) {
    const auto bumped = sources_.Writer.Run([&](store::Write& write) {
      write.MustLast = false;
      return store::BumpClientsLastOnline(write, emails);
    });
    logger::WarnIfFailed(bumped, "{0} job: bump last online for {0} clients failed", Protocol());
  }
  // Runs without any emails too, so that the online state is refreshed when everyone is idle.
  sources_.Xray.Online().RefreshLocalOnline(emails, inboundTags, clock_(), serverOnlineWindow);
}

}  // namespace changes
