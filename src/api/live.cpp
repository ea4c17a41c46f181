#include "api/frame/callers.h"
#include "api/frame/hub.h"
#include "api/mount.h"
#include "base/encoding/hash.h"
#include "base/logging/stranger_log.h"
#include "base/text/text.h"
#include "net/url.h"
#include "store/views/inbound_lists.h"
#include "web/sessions.h"
#include "web/websocket_frames.h"
#include "wiring/access.h"
#include "wiring/storage.h"

namespace api {
namespace {

// Pages fetch longer lists by themselves.
constexpr std::int64_t mostPushedRows = 5000;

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

// Browsers also show the visitor's cookie to a page on another port of this host, but not his token. A
// websocket can send that only as the name of its protocol.
bool showsToken(const Services& panel, web::Request& request) {
  const std::string wanted = panel.Sessions.Read(request).CsrfToken;
  return !wanted.empty() && EqualInConstantTime(request.GetHeader("Sec-WebSocket-Protocol"), wanted);
}

// Asks as for a new request, since the session may have ended meanwhile.
bool isStillLoggedIn(const Services& panel, web::Request request) {
  const auto user = GetLoginUser(panel, request);
  return !user || *user;
}

web::Response refuse(int status, std::string_view reason) {
  logger::Error("Failed to upgrade WebSocket connection: {}", reason);
  return web::Bare(status);
}

web::Response openWebSocket(const Services& panel, web::Request& request) {
  const auto user = GetLoginUser(panel, request);
  if (!user) return DatabaseIsAway(user.error().Text);
  if (!*user) {
    logger::WarnAboutStranger("Unauthorized WebSocket connection attempt from {}",
                              GetRemoteIp(panel, request));
    return web::Bare(401);
  }
  if (!isFromHere(request)) return refuse(403, "request origin not allowed");
  if (!showsToken(panel, request)) return refuse(403, "the page doesn't show the session's token");
  if (const auto agreed = web::AcceptWebSocket(request); !agreed) return refuse(400, agreed.error().Text);
  const auto wanted = request.Query("brief") == "1" ? Audience::Brief : Audience::Full;
  const web::Request asked{.Headers = request.Headers, .OverTls = request.OverTls};
  return {.Upgraded = [&panel, asked, wanted](std::shared_ptr<web::WebSocket> connection) {
    panel.Hub.Join(
        std::move(connection), [&panel, asked] { return isStillLoggedIn(panel, asked); }, wanted);
  }};
}

// Fails if the list is too long to push or can't be read.
Result<void> pushInbounds(const Services& panel) {
  wiring::Storage& storage = panel.Storage;
  const std::int64_t userId = TRY(panel.Access.Users.GetFirstUser()).Id;
  if (TRY(store::CountClientStats(storage.Database, userId)) > mostPushedRows) return Fail("too many rows");
  const store::InboundLists lists(storage.Database, storage.Settings);
  panel.Hub.Broadcast("inbounds", ToJson(TRY(lists.GetInbounds(userId))), Audience::Full);
  return {};
}

}  // namespace

void MountLive(web::Router& router, const Services& panel) {
  router.Add("GET", "/ws", [&](web::Request& request) { return openWebSocket(panel, request); });
}

void NotifyPages(const Services& panel, changes::Stale stale) {
  if (!panel.Hub.HasClients()) return;
  switch (stale) {
    case changes::Stale::Clients: return panel.Hub.BroadcastInvalidate("clients");
    case changes::Stale::InboundFields: return panel.Hub.BroadcastInvalidate("inbounds");
    case changes::Stale::Inbounds: {
      const bool isPushed = !panel.Hub.HasClients(Audience::Full) || pushInbounds(panel);
      panel.Hub.BroadcastInvalidate("inbounds", isPushed ? Audience::Brief : Audience::Everyone);
      return panel.Hub.BroadcastInvalidate("clients");
    }
  }
}

}  // namespace api
