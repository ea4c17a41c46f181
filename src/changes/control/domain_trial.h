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

  // The stored domain is a new one. The trial starts when the panel does so with it.
  Result<void> Propose(const std::string& before);

  // The panel now answers under the stored domain only.
  void Start();

  // Somebody who is logged in has come under that domain. Cheap while none is on trial.
  void Pass();

  // Returns whether the domain before is back, which then takes a restart of the panel.
  Result<bool> End();

 private:
  store::Settings& settings_;
  std::atomic<bool> isOn_ = false;
};

}  // namespace changes
