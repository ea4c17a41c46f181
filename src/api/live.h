// The websocket through which open pages get live data.
#pragma once

#include "api/frame/services.h"
#include "changes/hooks.h"
#include "web/router.h"

namespace api {

// Adds the route "/ws". `panel` must outlive the router.
void MountLive(web::Router& router, const Services& panel);

// Sends the open pages fresh data, or a hint to fetch it. It may read all inbounds, so call it without locks.
void NotifyPages(const Services& panel, changes::Stale stale);

}  // namespace api
