// All that the panel answers over HTTP: its pages, the login, the API and live data, behind the steps that
// every request passes.
//
//   const api::Site site(services, login, pages, {.BasePath = "/secret/"});
//   web::Server::Start(listener, site.ServerOptions(), [&](auto& r) { return site.Answer(r); }, workers);
#pragma once

#include "api/login.h"
#include "api/pages.h"
#include "web/server.h"

namespace api {

struct SiteOptions {
  std::string BasePath = "/";  // see web/base_path.h
  std::string Domain;  // other hosts are refused, unless it is empty
  bool OnlyTls = false;  // browsers never come without TLS again
};

// Everything that is handed over must outlive the site, and the site every request.
class Site {
 public:
  Site(const Services& panel, LoginSources login, PageSources pages, SiteOptions options);

  web::Response Answer(web::Request& request) const { return answer_(request); }

  // Tells a server which requests need no worker, and which anybody may send.
  web::ServerOptions ServerOptions() const;

 private:
  const LoginSources login_;
  const PageSources pages_;
  const SiteOptions options_;
  web::Router router_;
  web::Handler answer_;
};

}  // namespace api
