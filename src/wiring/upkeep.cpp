#include "wiring/upkeep.h"

#include "changes/inbounds/migrate.h"
#include "core/program/executable.h"

namespace wiring {
namespace {

void migrate(db::Database& database, const Clock& clock) {
  store::Writer writer(database, clock);
  store::ClientTombstones tombstones(clock);
  store::ClientTables tables(tombstones);
  (void)changes::MigrateDB(database, writer, tables);  // it has logged a failure
}

// The next reconcile also clears the note of a refusal whose cause is gone, such as a release that was
// undone.
Result<void> restart(Core& core, Control& control) {
  Result<void> restarted = control.Core.RestartXrayService();
  if (!restarted) core.Xray.SetToNeedReconcile();
  return restarted;
}

}  // namespace

Upkeep::Upkeep(Storage& storage, Core& core, Outside& outside, Host& host, Control& control, Hooks hooks)
    : Downloads(
          outside.Http, [&outside] { return outside.Egress.PanelEgressProxyURL(); },
          host::Downloads::Options::Of(storage.Environment)),
      InstalledCore{.Executable = core::GetBinaryPath(storage.Environment),
                    .GeodataFolder = core::GeodataFolder(storage.Environment),
                    .IsRunning = [&core] { return core.Xray.IsXrayRunning(); },
                    .Stop = [&control] { return control.Core.StopXrayService(); },
                    .Restart = [&core, &control] { return restart(core, control); }},
      CoreReleases(Downloads, InstalledCore, storage.Now),
      Geofiles(Downloads, InstalledCore),
      Backups({.Environment = storage.Environment,
               .Database = storage.Database,
               .Settings = storage.Settings,
               .PublicAddress = host.Monitor.PublicAddress},
              storage.Now),
      Import({.Environment = storage.Environment,
              .Database = storage.Database,
              .Codec = storage.Codec,
              .Core = InstalledCore},
             {.Migrate = [&storage](db::Database& database) { migrate(database, storage.Now); },
              .DatabaseReplaced = std::move(hooks.DatabaseReplaced)}) {}

void Upkeep::RemoveLeftovers() const {
  CoreReleases.RemoveLeftovers();
  Geofiles.RemoveLeftovers();
  Backups.RemoveLeftovers();
  Import.RemoveLeftovers();
}

}  // namespace wiring
