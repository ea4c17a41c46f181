#include "core/live/endings.h"

#include "base/text/text.h"
#include "model/ports.h"

// Whoever was cut off stays in `gone_` until he is served again, as he may still have a connection that the
// access log doesn't name. The counters tell when he uses it. A new end moves his time to look.

namespace core {
namespace {

using namespace std::chrono_literals;

// What was on its way is counted by then, over most protocols.
constexpr auto untilFirstLook = 10s;

// The counters are read every 5 s.
constexpr auto betweenLooks = 6s;

// How often he must have been found before more is ended than what is surely his.
constexpr int looksForOthers = 4;

constexpr auto betweenSteps = 10min;

std::string named(const Leaver& leaver) {
  return leaver.Name.empty() ? "inbound " + Quoted(leaver.Door.Tag) : "client " + Quoted(leaver.Name);
}

bool mayUseUdp(const std::vector<Leaver>& doors) {
  return std::ranges::any_of(doors, [](const Leaver& leaver) { return leaver.Door.Transports & Udp; });
}

// Returns whom each step ends, beginning with the fewest. Nobody knows the connections of somebody who goes
// on, so others may end with him. Only over TCP do several people share one. Over UDP, whoever is barred has
// no service for a minute, so that is done only where nobody else is connected.
std::vector<std::vector<Leaver>> stepsFor(const std::string& name, const std::vector<Leaver>& doors,
                                          const std::vector<OnlineUser>& online) {
  std::set<std::string> his, others;
  for (const OnlineUser& user : online)
    for (const OnlineUser::Ip& ip : user.Ips) (user.Email == name ? his : others).insert(ip.Address);
  const std::vector<std::string> addresses(his.begin(), his.end());
  const bool isAlone = std::ranges::none_of(his, [&](auto& address) { return others.contains(address); });

  std::vector<std::vector<Leaver>> steps(2);
  for (const Leaver& leaver : doors) {
    if (isAlone && !his.empty()) steps[0].push_back({.Door = leaver.Door, .Addresses = addresses});
    if (!(leaver.Door.Transports & Tcp)) continue;
    steps[1].emplace_back(leaver).IsMissed = true;
    steps.emplace_back();
    if (his.empty() || isAlone) continue;
    steps.back().push_back({.Door = leaver.Door, .Addresses = addresses});
    steps.back().front().Door.Transports = Tcp;
  }
  if (!mayUseUdp(doors))
    for (const Leaver& leaver : doors) steps.push_back({{.Door = leaver.Door}});
  return steps;
}

}  // namespace

std::string Endings::End(const std::vector<Leaver>& leavers) {
  if (leavers.empty()) return "";
  const auto connections = connections_();
  if (!connections) return "";
  for (const Leaver& leaver : leavers)
    if (!leaver.Name.empty() && !EndsWithItsUser(leaver.Door)) {
      served_->KeepAway(leaver);
      note(leaver);
    }
  const std::vector<Unended> left = connections->End(leavers);
  if (left.empty()) return "";
  return fmt::format("{} may still be connected: {}", named(left.front().Leaver), left.front().Reason);
}

void Endings::Readmit(const std::vector<Leaver>& returned) {
  const auto connections = returned.empty() ? nullptr : connections_();
  if (connections) connections->Readmit(returned);
}

void Endings::note(const Leaver& leaver) {
  const LockGuard lock(mutex_);
  Gone& gone = gone_[leaver.Name];
  std::erase_if(gone.Doors, [&](const Leaver& one) {
    return one.Door.Tag == leaver.Door.Tag && one.Door.Port == leaver.Door.Port;
  });
  gone.Doors.push_back(leaver);
  gone = {.Doors = std::move(gone.Doors), .Look = clock_() + untilFirstLook};
}

// Returns those whose bytes were counted since the last look.
Endings::People Endings::takeMoving(const TrafficCounters& counters) {
  People moving;
  const LockGuard lock(mutex_);
  const Moment now = clock_();
  for (auto one = gone_.begin(); one != gone_.end();) {
    auto& [name, gone] = *one;
    if (now < gone.Look) {
      ++one;
      continue;
    }
    if (served_->Knows(name)) {
      one = gone_.erase(one);
      continue;
    }
    const std::int64_t counted = counters.CountedFor(name);
    const bool isMoving = gone.Counted && *gone.Counted != counted;
    gone.Counted = counted;
    gone.Look = now + betweenLooks;
    gone.Looks = isMoving ? gone.Looks + 1 : 0;
    if (isMoving) moving.insert(*one);
    ++one;
  }
  return moving;
}

std::string Endings::Check(CoreApi& api, const TrafficCounters& counters, const Tell& tell) {
  const auto connections = connections_();
  const People moving = connections ? takeMoving(counters) : People();
  if (moving.empty()) return "";
  std::vector<Leaver> again;
  std::vector<Door> doors;
  for (const auto& [name, gone] : moving) {
    for (const Leaver& leaver : gone.Doors) {
      if (leaver.Door.Transports & Udp) again.push_back(leaver);  // datagrams are dropped only for a while
      doors.push_back(leaver.Door);
    }
  }
  if (!again.empty()) connections->End(again);
  connections->EndNameless(doors);
  return widen(api, moving, tell);
}

// Makes the next step for one of them, if it is time. Returns why a restart must follow, or "".
std::string Endings::widen(CoreApi& api, const People& moving, const Tell& tell) {
  const Moment now = clock_();
  if (const LockGuard lock(mutex_); now < mayWidenFrom_) return "";
  const auto isDue = [](const auto& one) { return one.second.Looks >= looksForOthers; };
  if (std::ranges::none_of(moving, isDue)) return "";
  const auto online = api.GetUsersStats();
  if (!online) return "";
  for (const auto& [name, gone] : moving) {
    if (gone.Looks < looksForOthers) continue;
    const auto steps = stepsFor(name, gone.Doors, *online);
    const auto next = std::find_if(steps.begin() + std::min(gone.Steps, std::ssize(steps)), steps.end(),
                                   [](const auto& step) { return !step.empty(); });
    const bool isRestart = next == steps.end();
    if (isRestart && mayUseUdp(gone.Doors)) continue;
    {
      const LockGuard lock(mutex_);
      mayWidenFrom_ = now + betweenSteps;
      if (const auto known = gone_.find(name); known != gone_.end())
        known->second.Steps = next - steps.begin() + 1;
    }
    if (isRestart) return fmt::format("client {} is still connected", Quoted(name));
    if (next != steps.begin())
      tell(name,
           "his access has ended, but he was still connected; connections of others may have ended with his");
    const std::vector<Unended> left = connections_()->End(*next);
    return left.empty() ? "" : left.front().Reason;
  }
  return "";
}

}  // namespace core
