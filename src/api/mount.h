// Connects the route tables to a router, with authentication, the scope and CSRF checks, and the response
// envelope.
#pragma once

#include "api/frame/route.h"
#include "web/router.h"

namespace api {

// Adds all routes below "/panel/api". `panel` must outlive the router.
void Mount(web::Router& router, const Services& panel);

}  // namespace api
