// The frame around all routes: who calls, what a token may do, and the form of the answers.
#pragma once

#include "api/frame/route.h"
#include "web/router.h"

namespace api {

// Puts the API below "panel/api". The services must outlive the router.
void Mount(web::Router& router, const Services& panel);

}  // namespace api
