#include "changes/traffic/report.h"

#include "base/logging/logger.h"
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
  if (!isWanted) return logger::Warning("get ExternalTrafficInformEnable failed: {}", isWanted.error().Text);
  if (!*isWanted || (traffic.Tags.empty() && traffic.Clients.empty())) return;

  const auto address = settings.Get<&AllSetting::ExternalTrafficInformURI>();
  if (!address) return logger::Warning("get ExternalTrafficInformURI failed: {}", address.error().Text);
  const Context limited = context.WithTimeout(patience);
  const auto url = net::SanitizePublicHTTPURL(limited, *address, false);
  if (!url) return logger::Warning("ExternalTrafficInformURI blocked: {}", url.error().Text);
  if (const auto sent = http.Send(limited, TrafficReportRequest(*url, traffic)); !sent)
    logger::Warning("POST ExternalTrafficInformURI failed: {}", sent.error().Text);
}

}  // namespace changes
