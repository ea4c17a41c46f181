// What stands open to everybody below the base path: the login page's calls.
#pragma once

#include "api/frame/services.h"
#include "api/login_limiter.h"
#include "base/event_bus.h"
#include "web/router.h"

namespace api {

struct LoginSources {
  LoginLimiter& Limiter;
  EventBus& Events;  // hears of every attempt
};

// All of it must outlive the router.
void MountLogin(web::Router& router, const Services& panel, const LoginSources& sources);

}  // namespace api
