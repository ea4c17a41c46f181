// Ends the connections of those who left one run of the core, and sees that they have gone. Thread-safe.
#pragma once

#include <chrono>

#include "core/api/client.h"
#include "core/live/roster.h"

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

  // Asks the core whether it still serves somebody who was cut off a while ago. If so, ends everything from
  // his addresses, then everything on his inbound, and if that doesn't help either, returns why a restart
  // must.
  std::string Check(CoreApi& api);

 private:
  struct Ended {
    core::Leaver Leaver;
    Moment Look;
    int Tries = 0;  // after the first, which has missed him
  };

  const FindConnections connections_;
  const std::shared_ptr<const Roster> served_;
  const std::function<Moment()> clock_;
  std::mutex mutex_;
  std::vector<Ended> ended_;
};

}  // namespace core
