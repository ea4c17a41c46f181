#include "core/live/endings.h"

#include "base/logger.h"
#include "base/text.h"

namespace core {
namespace {

constexpr int mostTries = 2;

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
    const Moment now = clock_();
    for (const Leaver& leaver : leavers)
      if (!leaver.Email.empty() && !EndsWithItsUser(leaver.Door))
        ended_.push_back({leaver, now + FadingTime(leaver.Door)});
  }
  if (left.empty()) return "";
  return fmt::format("{} may still be connected: {}", named(left.front().Leaver), left.front().Reason);
}

void Endings::Readmit(const std::vector<Leaver>& returned) {
  const auto connections = returned.empty() ? nullptr : connections_();
  if (connections) connections->Readmit(returned);
}

std::string Endings::Check(CoreApi& api) {
  std::vector<Ended> due;
  {
    const std::lock_guard lock(mutex_);
    const Moment now = clock_();
    const auto later =
        std::ranges::stable_partition(ended_, [&](const Ended& ended) { return ended.Look <= now; });
    due.assign(ended_.begin(), later.begin());
    ended_.erase(ended_.begin(), later.begin());
  }
  if (due.empty()) return "";
  const auto online = api.GetUsersStats();
  if (!online) return "";
  std::vector<Leaver> missed;
  std::string reason;
  for (const Ended& ended : due) {
    const Leaver& leaver = ended.Leaver;
    const auto user = std::ranges::find(*online, leaver.Email, &OnlineUser::Email);
    if (user == online->end() || served_->Serves(leaver.Email)) continue;
    if (leaver.Door.Protocol == "shadowsocks") {
      missed.push_back(leaver);  // before its datagrams are let through again
      continue;
    }
    if (ended.Tries == mostTries) {
      reason = fmt::format("{} is still connected", named(leaver));
      continue;
    }
    // Nobody knows his connections, so others must end with them: first those from his addresses, then all of
    // his inbound.
    Leaver& found = missed.emplace_back(Leaver{.Door = leaver.Door});
    if (ended.Tries == 0)
      for (const OnlineUser::Ip& ip : user->Ips) found.Addresses.push_back(ip.Address);
    const std::lock_guard lock(mutex_);
    ended_.push_back({leaver, clock_() + FadingTime(leaver.Door), ended.Tries + 1});
  }
  const std::string unended = End(missed);
  return reason.empty() ? unended : reason;
}

}  // namespace core
