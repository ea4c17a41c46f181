// All that the panel answers over HTTP: its pages, the login, the API and live data, behind the steps that
// every request passes.
//
//   const api::Site site(services, {...}, {.BasePath = "/secret/"});
//   web::Server::Start(listener, site.Options(tls), site.Answer(), workers)
#pragma once

#include "api/login.h"
#include "api/pages.h"

namespace api {

struct SiteOptions {
  std::string BasePath = "/";  // begins and ends with "/"
  std::string Domain;  // other hosts are refused, unless it is empty
  bool OnlyTls = false;  // browsers never come without TLS again
};

// Everything that is handed over must outlive the site, and the site every request.
class Site {
 public:
  Site(const Services& panel, LoginParts login, PageParts pages, SiteOptions options);

  web::Response Answer(web::Request& request) const { return answer_(request); }

  // For web::ServerOptions.
  bool AnswersAtOnce(const web::Request& request) const { return IsForPlainFile(request, options_.BasePath); }

 private:
  const LoginParts login_;
  const PageParts pages_;
  const SiteOptions options_;
  web::Router router_;
  web::Handler answer_;
};

}  // namespace api
