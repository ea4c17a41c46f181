// The websocket through which open pages get live data.
#pragma once

#include "api/frame/services.h"
#include "web/router.h"

namespace api {

void MountLive(web::Router& router, const Services& panel);  // at "/ws"

}  // namespace api
