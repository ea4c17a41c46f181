// The routes that need no login: login, logout, the CSRF token, the two-factor flag and the sponsors that the
// login page shows (host/sponsors.h).
#pragma once

#include "api/frame/services.h"
#include "base/limits/login_limiter.h"
#include "base/threads/event_bus.h"
#include "web/router.h"

namespace api {

struct LoginSources {
  LoginLimiter& Limiter;
  EventBus& Events;  // gets a "login.attempt" event for each success or failure
};

// `panel` and `sources` must outlive the router.
void MountLogin(web::Router& router, const Services& panel, const LoginSources& sources);

}  // namespace api
