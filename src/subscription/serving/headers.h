// The headers that accompany a subscription in every format: usage, title, routing and the apps' own sets.
// Thread-safe.
#pragma once

#include "base/text/pattern.h"
#include "model/panel/all_setting.h"
#include "subscription/serving/metadata.h"
#include "web/http.h"

namespace subscription {

class JsonRouting;
class RemoteRoutingResolver;

class CommonHeaders {
 public:
  // The arguments must outlive it.
  CommonHeaders(const AllSetting& settings, RemoteRoutingResolver& resolver, JsonRouting& jsonRouting);

  void Apply(std::string_view userAgent, const std::string& userinfo, const Metadata& metadata,
             web::Response& response) const;

  // Returns the line that takes the place of the "Routing" header in Incy's list of links, or "".
  std::string IncyRoutingLine(std::string_view userAgent) const;

 private:
  // `rules` are the ones that are meant for this app, if any.
  std::string routing(const std::string& rules) const;

  const AllSetting& settings_;
  RemoteRoutingResolver& resolver_;
  JsonRouting& jsonRouting_;
  const Pattern happ_ = Pattern::Compile(R"((?i)\bhapp\b)").value();
  const Pattern incy_ = Pattern::Compile(R"((?i)\bincy\b)").value();
  const std::vector<web::Header> happHeaders_;
  const std::vector<web::Header> incyHeaders_;
};

// The response headers from which the apps Happ and Incy configure themselves. A setting that is empty or
// invalid yields no header.
std::vector<web::Header> HappHeaders(const AllSetting& settings);
std::vector<web::Header> IncyHeaders(const AllSetting& settings);

}  // namespace subscription
