#include "subscription/clash/xhttp.h"

#include "base/text.h"
#include "model/stream/client_values.h"
#include "subscription/clash/members.h"

namespace subscription::clash {
namespace {

// Of two rows for one Clash key, the later wins. Clients differ in their names for the session's options.
constexpr Renamed textOptions[] = {
    {"path", "path"},
    {"mode", "mode"},
    {"host", "host"},
    {"xPaddingBytes", "x-padding-bytes"},
    {"uplinkHTTPMethod", "uplink-http-method"},
    {"sessionPlacement", "session-id-placement"},
    {"sessionPlacement", "session-placement"},
    {"sessionKey", "session-id-key"},
    {"sessionKey", "session-key"},
    {"sessionIDPlacement", "session-id-placement"},
    {"sessionIDPlacement", "session-placement"},
    {"sessionIDKey", "session-id-key"},
    {"sessionIDKey", "session-key"},
    {"sessionIDTable", "session-id-table"},
    {"sessionIDTable", "session-table"},
    {"sessionIDLength", "session-id-length"},
    {"sessionIDLength", "session-length"},
    {"seqPlacement", "seq-placement"},
    {"seqKey", "seq-key"},
    {"uplinkDataPlacement", "uplink-data-placement"},
    {"uplinkDataKey", "uplink-data-key"},
};

constexpr Renamed paddingOptions[] = {
    {"xPaddingKey", "x-padding-key"},
    {"xPaddingHeader", "x-padding-header"},
    {"xPaddingPlacement", "x-padding-placement"},
    {"xPaddingMethod", "x-padding-method"},
};

constexpr Renamed reuseOptions[] = {
    {"maxConcurrency", "max-concurrency"},       {"maxConnections", "max-connections"},
    {"cMaxReuseTimes", "c-max-reuse-times"},     {"hMaxRequestTimes", "h-max-request-times"},
    {"hMaxReusableSecs", "h-max-reusable-secs"},
};

bool isSet(const json::value& value) {
  return value.is_number() ? value.to_number<double>() != 0
                           : value.is_string() && !value.get_string().empty();
}

json::object reuseSettings(const json::value& xmux) {
  json::object settings;
  for (const Renamed& key : reuseOptions)
    if (const json::value& value = At(xmux, key.Core); isSet(value))
      settings[key.Clash] = value.is_string() ? value : json::value(CompactJson(value));
  if (const json::value& period = At(xmux, "hKeepAlivePeriod"); IntegerOf(period) != 0)
    settings["h-keep-alive-period"] = period;
  return settings;
}

// mihomo refuses a value that it can't turn into a string.
json::object headersWithoutHost(const json::value& headers) {
  json::object kept;
  if (headers.is_object())
    for (const auto& [name, value] : headers.get_object())
      if (!EqualIgnoringCase(name, "host") && (value.is_string() || value.is_number())) kept[name] = value;
  return kept;
}

}  // namespace

json::object BuildXhttpClashOpts(const json::value& settings) {
  json::object options;
  Put(options, "host", SearchHost(FindMember(settings, "headers")));
  PutTexts(options, settings, textOptions);
  if (const std::string_view bytes = FindText(settings, "scMaxEachPostBytes"); bytes != "1000000")
    Put(options, "sc-max-each-post-bytes", bytes);
  if (const std::string_view interval = FindText(settings, "scMinPostsIntervalMs"); interval != "30")
    Put(options, "sc-min-posts-interval-ms", interval);
  if (At(settings, "noGRPCHeader") == true) options["no-grpc-header"] = true;
  if (At(settings, "xPaddingObfsMode") == true) {
    options["x-padding-obfs-mode"] = true;
    PutTexts(options, settings, paddingOptions);
  }
  if (const json::value& size = At(settings, "uplinkChunkSize"); isSet(size))
    options["uplink-chunk-size"] = size;
  PutMap(options, "reuse-settings", reuseSettings(At(settings, "xmux")));
  PutMap(options, "headers", headersWithoutHost(At(settings, "headers")));
  return options;
}

}  // namespace subscription::clash
