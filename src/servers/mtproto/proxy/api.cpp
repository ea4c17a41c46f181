#include "servers/mtproto/proxy/api.h"

#include "base/encoding/hash.h"
#include "web/router.h"

namespace servers::mtproto {
namespace {

web::Response refuse(int status, const Error& error) {
  return {.Status = status, .Body = CompactJson(json::object{{"error", error.Text}})};
}

web::Response showUsage(Proxy& proxy) {
  json::object users;
  for (const auto& [name, usage] : proxy.CurrentUsage())
    users[name] = {
        {"connections", usage.Connections}, {"bytes_in", usage.BytesIn}, {"bytes_out", usage.BytesOut}};
  return {.Body = CompactJson(json::object{{"users", std::move(users)}})};
}

Result<ClientList> readClients(web::Request& request) {
  request.LongestBody = 64 << 20;
  TRY(request.ReadBody());
  const json::object body = TRY(ParseJsonObject(request.Body));
  const json::object* const secrets = FindObject(body, "secrets");
  if (!secrets || body.size() != 1) return Fail("the body must have secrets, and nothing else");
  return ReadClients(*secrets);
}

web::Response setClients(Proxy& proxy, web::Request& request) {
  const auto clients = readClients(request);
  if (!clients) return refuse(400, clients.error());
  proxy.SetClients(*clients);
  return web::Bare(200);
}

}  // namespace

web::Handler ApiOf(Proxy& proxy, std::string token) {
  web::Router router;
  router.Add("GET", "/stats", [&proxy](web::Request&) { return showUsage(proxy); });
  router.Add("PUT", "/secrets", [&proxy](web::Request& request) { return setClients(proxy, request); });
  router.Add("POST", "/secrets/:name/reset-quota", [&proxy](web::Request& request) {
    return web::Bare(proxy.ResetQuota(request.Parameters.at("name")) ? 200 : 404);
  });
  return [router = std::move(router), expected = "Bearer " + token](web::Request& request) {
    if (!EqualInConstantTime(request.GetHeader("Authorization"), expected)) return web::Bare(401);
    return router.Handle(request);
  };
}

}  // namespace servers::mtproto
