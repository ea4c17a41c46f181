// Brings the running core to another configuration without a restart. NeedsRestart tells where it can't.
#pragma once

#include "core/starter.h"

namespace core {

// A running core, what it has, and what it should have.
struct Update {
  Run& Of;
  const LiveChanges& Changes;  // made since the configuration was recorded
  const Config& Next;
  Config Running;  // the recorded configuration with the live changes
};

class LiveUpdater {
 public:
  struct Sources {
    core::Loader& Loader;
    LiveCore& Live;
    core::Starter& Starter;
    core::Owed& Owed;
  };
  explicit LiveUpdater(Sources sources) : sources_(sources) {}

  // Makes the changes of `plan`, from ComputeHotDiff. Fails with NeedsRestart if not all can be made live.
  Result<void> Apply(const Planning&, const Update& update, const HotDiff& plan);

 private:
  Result<void> apply(const Starter::Turn& turn, const Update& update, const HotDiff& plan,
                     const BuiltPieces& built);

  const Sources sources_;
};

}  // namespace core
