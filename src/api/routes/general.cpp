#include "api/frame/route.h"
#include "api/routes/tables.h"
#include "notify/telegram/reports/reports.h"
#include "wiring/notify.h"

namespace api {
namespace {

Answer serveOpenApi(const Services&, web::Request& request) {
  return web::Response{.ContentType = "application/json; charset=utf-8",
                       .Body = CompactJson(DescribeApi(AllTables(), request.BasePath)),
                       .Headers = {{"Cache-Control", "public, max-age=300"}}};
}

Answer backUpToTelegram(const Services& panel, web::Request&) {
  panel.Notify.Telegram.Run("telegram backup", notify::telegram::SendBackupToAdmins);
  return web::Bare(200);
}

constexpr Route generalRoutes[] = {
    {.Method = "GET",
     .Pattern = "/openapi.json",
     .Handler = serveOpenApi,
     .Summary = "This description of the API, without the usual envelope",
     .Reply = {.Example = "{}"},
     .HasEnvelope = false},
    {.Method = "POST",
     .Pattern = "/backuptotgbot",
     .Handler = backUpToTelegram,
     .Summary = "Send a backup of the database to the admins of the Telegram bot; the answer is empty",
     .HasEnvelope = false},
};

}  // namespace

std::span<const Route> GeneralRoutes() { return generalRoutes; }

}  // namespace api
