#include "base/logging/logger.h"
#include "changes/traffic/core_traffic.h"
#include "net/url.h"

namespace changes {
namespace {

constexpr std::chrono::seconds patience(3);

}  // namespace

net::Request TrafficReportRequest(std::string url, const core::CoreTraffic& traffic) {
  return {.Method = "POST",
          .Url = std::move(url),
          .Headers = {{"Content-Type", "application/json; charset=UTF-8"}, {"Connection", "close"}},
          .Body = fmt::format(R"({{"clientTraffics":{},"inboundTraffics":{}}})", ToJson(traffic.Clients).Text,
                              ToJson(traffic.Tags).Text),
          .Redirects = 0,
          .Time = patience,
          .BodyLimit = 4096,
          .LongBody = net::Request::IsCut};
}

void ReportTraffic(const Context& context, const net::HttpClient& http, const store::Settings& settings,
                   const core::CoreTraffic& traffic) {
  const auto isWanted = settings.Get<&AllSetting::ExternalTrafficInformEnable>();
  if (logger::WarnIfFailed(isWanted, "get ExternalTrafficInformEnable failed")) return;
  if (!*isWanted || (traffic.Tags.empty() && traffic.Clients.empty())) return;

  const auto address = settings.Get<&AllSetting::ExternalTrafficInformURI>();
  if (logger::WarnIfFailed(address, "get ExternalTrafficInformURI failed")) return;
  const Context limited = context.WithTimeout(patience);
  const auto url = net::SanitizePublicHTTPURL(limited, *address, false);
  if (logger::WarnIfFailed(url, "ExternalTrafficInformURI blocked")) return;
  logger::WarnIfFailed(http.Send(limited, TrafficReportRequest(*url, traffic)),
                       "POST ExternalTrafficInformURI failed");
}

}  // namespace changes
