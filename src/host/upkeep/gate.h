// Keeps requests and jobs apart from the replacement of the database, so that nothing that was read from the
// old database is written to the new one, and nobody finds it closed. Thread-safe.
//
//   const Gate::Pass pass(gate);  // for the whole request or job
#pragma once

#include <condition_variable>
#include <functional>

#include "base/context.h"
#include "base/ranked_mutex.h"
#include "base/result.h"

namespace host {

class Gate {
 public:
  // Any number of threads may hold one, each at most one. The constructor waits while the gate is shut.
  class Pass {
   public:
    explicit Pass(Gate& gate) : gate_(gate) { gate_.enter(); }
    ~Pass() { gate_.leave(); }

    // Returns a context that ends when an import waits for the pass. For long work that can be broken off.
    Context UntilWanted() const { return gate_.untilShut(); }

   private:
    const RankGuard rank_{LockRank::Upkeep};  // an import waits for this thread, which must not wait for it
    Gate& gate_;
  };

  // Gives back the calling thread's pass for a long wait, in which it must touch no table. The destructor
  // takes the pass again, for which it waits while the gate is shut: then there may be another database.
  class Leave {
   public:
    explicit Leave(Gate& gate) : gate_(gate) { gate_.leave(); }
    ~Leave() { gate_.enter(); }

   private:
    Gate& gate_;
  };

  explicit Gate(std::chrono::milliseconds patience = std::chrono::seconds(30)) : patience_(patience) {}

  // Shuts the gate, and calls `work` once all passes have ended. Fails without calling it if they haven't
  // within `patience`. For one caller at a time.
  Result<void> WhileShut(const std::function<Result<void>()>& work);

 private:
  void enter();
  void leave();
  void open();
  Context untilShut();

  const std::chrono::milliseconds patience_;

  std::mutex mutex_;
  std::condition_variable changed_;
  int passes_ = 0;
  bool isShut_ = false;
  Context untilShut_;
};

}  // namespace host
