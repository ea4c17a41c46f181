// What is left of the panel while its database is away or damaged: the core, which serves those whom it
// served last. Nobody's access ends then. What they use is charged by the next panel.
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

  // Returns the signal that came, or nullopt once `isOver`, which is asked every second.
  std::optional<Signals::Signal> ServeUntil(Signals& signals, const std::function<bool()>& isOver);

 private:
  explicit CoreAlone(const Environment& environment);
  void keepTraffic();

  const std::unique_ptr<core::Loader> loader_;
  core::ServerRelays relays_;
  core::XrayService xray_;
  changes::UnchargedTraffic traffic_;
};

}  // namespace app
