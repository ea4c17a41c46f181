/*
 * Assembles the panel's HTTP side: the constructor mounts pages, login, API and websocket on one
 * router and wraps it in a chain of middleware, which Answer enters. ServerOptions gives the
 * server predicates that judge a request on their own, by its path, method and login.
 */
#include "api/site.h"

#include "api/frame/callers.h"
#include "api/mount.h"
#include "web/base_path.h"
#include "web/sessions.h"
#include "web/steps.h"

namespace api {

Site::Site(const Services& panel, LoginSources login, PageSources pages, SiteOptions options)
    : panel_(panel), login_(std::move(login)), pages_(std::move(pages)), options_(std::move(options)) {
  // The members are passed on, because the parameters have been moved from.
  MountPages(router_, panel, pages_);
  MountLogin(router_, panel, login_);
  Mount(router_, panel);
  MountLive(router_, panel);

  const auto sessions = [&panel](web::Request& request, const web::Handler& next) {
    return panel.Sessions.Step(request, next);
  };
  // The innermost handler holds `this`, so a site must not be copied or moved after construction.
  answer_ = web::Around({web::TrustProxies(TrustedProxies(panel)), web::SecurityHeaders(options_.OnlyTls),
                         web::CheckDomain({options_.Domain}), web::CompressAnswers, sessions},
                        [this](web::Request& request) {
                          request.BasePath = options_.BasePath;
                          return router_.Handle(request);
                        });
}

web::ServerOptions Site::ServerOptions() const {
  // A path outside the base path becomes "", so a POST to it counts as one outside the API.
  const auto below = [basePath = options_.BasePath](const web::Request& request) {
    return web::PathBelow(basePath, request.Path()).value_or("");
  };
  return {
      .AnsweredAtOnce =
          [this](const web::Request& request) {
            const auto path = web::PathBelow(options_.BasePath, request.Path());
            if (!path) return false;
            const bool isLoginPage = path->empty() && request.Method == "GET";
            return IsPlainFile(*path) || (isLoginPage && !panel_.Sessions.HasLogin(request));
          },
      // Only the API's POST routes take long bodies, and they authenticate the caller before they read one.
      .HasShortBody =
          [below](const web::Request& request) {
            if (request.Method != "POST") return request.Incoming != nullptr;
            return !below(request).starts_with("panel/api/");
          },
  };
}

}  // namespace api
