// A new domain of the panel is on trial until somebody who is logged in has come under it. As the panel
// answers under no other name, a slip would lock everybody out. If nobody has come when the trial ends, the
// domain before is back.
//
// Thread-safe.
#pragma once

#include <atomic>

#include "store/panel/settings.h"

namespace changes {

class DomainTrial {
 public:
  explicit DomainTrial(store::Settings& settings) : settings_(settings) {}

  // Call it when another domain was stored. Its trial begins when the panel next starts.
  Result<void> Propose(const std::string& before);

  // Call it when the panel has started, and answers only under the stored domain.
  void Start();

  // Call it for each request of a logged-in user under that domain, which then has passed. Cheap while none
  // is on trial.
  void Pass();

  // Ends a trial that is on, as nobody has come: stores the domain before again. Returns whether it did, and
  // the panel must be restarted.
  Result<bool> End();

 private:
  store::Settings& settings_;
  std::atomic<bool> isOn_ = false;
};

}  // namespace changes
