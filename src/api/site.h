// Everything that the panel serves over HTTP: pages, login, API and websocket, behind the middleware that
// every request passes.
//
//   const api::Site site(services, login, pages, {.BasePath = "/secret/"});
//   web::Server::Start(listener, site.ServerOptions(), [&](auto& r) { return site.Answer(r); }, workers);
#pragma once

#include "api/mount.h"
#include "web/server.h"

namespace api {

struct SiteOptions {
  std::string BasePath = "/";  // see web/base_path.h
  std::string Domain;  // other hosts are refused, unless it is empty
  bool OnlyTls = false;  // sends the HSTS header
};

// What the constructor's arguments refer to must outlive the site, and the site must outlive every request.
class Site {
 public:
  Site(const Services& panel, LoginSources login, PageSources pages, SiteOptions options);

  web::Response Answer(web::Request& request) const { return answer_(request); }

  // Returns the server options that select the requests that need no worker thread (static files, and the
  // login page for strangers), and those whose body must be short (POSTs outside the API, which need no
  // authentication).
  web::ServerOptions ServerOptions() const;

 private:
  const Services& panel_;
  const LoginSources login_;
  const PageSources pages_;
  const SiteOptions options_;
  web::Router router_;
  web::Handler answer_;
};

}  // namespace api
