// What browsers open: the login page, the panel's page under each of its addresses, and the files beside
// them.
#pragma once

#include "api/frame/services.h"
#include "base/time.h"
#include "web/files.h"
#include "web/router.h"

namespace api {

struct PageSources {
  const web::Files& FrontEnd;
  UnixMs ProcessStart;  // when the pages changed last
};

// Takes the requests without a route, too. All of it must outlive the router.
void MountPages(web::Router& router, const Services& panel, const PageSources& sources);

// Whether this path below the base path is that of a file, which needs neither the database nor time.
bool IsPlainFile(std::string_view path);

}  // namespace api
