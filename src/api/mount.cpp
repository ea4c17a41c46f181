#include "api/mount.h"

#include "api/frame/answer.h"
#include "api/frame/body_text.h"
#include "api/frame/callers.h"
#include "api/routes/tables.h"
#include "store/nodes/marks.h"
#include "web/steps.h"
#include "wiring/storage.h"
#include "wiring/upkeep.h"

namespace api {
namespace {

// An unauthenticated request that doesn't look like an API call gets a bare 404, which hides the API.
web::Response refuseStranger(const Services& panel, web::Request& request) {
  const bool knowsTheApi = request.GetHeader("Authorization").starts_with("Bearer ") || IsAjax(request);
  if (!knowsTheApi) return web::Bare(404);
  if (CanAuthenticate(panel, request)) return web::Bare(401);
  return DatabaseIsAway();
}

web::Response refuseScope() {
  return {.Status = 403,
          .Body = R"({"msg":"this API token is not permitted to access this endpoint","success":false})"};
}

// PostgreSQL reads a name only up to a NUL, so it would find a client that the inbounds' entries don't have.
Answer handle(const Services& panel, const Route& route, web::Request& request) {
  for (const auto& [name, value] : request.Parameters) TRY(CheckBodyText(value));
  return route.Handler(panel, request);
}

bool changesInbounds(const Route& route) {
  const std::string_view pattern = route.Pattern;
  return route.Method != std::string_view("GET") &&
         (pattern.starts_with("/inbounds/") || pattern.starts_with("/clients/"));
}

web::Response run(const Services& panel, const Route& route, web::Request& request) {
  const UnixMs begun = panel.Now();
  Answer answer = handle(panel, route, request);
  const bool isPending = answer.Value && !answer.Whole && changesInbounds(route) &&
                         store::WaitsForNode(panel.Storage.Database, begun);
  web::Response response = ToResponse(panel, route, request, std::move(answer));
  if (isPending) SayNodePending(response);
  return response;
}

web::Response serve(const Services& panel, const Route& route, web::Request& request,
                    std::optional<Scope> caller) {
  if (!caller) return refuseStranger(panel, request);
  if (!MayCall(*caller, route, request.Method)) return refuseScope();
  return web::UnpackBody(request, [&](web::Request& unpacked) {
    const CsrfToken place = route.File ? CsrfToken::InHeader : CsrfToken::InHeaderOrForm;
    if (IsForged(panel, unpacked, place)) return web::Bare(403);
    return run(panel, route, unpacked);
  });
}

// Receives the rest of a body without holding up an import, however slow the line is.
void receiveBody(const Services& panel, web::Request& request) {
  const host::Gate::Leave away(panel.Upkeep.Gate);
  std::ignore = request.ReadBody();  // the handler gets the error
}

web::Response serveBehindGate(const Services& panel, const Route& route, web::Request& request) {
  const host::Gate::Pass pass(panel.Upkeep.Gate);
  if (request.Incoming && !route.File) {
    const auto caller = Authenticate(panel, request);
    if (caller && MayCall(*caller, route, request.Method)) receiveBody(panel, request);
  }
  // Authenticates again, as an import may have replaced the users meanwhile.
  return serve(panel, route, request, Authenticate(panel, request));
}

// Holds no pass during the work: an import would wait for its own, and for those of work that takes minutes.
web::Response serveWithoutPass(const Services& panel, const Route& route, web::Request& request) {
  const auto caller = [&] {
    const host::Gate::Pass pass(panel.Upkeep.Gate);
    return Authenticate(panel, request);
  }();
  return serve(panel, route, request, caller);
}

}  // namespace

void Mount(web::Router& router, const Services& panel) {
  for (const auto& table : AllTables())
    for (const Route& route : table)
      router.Add(route.Method, fmt::format("/panel/api{}", route.Pattern),
                 [&panel, &route, answer = route.IsLong ? serveWithoutPass : serveBehindGate](
                     web::Request& request) { return answer(panel, route, request); });
}

}  // namespace api
