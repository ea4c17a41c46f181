// Runs the core alone while the panel's database is away or damaged. It serves the clients whom it served
// last, and nobody's access expires meanwhile. Their traffic is charged once a panel has the database again.
//
//   if (const auto core = CoreAlone::Start(environment)) core->ServeUntil(signals, isBack);
#pragma once

#include "app/signals.h"
#include "changes/traffic/uncharged.h"
#include "core/service.h"

namespace app {

class CoreAlone {
 public:
  // Fails if no core has run yet.
  static Result<std::unique_ptr<CoreAlone>> Start(const Environment& environment);
  ~CoreAlone();

  // Returns the next signal, or nullopt once `isOver` returns true, which is asked every second.
  std::optional<Signals::Signal> ServeUntil(Signals& signals, const std::function<bool()>& isOver);

 private:
  explicit CoreAlone(const Environment& environment);
  void keepTraffic();

  const std::unique_ptr<core::Loader> loader_;
  core::XrayService xray_;
  changes::UnchargedTraffic traffic_;
};

}  // namespace app
