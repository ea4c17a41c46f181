// The parts of the site, each of which adds its routes to a router. What they are given must outlive it.
#pragma once

#include "api/frame/route.h"
#include "api/frame/services.h"
#include "base/limits/login_limiter.h"
#include "base/threads/event_bus.h"
#include "base/time/time.h"
#include "changes/hooks.h"
#include "web/files.h"
#include "web/router.h"

namespace api {

// Adds all routes below "/panel/api", from their tables, with authentication, the scope and CSRF checks, and
// the response envelope.
void Mount(web::Router& router, const Services& panel);

struct LoginSources {
  LoginLimiter& Limiter;
  EventBus& Events;  // gets a "login.attempt" event for each success or failure
};

// Adds the routes that need no login: login, logout, the CSRF token, the two-factor flag and the sponsors
// that the login page shows (host/sponsors.h).
void MountLogin(web::Router& router, const Services& panel, const LoginSources& sources);

struct PageSources {
  const web::Files& FrontEnd;
  UnixMs ProcessStart;  // sent as the pages' Last-Modified
};

// Serves the front end: the login page, the panel's page under each of its URLs, and the static files. Also
// installs the handler for requests that match no route.
void MountPages(web::Router& router, const Services& panel, const PageSources& sources);

// Returns whether this path, relative to the base path, is that of a static file, which can be served without
// blocking.
bool IsPlainFile(std::string_view path);

// Adds "/ws", the websocket through which open pages get live data.
void MountLive(web::Router& router, const Services& panel);

// Sends the open pages fresh data, or a hint to fetch it. It may read all inbounds, so call it without locks.
void NotifyPages(const Services& panel, changes::Stale stale);

}  // namespace api
