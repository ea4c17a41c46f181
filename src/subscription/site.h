// Answers the requests to the subscription server: chooses the format, checks the device, adds the headers.
// Thread-safe.
//
// Strangers reach it by design. A path holds the subscription id, which is a credential, so no path is
// logged.
#pragma once

#include "store/clients/devices.h"
#include "subscription/clash/document.h"
#include "subscription/collect/collector.h"
#include "subscription/serving/fetch_log.h"
#include "subscription/serving/headers.h"
#include "subscription/serving/long_documents.h"
#include "subscription/serving/page.h"
#include "subscription/serving/routes.h"
#include "subscription/xray/document.h"

namespace subscription {

class Site {
 public:
  struct Sources {
    db::Share& Database;
    const store::Settings& Settings;
    const subscription::Collector& Collector;
    RemoteRoutingResolver& Routing;
    subscription::JsonRouting& JsonRouting;
    store::Devices& Devices;
    FetchLog& Fetches;
    const web::Files& FrontEnd;
    std::function<bool(const std::vector<std::string>& emails)> IsAnyOnline;
    net::ServedCertificates& Certificates;
    std::function<std::int64_t()> FreeMemory;  // see LongDocuments
  };

  // `settings` hold until the next restart.
  static Result<std::shared_ptr<Site>> Open(Sources sources, AllSetting settings);

  web::Response Answer(web::Request& request);

  // Whether the request is for an embedded file, which Answer sends without blocking.
  bool IsAsset(const web::Request& request) const { return !routes_.AssetOf(request.Path()).empty(); }

 private:
  struct Visit;

  Site(Sources sources, AllSetting settings, Metadata metadata, std::vector<std::string> domains);

  web::Response route(web::Request& request);
  Result<web::Response> serve(Format format, Visit& visit);
  Result<web::Response> hwidStatus(const Visit& visit);
  Result<std::string_view> refusalOf(Visit& visit);

  Result<std::optional<json::object>> buildSubPageData(Visit& visit);
  Result<web::Response> serveSubPage(Visit& visit);
  Result<web::Response> serveInfo(Visit& visit);

  // Each format responds with 404 if the subscription has nothing in it.
  Result<web::Response> serveDetected(Visit& visit);
  Result<web::Response> serveLinks(Visit& visit);
  Result<web::Response> serveJsonBody(Visit& visit, SubJsonService::Shape shape, const char* type);
  Result<web::Response> serveClashBody(Visit& visit);

  // For an app, fails unless the client may have its device.
  Result<Content> collect(Visit& visit, Format format, Audience audience = Audience::App);
  Metadata metadataFor(const Visit& visit, const Content& content) const;
  web::Response deliver(const Visit& visit, const Content& content, const char* type, std::string body);

  const Sources sources_;
  const AllSetting settings_;
  const Metadata metadata_;
  const Routes routes_;
  const std::optional<Pattern> clashUserAgent_;  // nullopt unless Clash is detected on the plain route
  const std::optional<Pattern> jsonUserAgent_;  // nullopt unless JSON is detected on the plain route
  const CommonHeaders headers_;
  const SubClashService clash_;
  SubJsonService json_;
  Page page_;
  LongDocuments longDocuments_;
  const web::Handler answer_;
};

}  // namespace subscription
