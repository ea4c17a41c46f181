/*
 * Puts the API's routes under /panel/api and leads each request through the same gates: the caller
 * is identified, their scope is compared with the route, and only then does the handler run. Its
 * answer goes through ToResponse, while refusals are built here.
 */
#include "api/frame.h"

#include "api/answer.h"
#include "api/callers.h"
#include "api/tables.h"

namespace api {
namespace {

// Strangers who show no sign of knowing the API get a bare 404, which hides it.
web::Response refuseStranger(const web::Request& request) {
  const bool knowsTheApi = request.GetHeader("Authorization").starts_with("Bearer ") ||
                           request.GetHeader("X-Requested-With") == "XMLHttpRequest";
  return web::Bare(knowsTheApi ? 401 : 404);
}

web::Response refuseScope() {
  return {.Status = 403,
          .Body = R"({"msg":"this API token is not permitted to access this endpoint","success":false})"};
}

web::Response serve(const Services& panel, const Route& route, web::Request& request) {
  const auto caller = Authenticate(panel, request);
  if (!caller) return refuseStranger(request);
  if (!MayCall(*caller, route, request.Method)) return refuseScope();
  return ToResponse(panel, route, request, route.Handler(panel, request));
}

}  // namespace

void Mount(web::Router& router, const Services& panel) {
  // The router keeps references to the services and to the routes, so both must outlive it.
  for (const auto& table : AllTables())
    for (const Route& route : table)
      router.Add(route.Method, fmt::format("/panel/api{}", route.Pattern),
                 [&panel, &route](web::Request& request) { return serve(panel, route, request); });
}

}  // namespace api
