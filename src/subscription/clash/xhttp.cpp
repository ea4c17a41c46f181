/*
 * Translates the core's XHTTP settings into the options that Clash apps read. Tables pair the
 * names on both sides, and copyTexts walks them for plain text options. Numbers, the reuse
 * settings and the headers have rules of their own, because the types that are written differ
 * between them. What is unset or a default is left out, so the result can be empty.
 */
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/stream/client_values.h"
#include "subscription/clash/stream.h"

namespace subscription::clash {
namespace {

// One row of the tables below. A core key may have several rows, which write its value under
// several Clash keys.
struct Renamed {
  std::string_view Core;
  std::string_view Clash;
};

// Of two rows for one Clash key, the later wins. Clients differ in their names for the session's options.
constexpr Renamed textOptions[] = {
    {"path", "path"},
    {"mode", "mode"},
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
    {"scMaxEachPostBytes", "sc-max-each-post-bytes"},
    {"scMinPostsIntervalMs", "sc-min-posts-interval-ms"},
};

// Kept apart from textOptions because these are copied only when "xPaddingObfsMode" is on.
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

// The default is looked up by the core's name. A default is skipped rather than written, so a
// later row that holds one leaves the value of an earlier row in place.
void copyTexts(const json::value& settings, std::span<const Renamed> keys, json::object& options) {
  for (const Renamed& key : keys)
    if (const std::string_view text = FindText(settings, key.Core); !IsXhttpDefault(key.Core, text))
      SetIfGiven(options, key.Clash, text);
}

// The number 0 and the empty string count as unset, and so does a value of any other type, such as
// null, a boolean or an object.
bool isSet(const json::value& value) {
  return value.is_number() ? value.to_number<double>() != 0
                           : value.is_string() && !value.get_string().empty();
}

json::object reuseSettings(const json::value& xmux) {
  json::object settings;
  // These values are always written as strings, since the core allows a number or a text: 16
  // becomes "16", while "16-32" stays as it is.
  for (const Renamed& key : reuseOptions)
    if (const json::value& value = At(xmux, key.Core); isSet(value))
      settings[key.Clash] = value.is_string() ? value : json::value(CompactJson(value));
  // Unlike the values above, the period keeps its JSON type. The test is for nonzero, not for
  // positive, so a negative period is passed on.
  if (const json::value& period = At(xmux, "hKeepAlivePeriod"); IntegerOf(period) != 0)
    settings["h-keep-alive-period"] = period;
  return settings;
}

// mihomo refuses a value that it can't turn into a string.
json::object headersWithoutHost(const json::value& headers) {
  // Names are compared without regard to case, so "Host" and "HOST" both go. Headers that are not
  // an object give an empty result.
  json::object kept;
  if (headers.is_object())
    for (const auto& [name, value] : headers.get_object())
      if (!EqualIgnoringCase(name, "host") && (value.is_string() || value.is_number())) kept[name] = value;
  return kept;
}

}  // namespace

json::object BuildXhttpClashOpts(const json::value& settings) {
  json::object options;
  // The host has a key of its own here, which is why headersWithoutHost drops it from the headers.
  SetIfGiven(options, "host", TransportHost(settings));
  copyTexts(settings, textOptions, options);
  // Only a JSON true turns this on; the text "true" or the number 1 does not.
  if (At(settings, "noGRPCHeader") == true) options["no-grpc-header"] = true;
  if (At(settings, "xPaddingObfsMode") == true) {
    options["x-padding-obfs-mode"] = true;
    copyTexts(settings, paddingOptions, options);
  }
  if (const json::value& size = At(settings, "uplinkChunkSize"); isSet(size))
    options["uplink-chunk-size"] = size;
  SetIfGiven(options, "reuse-settings", reuseSettings(At(settings, "xmux")));
  SetIfGiven(options, "headers", headersWithoutHost(At(settings, "headers")));
  return options;
}

}  // namespace subscription::clash
