// The page that a client sees when it opens its subscription in a browser, and the same data as JSON.
// Thread-safe.
#pragma once

#include "store/panel/settings.h"
#include "subscription/links/list.h"
#include "subscription/serving/metadata.h"
#include "subscription/serving/theme.h"
#include "web/files.h"

namespace subscription {

class Page {
 public:
  struct Sources {
    const store::Settings& Settings;
    const web::Files& FrontEnd;
    std::function<bool(const std::vector<std::string>& emails)> IsAnyOnline;
  };

  // `started` holds the settings with which the server started, and must outlive the page.
  Page(Sources sources, const AllSetting& started) : sources_(std::move(sources)), started_(started) {}

  // Returns what the page shows; docs/subscription-page.md lists the members. `scheme` is that of the
  // request.
  Result<json::object> Context(const Content& content, const std::vector<ShareLink>& links,
                               const Metadata& metadata, std::string_view scheme) const;

  // Responds with the operator's template if there is a usable one, and else with the built-in page.
  web::Response Html(const json::object& context);

  // Responds with the context in JSON, without the links.
  static web::Response Info(json::object context);

 private:
  const Sources sources_;
  const AllSetting& started_;
  Theme theme_;
};

}  // namespace subscription
