// The core as its upkeep sees it: an executable that may be missing, and that is restarted when what it runs
// on has been replaced.
#pragma once

#include <functional>
#include <memory>

#include "base/files/files.h"
#include "base/result.h"
#include "base/threads/ranked_mutex.h"

namespace host {

struct InstalledCore {
  const std::string Executable;  // its path
  const std::string GeodataFolder;

  // Returns what identifies the running process, or null if the core is down.
  const std::function<std::shared_ptr<const void>()> Running;

  // Stops the core until Restart. Fails if it isn't running.
  const std::function<Result<void>()> Stop;

  // Restarts the core even if nothing has changed, or starts it. A running core runs on if its successor is
  // known not to start.
  const std::function<Result<void>()> Restart;

  // Makes the core follow the stored configuration, without a restart if it does already.
  const std::function<Result<void>()> Reconcile;

  // Held from replacing the executable, a geofile or the database until the core runs with it.
  RankedMutex<LockRank::Upkeep> Turn = {};

  bool Exists() const { return ::Exists(Executable); }
};

}  // namespace host
