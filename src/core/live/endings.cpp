#include "core/live/endings.h"

#include "base/logging/logger.h"
#include "base/text/text.h"

// Whoever was cut off is noted in `ended_`, once for each door, until his time to look has come. If he has
// gone by then, he is forgotten. If not, he is cut off once more and noted again, each time together with
// more others, until only a restart of the core is left. A new end moves the time to look for all his doors.

namespace core {
namespace {

using namespace std::chrono_literals;

// Whoever moves bytes within this time before he is looked for hasn't gone.
constexpr auto watchTime = 12s;

std::string named(const Leaver& leaver) {
  return leaver.Name.empty() ? "inbound " + Quoted(leaver.Door.Tag) : "client " + Quoted(leaver.Name);
}

// Returns who must end next, or nullopt if nothing is left to try. Nobody knows the connections of somebody
// who was missed, so others end with him, at first as few as possible.
std::optional<Leaver> widened(const Leaver& leaver, int tries, const std::vector<std::string>& addresses) {
  switch (tries) {
    case 0: {
      Leaver missed = leaver;
      missed.IsMissed = true;
      return missed;
    }
    case 1: return Leaver{.Door = leaver.Door, .Addresses = addresses};
    case 2: return Leaver{.Door = leaver.Door};
    default: return std::nullopt;
  }
}

}  // namespace

std::string Endings::End(const std::vector<Leaver>& leavers) {
  if (leavers.empty()) return "";
  const auto connections = connections_();
  if (!connections) return "";
  const std::vector<Unended> left = connections->End(leavers);
  for (const Leaver& leaver : leavers)
    if (!leaver.Name.empty() && !leaver.IsMissed && !EndsWithItsUser(leaver.Door)) note(leaver);
  if (left.empty()) return "";
  return fmt::format("{} may still be connected: {}", named(left.front().Leaver), left.front().Reason);
}

void Endings::Readmit(const std::vector<Leaver>& returned) {
  const auto connections = returned.empty() ? nullptr : connections_();
  if (connections) connections->Readmit(returned);
}

void Endings::note(const Leaver& leaver) {
  const std::lock_guard lock(mutex_);
  const Moment now = clock_();
  ended_.insert_or_assign({leaver.Name, leaver.Door.Tag, leaver.Door.Port}, Ended{leaver, now});
  for (auto ended = ended_.lower_bound({leaver.Name, "", 0});
       ended != ended_.end() && std::get<0>(ended->first) == leaver.Name; ++ended) {
    ended->second.Look = now + FadingTime(ended->second.Leaver.Door);
    ended->second.Counted.reset();
  }
}

std::vector<Endings::Ended> Endings::takeDue(const TrafficCounters& counters) {
  std::vector<Ended> due;
  const std::lock_guard lock(mutex_);
  const Moment now = clock_();
  for (auto entry = ended_.begin(); entry != ended_.end();) {
    Ended& ended = entry->second;
    if (!ended.Counted && now >= ended.Look - watchTime)
      ended.Counted = counters.CountedFor(ended.Leaver.Name);
    const bool isDue = now >= ended.Look;
    if (isDue) due.push_back(ended);
    entry = isDue ? ended_.erase(entry) : std::next(entry);
  }
  return due;
}

std::string Endings::Check(CoreApi& api, const TrafficCounters& counters) {
  std::vector<Ended> due = takeDue(counters);
  std::erase_if(due, [&](const Ended& ended) { return served_->Knows(ended.Leaver.Name); });
  if (due.empty()) return "";
  const auto online = api.GetUsersStats();
  if (!online) return "";
  std::vector<Leaver> missed;
  std::string reason;
  for (const Ended& ended : due) {
    const Leaver& leaver = ended.Leaver;
    const auto user = std::ranges::find(*online, leaver.Name, &OnlineUser::Email);
    if (user == online->end() && counters.CountedFor(leaver.Name) == ended.Counted) continue;
    if (leaver.Door.Protocol == "shadowsocks") {
      missed.push_back(leaver);  // before its datagrams are let through again
      continue;
    }
    std::vector<std::string> addresses;
    if (user != online->end())
      for (const OnlineUser::Ip& ip : user->Ips) addresses.push_back(ip.Address);
    if (auto next = widened(leaver, ended.Tries, addresses)) {
      missed.push_back(*std::move(next));
      const std::lock_guard lock(mutex_);
      ended_.emplace(Place{leaver.Name, leaver.Door.Tag, leaver.Door.Port},
                     Ended{leaver, clock_() + FadingTime(leaver.Door), {}, ended.Tries + 1});
    } else reason = fmt::format("{} is still connected", named(leaver));
  }
  const std::string unended = End(missed);
  return reason.empty() ? unended : reason;
}

}  // namespace core
