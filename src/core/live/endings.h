// Ends the connections of those who left one run of the core, and sees that they have gone. Thread-safe.
#pragma once

#include <chrono>
#include <map>

#include "base/mutex.h"
#include "core/api/client.h"
#include "core/live/roster.h"
#include "core/readings/traffic.h"

namespace core {

// Tells the operator what a client did to others, by his name in the core.
using Tell = std::function<void(const std::string& name, const std::string& what)>;

class Endings {
 public:
  using Moment = std::chrono::steady_clock::time_point;

  // `connections` returns null until the core has been started.
  using FindConnections = std::function<std::shared_ptr<Connections>()>;
  Endings(FindConnections connections, std::shared_ptr<Roster> served,
          std::function<Moment()> clock = std::chrono::steady_clock::now)
      : connections_(std::move(connections)), served_(std::move(served)), clock_(std::move(clock)) {}

  // Returns why a restart must end some of them, or "".
  std::string End(const std::vector<Leaver>& leavers);

  // For those who are served again before the end is complete.
  void Readmit(const std::vector<Leaver>& returned);

  // Looks whether the core still counts bytes of somebody who was cut off. If so, ends what nobody else uses:
  // what the access log has named since, what it names nowhere, and everything from addresses that are his
  // alone. Where that doesn't help, ends what he may share with others, then everything from his addresses,
  // then everything on one of his inbounds after the other, at most one of these in ten minutes. In the end
  // returns why a restart must. Call it every second.
  //
  // For somebody who had an inbound with UDP, it neither ends everything on an inbound nor asks for a
  // restart. What still moves may be a flow over UDP that the log doesn't name. It can only be one, as the
  // log names who opens another, and it ends by itself. Nobody else shall lose his connection for that.
  std::string Check(CoreApi& api, const TrafficCounters& counters, const Tell& tell);

 private:
  struct Gone {
    std::vector<Leaver> Doors;  // one for each that he has left
    Moment Look;
    std::optional<std::int64_t> Counted = {};  // his bytes at the last look
    int Looks = 0;  // in a row that have found him moving bytes
    std::ptrdiff_t Steps = 0;  // that were made for him, and may have ended others
  };
  using People = std::map<std::string, Gone>;  // by name

  void note(const Leaver& leaver);
  People takeMoving(const TrafficCounters& counters);
  std::string widen(CoreApi& api, const People& moving, const Tell& tell);

  const FindConnections connections_;
  const std::shared_ptr<Roster> served_;
  const std::function<Moment()> clock_;
  Mutex mutex_;
  People gone_ GUARDED_BY(mutex_);  // until they are served again
  Moment mayWidenFrom_ GUARDED_BY(mutex_){};
};

}  // namespace core
