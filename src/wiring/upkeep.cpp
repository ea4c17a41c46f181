/*
 * Connects the services that fetch a core or geofiles, back up the database and import one. Those
 * that replace something share InstalledCore, a set of callbacks by which they look at, stop and
 * restart the core without knowing the other wings. An import also migrates the database it is
 * given and, through its hooks, lets the panel forget the old rows and run its own servers again.
 */
#include "wiring/upkeep.h"

#include "base/threads/errand.h"
#include "changes/inbounds/migrate.h"
#include "core/program/executable.h"

namespace wiring {
namespace {

// Works on the database it is given, which needn't be the one in the storage. Hence it makes a
// writer, settings and tombstones of its own and borrows just the clock, the codec and the
// environment.
void migrate(db::Database& database, const Storage& storage) {
  store::Writer writer(database, storage.Now);
  const store::Settings settings(database, writer, storage.Codec, storage.Environment);
  store::ClientTombstones tombstones(storage.Now);
  store::ClientTables tables(tombstones);
  (void)changes::MigrateDB(database, writer, tables, settings);  // it has logged a failure
}

std::shared_ptr<const void> runningProcess(const core::XrayService& xray) {
  // Asked for once, so that the process that is checked is also the one that is returned, even if
  // the core restarts in between.
  const auto process = xray.CurrentProcess();
  return process && process->IsRunning() ? process : nullptr;
}

// A new core or geofile stands on nothing that was read before its download, which may outlast an import.
std::function<Result<void>()> asErrand(Storage& storage, std::function<Result<void>()> work) {
  return [&storage, work = std::move(work)] {
    // Made anew at each call, before the work starts, and kept until the work has returned.
    const Errand errand(storage.Database.UntilReplaced());
    return work();
  };
}

}  // namespace

Upkeep::Upkeep(Storage& storage, Core& core, Outside& outside, Host& host, Traffic& traffic, Control& control,
               Hooks hooks)
    : Downloads(outside.Http, outside.Proxy, host::Downloads::Options::Of(storage.Environment)),
      InstalledCore{
          .Executable = core::GetBinaryPath(storage.Environment),
          .GeodataFolder = core::GeodataFolder(storage.Environment),
          .Running = [&core] { return runningProcess(core.Xray); },
          .Stop = [&control] { return control.Core.StopXrayService(); },
          .Restart = asErrand(storage, [&control] { return control.Core.RestartXrayService(); }),
          .Reconcile = asErrand(storage, [&core] { return core.Xray.RestartXray(core::Force::No); })},
      CoreReleases(Downloads, InstalledCore, storage.Now),
      Geofiles(Downloads, InstalledCore),
      Backups({.Environment = storage.Environment,
               .Database = storage.Database,
               .Settings = storage.Settings,
               .PublicAddress = host.Monitor.PublicAddress},
              storage.Now),
      Import({.Environment = storage.Environment,
              .Database = storage.Database,
              .Writer = storage.Writer,
              .Settings = storage.Settings,
              .Codec = storage.Codec,
              .Core = InstalledCore},
             {.Migrate = [&storage](db::Database& database) { migrate(database, storage); },
              .DatabaseReplaced = std::move(hooks.DatabaseReplaced),
              .ServeAgain =
                  [&traffic] {
                    for (changes::ServerTraffic& servers : traffic.OwnServers) servers.Run();
                  }}) {}

void Upkeep::RemoveLeftovers() const {
  CoreReleases.RemoveLeftovers();
  Geofiles.RemoveLeftovers();
  Backups.RemoveLeftovers();
  Import.RemoveLeftovers();
}

}  // namespace wiring
