// Serves the front end: the login page, the panel's page under each of its URLs, and the static files.
#pragma once

#include "api/frame/services.h"
#include "base/time/time.h"
#include "web/files.h"
#include "web/router.h"

namespace api {

struct PageSources {
  const web::Files& FrontEnd;
  UnixMs ProcessStart;  // sent as the pages' Last-Modified
};

// Also installs the handler for requests that match no route. `panel` and `sources` must outlive the router.
void MountPages(web::Router& router, const Services& panel, const PageSources& sources);

// Returns whether this path, relative to the base path, is that of a static file, which can be served without
// blocking.
bool IsPlainFile(std::string_view path);

}  // namespace api
