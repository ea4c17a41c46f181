// Ends the connections of those who left one run of the core, and sees that they have gone. Thread-safe.
#pragma once

#include <chrono>
#include <map>

#include "core/api/client.h"
#include "core/live/roster.h"
#include "core/readings/traffic.h"

namespace core {

class Endings {
 public:
  using Moment = std::chrono::steady_clock::time_point;

  // `connections` returns null until the core has been started.
  using FindConnections = std::function<std::shared_ptr<Connections>()>;
  Endings(FindConnections connections, std::shared_ptr<const Roster> served,
          std::function<Moment()> clock = std::chrono::steady_clock::now)
      : connections_(std::move(connections)), served_(std::move(served)), clock_(std::move(clock)) {}

  // Returns why a restart must end some of them, or "".
  std::string End(const std::vector<Leaver>& leavers);

  // For those who are served again before the end is complete.
  void Readmit(const std::vector<Leaver>& returned);

  // Looks whether somebody is still connected who was cut off a while ago: the core lists him, or counts his
  // bytes, as it never lists who comes by a proxy on this machine. If so, ends what he may share with others,
  // then everything from his addresses, then everything on his inbound, and if that doesn't help either,
  // returns why a restart must. Call it every second.
  std::string Check(CoreApi& api, const TrafficCounters& counters);

 private:
  using Place = std::tuple<std::string, std::string, std::int64_t>;  // a name, and a door's tag and port
  struct Ended {
    core::Leaver Leaver;
    Moment Look;  // not before the client's last end, on whatever inbound, shows its effect
    std::optional<std::int64_t> Counted = {};  // his bytes shortly before
    int Tries = 0;  // after the first, which has missed him
  };
  void note(const Leaver& leaver);
  std::vector<Ended> takeDue(const TrafficCounters& counters);

  const FindConnections connections_;
  const std::shared_ptr<const Roster> served_;
  const std::function<Moment()> clock_;
  std::mutex mutex_;
  std::map<Place, Ended> ended_;
};

}  // namespace core
