#include "api/live.h"

#include "api/frame/callers.h"
#include "base/logger.h"
#include "base/text.h"
#include "db/record.h"
#include "net/url.h"
#include "store/panel/users.h"
#include "web/hub.h"
#include "web/websocket_frames.h"

namespace api {
namespace {

// A page of another site must not use the visitor's login. Ports don't count.
bool isFromHere(const web::Request& request) {
  std::string_view origin = request.GetHeader("Origin");
  if (origin.empty()) return true;
  const auto scheme = origin.find("://");
  if (scheme == origin.npos) return false;
  origin.remove_prefix(scheme + 3);
  const std::string host = net::HostWithoutPort(origin.substr(0, origin.find('/')));
  return !host.empty() && EqualIgnoringCase(host, net::HostWithoutPort(request.GetHeader("Host")));
}

bool isStillLoggedIn(const Services& panel, const User& user) {
  const auto stored = panel.Users.GetUser(user.Id);
  if (!stored) return !stored.error().Is(db::NotFound);
  return stored->LoginEpoch == user.LoginEpoch;
}

web::Response refuse(int status, std::string_view reason) {
  logger::Error("Failed to upgrade WebSocket connection: {}", reason);
  return web::Bare(status);
}

web::Response openWebSocket(const Services& panel, web::Request& request) {
  const auto user = GetLoginUser(panel, request);
  if (!user) {
    logger::Warning("Unauthorized WebSocket connection attempt from {}", GetRemoteIp(panel, request));
    return web::Bare(401);
  }
  if (!isFromHere(request)) return refuse(403, "request origin not allowed");
  if (const auto agreed = web::AcceptWebSocket(request); !agreed) return refuse(400, agreed.error().Text);
  return {.Upgraded = [&panel, user = *user](std::shared_ptr<web::WebSocket> connection) {
    panel.Hub.Join(std::move(connection), [&panel, user] { return isStillLoggedIn(panel, user); });
  }};
}

}  // namespace

void MountLive(web::Router& router, const Services& panel) {
  router.Add("GET", "/ws", [&](web::Request& request) { return openWebSocket(panel, request); });
}

}  // namespace api
