#include "core/live/endings.h"

#include "base/logger.h"
#include "base/text.h"

namespace core {
namespace {

using namespace std::chrono_literals;

// The core lists a client of Hysteria for half a minute after his app has gone.
constexpr auto untilGone = 40s;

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
    const Moment look = std::chrono::steady_clock::now() + untilGone;
    for (const Leaver& leaver : leavers)
      if (!leaver.Email.empty()) ended_.push_back({leaver, look});
  }
  if (left.empty()) return "";
  return fmt::format("{} may still be connected: {}", named(left.front().Leaver), left.front().Reason);
}

std::string Endings::Check(CoreApi& api) {
  std::vector<Ended> due;
  {
    const std::lock_guard lock(mutex_);
    const Moment now = std::chrono::steady_clock::now();
    const auto later = std::ranges::find_if(ended_, [&](const Ended& ended) { return ended.Look > now; });
    due.assign(ended_.begin(), later);
    ended_.erase(ended_.begin(), later);
  }
  if (due.empty()) return "";
  const auto online = api.GetUsersStats();
  if (!online) return "";
  std::vector<Leaver> missed;
  for (const Ended& ended : due) {
    const Leaver& leaver = ended.Leaver;
    const auto user = std::ranges::find(*online, leaver.Email, &OnlineUser::Email);
    if (user == online->end() || served_->Serves(leaver.Email)) continue;
    if (ended.IsSecondTry) return fmt::format("{} is still connected", named(leaver));
    // Nobody knows his connections, so all from his addresses must end.
    Leaver& found = missed.emplace_back(Leaver{.Door = leaver.Door});
    for (const auto& [address, lastSeen] : user->Ips) found.Addresses.push_back(address);
    const std::lock_guard lock(mutex_);
    ended_.push_back({leaver, std::chrono::steady_clock::now() + untilGone, true});
  }
  return End(missed);
}

}  // namespace core
