// Ends what one client has open if he uses up the core, which has no limit for how much anybody may open:
// each flow takes a descriptor, memory and time, whether anything comes over it or not. Thread-safe.
#pragma once

#include "core/live/endings.h"

namespace core {

// Ticks since boot.
struct ProcessorTimes {
  std::int64_t Core = 0;
  std::int64_t Busy = 0;  // with whatever
  std::int64_t All = 0;
};

// How much of what it may use the core uses, from 0 to 1.
struct CoreLoad {
  double Descriptors = 0;
  double Memory = 0;  // 0 unless the machine's runs short
  ProcessorTimes Processors;
  bool IsSilent = false;  // it has left a question unanswered
};

class Floods {
 public:
  using Moment = Endings::Moment;
  Floods(Endings::FindConnections connections, std::shared_ptr<const Roster> served,
         std::function<Moment()> clock = std::chrono::steady_clock::now)
      : connections_(std::move(connections)), served_(std::move(served)), clock_(std::move(clock)) {}

  // Does something only if the core runs short, and somebody stands out. Returns whose connections were
  // ended; the name is empty for nobody. He may connect again. Call it every second.
  Opener Check(const std::function<CoreLoad()>& load);

 private:
  bool wasBusy(const ProcessorTimes& now) REQUIRES(mutex_);
  std::optional<std::size_t> fewestFor(const CoreLoad& load) REQUIRES(mutex_);

  const Endings::FindConnections connections_;
  const std::shared_ptr<const Roster> served_;
  const std::function<Moment()> clock_;
  Mutex mutex_;
  Moment mayLookFrom_ GUARDED_BY(mutex_){};
  ProcessorTimes latest_ GUARDED_BY(mutex_);
  std::size_t ended_ GUARDED_BY(mutex_) = 0;  // the flows that were ended last
  Moment freedFrom_ GUARDED_BY(mutex_){};  // when their memory must have been given back
};

}  // namespace core
