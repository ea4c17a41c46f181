// Tests of outbounds, and the scan for sites that a REALITY inbound can pose as. Either may take minutes.
#include "api/routes/tables.h"
#include "base/text/text.h"
#include "net/url.h"
#include "outbounds/reality/scan.h"
#include "wiring/outbounds.h"
#include "wiring/servers.h"
#include "wiring/storage.h"

namespace api {
namespace {

constexpr const char* cantScan = "pages.inbounds.toasts.scanRealityTargetError";

// Outbounds -----------------------------------------------------------------------------------------------

struct OutboundTestForm {
  RawJson Outbound;
  RawJson AllOutbounds;
  std::string Mode;
  RawJson MayInterrupt;  // a form sends a text

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&OutboundTestForm::Outbound>("outbound"),
        Key<&OutboundTestForm::AllOutbounds>("allOutbounds"),
        Key<&OutboundTestForm::Mode>("mode"),
        Key<&OutboundTestForm::MayInterrupt>("mayInterrupt"),
    };
    return fields;
  }
};

struct OutboundsTestForm {
  RawJson Outbounds;
  RawJson AllOutbounds;
  std::string Mode;
  RawJson MayInterrupt;  // a form sends a text

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&OutboundsTestForm::Outbounds>("outbounds"),
        Key<&OutboundsTestForm::AllOutbounds>("allOutbounds"),
        Key<&OutboundsTestForm::Mode>("mode"),
        Key<&OutboundsTestForm::MayInterrupt>("mayInterrupt"),
    };
    return fields;
  }
};

Result<outbounds::TestRequest> requestOf(const Services& panel, const Context& caller, const auto& form) {
  panel.Servers.AmneziaWGSync.ApplyOutbounds(caller);  // for one that has just been saved
  const std::string url = panel.Storage.Settings.GetXrayOutboundTestUrl().value_or("");
  // Where the panel can't find the page's host, the outbounds' servers may.
  if (const auto checked = net::SanitizePublicHTTPURL(caller, url, false);
      !checked && checked.error().Is(net::PrivateAddress))
    return tl::unexpected(checked.error());
  return outbounds::TestRequest{.Mode = form.Mode,
                                .Url = url,
                                .AllOutbounds = form.AllOutbounds.Text,
                                .MayInterrupt = form.MayInterrupt.Text == "true"};
}

Answer testOutbound(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<OutboundTestForm>(request));
  if (form.Outbound.Text.empty()) return Fail("outbound parameter is required\n");
  const auto asked = TRY(requestOf(panel, request.UntilStop, form));
  return panel.Outbounds.Tests.TestOutbound(request.UntilStop, form.Outbound.Text, asked);
}

Answer testOutbounds(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<OutboundsTestForm>(request));
  if (form.Outbounds.Text.empty()) return Fail("outbounds parameter is required\n");
  const auto asked = TRY(requestOf(panel, request.UntilStop, form));
  return TRY(panel.Outbounds.Tests.TestOutbounds(request.UntilStop, form.Outbounds.Text, asked));
}

// REALITY targets -----------------------------------------------------------------------------------------

struct ScanForm {
  std::string Target;
  std::string Sni;
  RawJson Xver;  // a form sends a text, JSON a number
  RawJson AllowPrivate;  // only "true" allows it

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&ScanForm::Target>("target"),
        Key<&ScanForm::Sni>("sni"),
        Key<&ScanForm::Xver>("xver"),
        Key<&ScanForm::AllowPrivate>("allowPrivate"),
    };
    return fields;
  }
};

struct ScansForm {
  std::string Targets;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&ScansForm::Targets>("targets")};
    return fields;
  }
};

Answer scanRealityTarget(const Services&, web::Request& request) {
  const auto form = TRY(ReadBody<ScanForm>(request));
  const std::int64_t version = ParseInteger(form.Xver.Text).value_or(0);
  const bool allowsPrivate = form.AllowPrivate.Text == "true";
  const outbounds::RealityScanResult scanned = TRY(outbounds::ScanRealityTarget(
      request.UntilStop, {.Address = form.Target,
                          .ServerName = form.Sni,
                          .ProxyProtocol = static_cast<int>(std::clamp<std::int64_t>(version, 0, 2)),
                          .Reach = allowsPrivate ? net::Reach::Private : net::Reach::Public}));
  if (allowsPrivate && scanned.PrivateTarget)
    logger::Info("reality scan reached private target {} with the operator opt-in", scanned.Target);
  return scanned;
}

Answer scanRealityTargets(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<ScansForm>(request));
  return outbounds::ScanRealityTargets(request.UntilStop,
                                       outbounds::RealityTargets(panel.Storage.Settings, form.Targets));
}

constexpr Route outboundTrialRoutes[] = {
    {.Method = "POST",
     .Pattern = "/xray/testOutbound",
     .Handler = testOutbound,
     .Failed = WentWrong,
     .Summary = "Test an outbound: with mode tcp by connecting to its servers, else by fetching a page "
                "through a core of its own; mode real measures the first request. A tunnel in use is tested "
                "through the running core. One that a test would stop for others needs mayInterrupt",
     .Body = Shape<OutboundTestForm>(),
     .Reply = Shape<outbounds::TestOutboundResult>(),
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/xray/testOutbounds",
     .Handler = testOutbounds,
     .Failed = WentWrong,
     .Summary = "Test up to 50 outbounds in the same way",
     .Body = Shape<OutboundsTestForm>(),
     .Reply = ListShape<outbounds::TestOutboundResult>(),
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/server/scanRealityTarget",
     .Handler = scanRealityTarget,
     .Failed = cantScan,
     .Summary = "Tell whether a REALITY inbound can pose as a site",
     .Body = {.Example = R"({"target": "example.org:443", "sni": "", "xver": 0, "allowPrivate": false})"},
     .Reply = Shape<outbounds::RealityScanResult>(),
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/server/scanRealityTargets",
     .Handler = scanRealityTargets,
     .Failed = cantScan,
     .Summary = "The same for a list of sites, addresses and ranges with commas, or without one for the "
                "candidates in the settings; the best come first",
     .Body = Shape<ScansForm>(),
     .Reply = ListShape<outbounds::RealityScanResult>(),
     .ChangesNothing = true},
};

}  // namespace

std::span<const Route> OutboundTrialRoutes() { return outboundTrialRoutes; }

}  // namespace api
