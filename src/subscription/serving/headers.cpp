#include "subscription/serving/headers.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "subscription/routing/json_routing.h"
#include "subscription/routing/resolver.h"

namespace subscription {

CommonHeaders::CommonHeaders(const AllSetting& settings, RemoteRoutingResolver& resolver,
                             JsonRouting& jsonRouting)
    : settings_(settings),
      resolver_(resolver),
      jsonRouting_(jsonRouting),
      happHeaders_(HappHeaders(settings)),
      incyHeaders_(IncyHeaders(settings)) {}

void CommonHeaders::Apply(std::string_view userAgent, const std::string& userinfo, const Metadata& metadata,
                          web::Response& response) const {
  // An empty value sets nothing.
  const auto set = [&](std::string name, std::string value) {
    if (value.empty()) return;
    std::erase_if(response.Headers, [&](const web::Header& header) { return header.Name == name; });
    response.Headers.push_back({std::move(name), std::move(value)});
  };
  const auto encoded = [](const std::string& text) {
    return text.empty() ? "" : "base64:" + Base64Encode(text);
  };

  set("Subscription-Userinfo", userinfo);
  set("Profile-Update-Interval", std::to_string(settings_.SubUpdates));
  set("Profile-Title", encoded(metadata.Title));
  set("Support-Url", metadata.SupportUrl);
  set("Profile-Web-Page-Url", metadata.ProfileUrl);
  set("Announce", encoded(metadata.Announce));

  // Happ keeps a switch on until it is told "0".
  const bool isHapp = settings_.SubHappAutoDetect && happ_.FoundIn(userAgent);
  const bool isIncy = incy_.FoundIn(userAgent);
  const char* off = isHapp ? "0" : "";
  set("Routing-Enable", settings_.SubEnableRouting && !isIncy ? "true" : off);
  set("Routing", routing(isIncy ? "" : settings_.SubRoutingRules));
  set("Hide-Settings", settings_.SubHideSettings ? "1" : off);

  if (isHapp)
    for (const web::Header& header : happHeaders_) set(header.Name, header.Value);
  if (isIncy && settings_.SubIncyAppAutoDetect)
    for (const web::Header& header : incyHeaders_) set(header.Name, header.Value);
}

std::string CommonHeaders::IncyRoutingLine(std::string_view userAgent) const {
  if (!settings_.SubIncyEnableRouting || !incy_.FoundIn(userAgent)) return "";
  const std::string line = ResolveIncyRoutingSource(settings_.SubIncyRoutingRules).value_or("");
  return Trim(line).empty() ? "" : line;
}

std::string CommonHeaders::routing(const std::string& rules) const {
  if (Trim(rules).empty()) return jsonRouting_.JsonRoutingHeaderSource(settings_.SubJsonRoutingRules);
  return resolver_.ResolveRoutingSource(RemoteRoutingKind::Happ, rules).value_or("");
}

}  // namespace subscription
