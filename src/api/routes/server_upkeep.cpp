// Releases of the core, geofiles, and the backup and import of the database.
#include "api/routes/tables.h"
#include "web/multipart.h"
#include "wiring/nodes.h"
#include "wiring/runtime.h"
#include "wiring/upkeep.h"

namespace api {
namespace {

// The routes that install a release or update geofiles name the same key for success and for
// failure, so its text has to suit both.
constexpr const char* coreInstalled = "pages.index.xraySwitchVersionPopover";
constexpr const char* geofileUpdated = "pages.index.geofileUpdatePopover";
constexpr const char* noBackup = "pages.index.getDatabaseError";
// Handlers ask for the restart before they have returned their answer. The delay leaves time to
// send it.
constexpr std::chrono::seconds restartDelay(3);

Answer getXrayVersion(const Services& panel, web::Request& request) {
  return json::value_from(TRY(panel.Upkeep.CoreReleases.GetXrayVersionsCached(request.UntilStop)));
}

Answer installXray(const Services& panel, web::Request& request) {
  return panel.Upkeep.CoreReleases.UpdateXray(request.UntilStop, request.Parameters.at("version"));
}

// Serves two routes. The one without a name in its path has no such parameter, so the lookup with
// [] yields an empty string, where at would throw. An empty name skips the check and means all
// known geofiles; "geoip.dat" is checked first and then updated alone.
Answer updateGeofile(const Services& panel, web::Request& request) {
  const std::string& name = request.Parameters["fileName"];
  if (!name.empty() && !host::IsValidGeofileName(name))
    return Fail("invalid filename: contains unsafe characters or path traversal patterns");
  return panel.Upkeep.Geofiles.UpdateGeofile(request.UntilStop, name);
}

// The answer only names the path of the file, so the file must outlive this function. The callback
// holds both the file and the place for that long. After sending it lets go of the file first, and
// the place stays taken until the callback itself is destroyed. If the response is dropped unsent,
// destroying the callback frees both.
web::Response download(host::BackupFile backup, Places::Place place) {
  auto file = std::make_shared<host::BackupFile>(std::move(backup));
  return {.ContentType = "application/octet-stream",
          .Headers = {{"Content-Disposition", "attachment; filename=" + file->Name}},
          .File = file->Path,
          .AfterSending = [place = std::move(place), file]() mutable { file.reset(); }};
}

// The place is taken before the backup is made, so a caller who gets none causes no work on the
// database. If GetDb fails, TRY returns and the place is given back as the local variable ends.
Answer getDb(const Services& panel, web::Request& request) {
  Places::Place place = TRY(panel.Upkeep.Backups.BeginDownload());
  return download(TRY(panel.Upkeep.Backups.GetDb(request.Caller, request.GetHeader("Host"))),
                  std::move(place));
}

// Keeps the same order as getDb and takes its place from the same Backups, so both kinds of
// download draw on one supply.
Answer getMigration(const Services& panel, web::Request&) {
  Places::Place place = TRY(panel.Upkeep.Backups.BeginDownload());
  return download(TRY(panel.Upkeep.Backups.GetMigration()), std::move(place));
}

// A field of the form wins over the query, even if it is empty, and the first of several fields
// with one name counts. With trial=true in the query and an empty trial in the form, the result is
// empty, which importDB doesn't take for a trial.
std::string valueOf(const Form& form, const web::Request& request, std::string_view name) {
  const auto field = std::ranges::find(form, name, &Form::value_type::first);
  return field == form.end() ? request.Query(name) : field->second;
}

// A browser shows no answer until it has sent its whole body.
Answer refuseUpload(web::Request& request, const Error& error) {
  // The body is read piece by piece and thrown away. A failed read becomes an empty piece through
  // value_or, so the loop ends on an error as well as at the end of the body.
  while (!request.ReadSome().value_or("").empty()) {
  }
  return Answer(error).Saying("pages.index.readDatabaseError");
}

// Saves the upload, imports it and restarts the panel. Errors up to the saving go through
// refuseUpload, because part of the body may still be unread; later ones can be returned at once.
Answer importDB(const Services& panel, web::Request& request) {
  const auto upload = panel.Upkeep.Import.NewUpload();
  if (!upload) return refuseUpload(request, upload.error());
  const auto form = web::SaveUpload(request, "db", upload->Path, upload->Room);
  // An error that quotes the upload's path is about the file on this server and not about what was
  // sent, so it gets words that say so. Other errors are passed on as they are.
  if (!form && form.error().Text.contains(upload->Path))
    return refuseUpload(request, Wrap(form.error(), "Error saving uploaded file").value());
  if (!form) return refuseUpload(request, form.error());
  // Just the exact texts "false" and "true" move these two away from their defaults. A missing
  // value, "0" or "False" keeps the host's settings, and a trial of "1" is still a takeover.
  const auto imported = panel.Upkeep.Import.ImportDB(
      *upload,
      valueOf(*form, request, "keepHostSettings") == "false" ? host::HostSettings::Replace
                                                             : host::HostSettings::Keep,
      valueOf(*form, request, "trial") == "true" ? host::Purpose::Trial : host::Purpose::TakeOver);
  // An error marked ImportStands comes from an import that has taken effect all the same. It must
  // not return here, or the panel would go on running without the restart that the new database
  // needs.
  if (!imported && !imported.error().Is(host::ImportStands)) return imported.error();
  panel.RestartPanel(restartDelay);
  if (imported) return json::value(Translate(panel, request, "pages.index.importDatabaseSuccess"));
  // The answer remains a failure, but carries "imported": true beside it, which tells a client
  // that this failure is followed by a restart.
  Answer failure(imported.error());
  failure.Beside = {R"({"imported":true})"};
  return failure;
}

// The job is told first, so it already expects reports when the takeover begins. It stays told
// even if TakeOver then returns an error.
Answer takeOver(const Services& panel, web::Request&) {
  panel.Nodes.TrafficSyncJob.ExpectReports();
  return panel.Runtime.Leadership.TakeOver();
}

Answer stepBack(const Services& panel, web::Request&) { return panel.Runtime.Leadership.StepBack(); }

// The restart is asked for only on success. The result is returned either way, so an error reaches
// the caller while the panel runs on.
Answer goOnAlone(const Services& panel, web::Request&) {
  const auto done = panel.Upkeep.Import.GoOnAlone();
  if (done) panel.RestartPanel(restartDelay);
  return done;
}

// For importDB, Query lists the names that the handler reads through valueOf, and File is the
// field name given to SaveUpload; a change in one place needs the same change in the other. The
// two downloads have no envelope because their answer is the file itself.
constexpr Route serverUpkeepRoutes[] = {
    {.Method = "GET",
     .Pattern = "/server/getXrayVersion",
     .Scopes = Monitor,
     .Handler = getXrayVersion,
     .Failed = "getVersion",
     .Summary = "List the releases of the core that can be installed",
     .Reply = {.Example = R"(["v26.7.28", "v26.6.27"])"}},
    {.Method = "POST",
     .Pattern = "/server/installXray/:version",
     .Handler = installXray,
     .Succeeded = coreInstalled,
     .Failed = coreInstalled,
     .Summary = "Download a release of the core, verify it and start it"},
    {.Method = "POST",
     .Pattern = "/server/updateGeofile",
     .Handler = updateGeofile,
     .Succeeded = geofileUpdated,
     .Failed = geofileUpdated,
     .Summary = "Update all known geofiles, and restart the core if one has changed"},
    {.Method = "POST",
     .Pattern = "/server/updateGeofile/:fileName",
     .Handler = updateGeofile,
     .Succeeded = geofileUpdated,
     .Failed = geofileUpdated,
     .Summary = "Update one geofile, such as geoip.dat, and restart the core if it has changed"},
    {.Method = "GET",
     .Pattern = "/server/getDb",
     .Handler = getDb,
     .Failed = noBackup,
     .Summary = "Download a backup: a SQLite file, or on PostgreSQL an archive of pg_dump",
     .HasEnvelope = false,
     .IsSecret = true},
    {.Method = "GET",
     .Pattern = "/server/getMigration",
     .Handler = getMigration,
     .Failed = noBackup,
     .Summary = "Download the database in a form that a panel on the other engine imports",
     .HasEnvelope = false,
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/server/importDB",
     .Handler = importDB,
     .Failed = "pages.index.importDatabaseError",
     .Summary =
         "Replace the database with a backup, then restart the core and the panel. With trial=true, the copy "
         "leads no nodes and runs no bots until takeOver is called",
     .Reply = {.Example = R"("The database has been successfully imported.")"},
     .Query = "keepHostSettings trial",
     .File = "db"},
    {.Method = "POST",
     .Pattern = "/server/takeOver",
     .Handler = takeOver,
     .Summary =
         "Have this panel lead its nodes, in place of another one that runs on a copy of its database"},
    {.Method = "POST",
     .Pattern = "/server/stepBack",
     .Handler = stepBack,
     .Summary = "Have this panel leave its nodes to another one that runs on a copy of its database"},
    {.Method = "POST",
     .Pattern = "/server/goOnAlone",
     .Handler = goOnAlone,
     .Summary =
         "Make a panel of its own of one whose nodes another panel leads on a copy of its database. It "
         "forgets these nodes, and its bots, mails and WireGuard outbounds are switched off. The core and "
         "the panel restart"},
};

}  // namespace

std::span<const Route> ServerUpkeepRoutes() { return serverUpkeepRoutes; }

}  // namespace api
