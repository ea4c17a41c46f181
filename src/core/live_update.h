// Brings the running core to another configuration without a restart, the relays of the panel's own servers
// included. core::NeedsRestart (live/diff.h) tells what can't be done so.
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
    ServerRelays& Relays;
    LiveCore& Live;
    core::Starter& Starter;
    core::Owed& Owed;
  };
  explicit LiveUpdater(Sources sources) : sources_(sources) {}

  // Makes the changes of `plan`, which ComputeHotDiff has found. If it is empty, replaces the relays that
  // don't respond. Fails with NeedsRestart if the changes can't be made live, or only a part of them could.
  Result<void> Apply(const Planning&, const Update& update, HotDiff plan);

  // Replaces the relays alone if they are all that has to change for the clients of `update.Next`.
  Result<void> ApplyRelays(const Planning&, const Update& update);

 private:
  Result<void> keepRelays(const Update& update);
  Result<void> apply(const Starter::Turn& turn, const Update& update, HotDiff plan, BuiltPieces built);

  const Sources sources_;
};

}  // namespace core
