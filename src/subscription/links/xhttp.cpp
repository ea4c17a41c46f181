#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/stream/client_values.h"
#include "subscription/links/parameters.h"

namespace subscription {
namespace {

constexpr std::string_view textOptions[] = {"mode",
                                            "xPaddingBytes",
                                            "uplinkHTTPMethod",
                                            "sessionIDTable",
                                            "sessionIDLength",
                                            "seqPlacement",
                                            "seqKey",
                                            "uplinkDataPlacement",
                                            "uplinkDataKey",
                                            "uplinkChunkSize",
                                            "scMaxEachPostBytes",
                                            "scMinPostsIntervalMs"};

constexpr std::string_view paddingOptions[] = {"xPaddingKey", "xPaddingHeader", "xPaddingPlacement",
                                               "xPaddingMethod"};

// Current and legacy name. Links carry both, for apps of any age.
constexpr std::pair<std::string_view, std::string_view> renamedOptions[] = {
    {"sessionIDPlacement", "sessionPlacement"}, {"sessionIDKey", "sessionKey"}};

void copyTexts(const json::object& settings, std::span<const std::string_view> options, json::object& extra) {
  for (const std::string_view option : options)
    if (const std::string_view text = FindText(settings, option);
        !text.empty() && !IsXhttpDefault(option, text))
      extra[option] = text;
}

bool copyIfTrue(const json::object& settings, std::string_view key, json::object& extra) {
  if (At(settings, key) != true) return false;
  extra[key] = true;
  return true;
}

void copyIfFilled(const json::object& settings, std::string_view key, json::object& extra) {
  const json::object* object = FindObject(settings, key);
  if ((object && !object->empty()) || !Elements(settings, key).empty()) extra[key] = settings.at(key);
}

void copyHeaders(const json::object& settings, json::object& extra) {
  const json::object* headers = FindObject(settings, "headers");
  if (!headers) return;
  json::object kept;
  for (const auto& header : *headers)
    if (!EqualIgnoringCase(header.key(), "host")) kept[header.key()] = header.value();
  if (!kept.empty()) extra["headers"] = std::move(kept);
}

}  // namespace

json::object BuildXhttpExtra(const json::object& settings) {
  json::object extra;
  copyTexts(settings, textOptions, extra);
  if (copyIfTrue(settings, "xPaddingObfsMode", extra)) copyTexts(settings, paddingOptions, extra);
  for (const auto& [current, legacy] : renamedOptions) {
    const std::string_view text = FindText(settings, FindText(settings, current).empty() ? legacy : current);
    if (text.empty()) continue;
    extra[current] = text;
    extra[legacy] = text;
  }
  if (const json::value* size = settings.if_contains("uplinkChunkSize");
      size && size->is_number() && !EqualJson(*size, 0))
    extra["uplinkChunkSize"] = *size;
  copyIfTrue(settings, "noGRPCHeader", extra);
  copyIfFilled(settings, "xmux", extra);
  copyIfFilled(settings, "downloadSettings", extra);
  copyHeaders(settings, extra);
  return extra;
}

}  // namespace subscription
