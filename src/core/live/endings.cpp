#include "core/live/endings.h"

#include "base/logger.h"
#include "base/text.h"

namespace core {
namespace {

std::string named(const Leaver& leaver) {
  return leaver.Email.empty() ? "inbound " + Quoted(leaver.Door.Tag) : "client " + Quoted(leaver.Email);
}

}  // namespace

std::string Endings::End(const std::vector<Leaver>& leavers) {
  if (leavers.empty()) return "";
  const auto connections = connections_();
  if (!connections) return "";
  const std::vector<Unended> left = connections->End(leavers);
  {
    const std::lock_guard lock(mutex_);
    const Moment now = std::chrono::steady_clock::now();
    for (const Leaver& leaver : leavers)
      if (!leaver.Email.empty()) ended_.push_back({leaver, now + FadingTime(leaver.Door)});
  }
  if (left.empty()) return "";
  return fmt::format("{} may still be connected: {}", named(left.front().Leaver), left.front().Reason);
}

std::string Endings::Check(CoreApi& api) {
  std::vector<Ended> due;
  {
    const std::lock_guard lock(mutex_);
    const Moment now = std::chrono::steady_clock::now();
    const auto later =
        std::ranges::stable_partition(ended_, [&](const Ended& ended) { return ended.Look <= now; });
    due.assign(ended_.begin(), later.begin());
    ended_.erase(ended_.begin(), later.begin());
  }
  if (due.empty()) return "";
  const auto online = api.GetUsersStats();
  if (!online) return "";
  std::vector<Leaver> missed;
  for (const Ended& ended : due) {
    const Leaver& leaver = ended.Leaver;
    const auto user = std::ranges::find(*online, leaver.Email, &OnlineUser::Email);
    if (user == online->end() || served_->Serves(leaver.Email)) continue;
    if (leaver.Door.Protocol == "shadowsocks") {
      missed.push_back(leaver);  // before its datagrams are let through again
      continue;
    }
    if (ended.IsSecondTry) return fmt::format("{} is still connected", named(leaver));
    // Nobody knows his connections, so all from his addresses must end.
    Leaver& found = missed.emplace_back(Leaver{.Door = leaver.Door});
    for (const auto& [address, lastSeen] : user->Ips) found.Addresses.push_back(address);
    const std::lock_guard lock(mutex_);
    ended_.push_back({leaver, std::chrono::steady_clock::now() + FadingTime(leaver.Door), true});
  }
  return End(missed);
}

}  // namespace core
