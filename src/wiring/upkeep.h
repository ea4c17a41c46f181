// The wing that replaces what the panel runs on, the core, its geofiles and the database, and makes backups.
#pragma once

#include "host/upkeep/backups.h"
#include "host/upkeep/core_releases.h"
#include "host/upkeep/geofiles.h"
#include "host/upkeep/import.h"
#include "wiring/control.h"
#include "wiring/host.h"
#include "wiring/traffic.h"

namespace wiring {

struct Upkeep {
  struct Hooks {
    std::function<void()> DatabaseReplaced;  // see Import::Hooks
  };
  Upkeep(Storage& storage, Core& core, Outside& outside, Host& host, Traffic& traffic, Control& control,
         Hooks hooks);

  // Removes the temporary files of a panel that was killed. Call it before the first request.
  void RemoveLeftovers() const;

  const host::Downloads Downloads;
  host::InstalledCore InstalledCore;
  host::CoreReleases CoreReleases;
  host::Geofiles Geofiles;
  const host::Backups Backups;
  host::Import Import;
};

}  // namespace wiring
