// Ends what one client has open if he uses up the core, which has no limit for how much anybody may open:
// each flow takes a descriptor and memory, whether anything comes over it or not. He may connect again.
// Thread-safe.
#pragma once

#include "core/live/endings.h"

namespace core {

// How much of what it may use the core uses, from 0 to 1.
struct CoreLoad {
  double Descriptors = 0;
  double Memory = 0;  // 0 unless the machine's runs short
};

class Floods {
 public:
  using Moment = Endings::Moment;
  Floods(Endings::FindConnections connections, std::shared_ptr<const Roster> served,
         std::function<Moment()> clock = std::chrono::steady_clock::now)
      : connections_(std::move(connections)), served_(std::move(served)), clock_(std::move(clock)) {}

  // Does something only if the core runs short, and somebody stands out. Call it every second.
  void Check(const std::function<CoreLoad()>& load, const Tell& tell);

 private:
  const Endings::FindConnections connections_;
  const std::shared_ptr<const Roster> served_;
  const std::function<Moment()> clock_;
  std::atomic<Moment> mayLookFrom_{};
};

}  // namespace core
