#include "subscription/links/xhttp.h"

#include "base/text.h"

namespace subscription {
namespace {

struct TextOption {
  std::string_view Key;
  std::string_view Default = {};
};

constexpr TextOption textOptions[] = {{"mode"},
                                      {"xPaddingBytes"},
                                      {"uplinkHTTPMethod"},
                                      {"sessionIDTable"},
                                      {"sessionIDLength"},
                                      {"seqPlacement"},
                                      {"seqKey"},
                                      {"uplinkDataPlacement"},
                                      {"uplinkDataKey"},
                                      {"uplinkChunkSize"},
                                      {"scMaxEachPostBytes", "1000000"},
                                      {"scMinPostsIntervalMs", "30"}};

constexpr TextOption paddingOptions[] = {
    {"xPaddingKey"}, {"xPaddingHeader"}, {"xPaddingPlacement"}, {"xPaddingMethod"}};

// Current and legacy name. Links carry both, for apps of any age.
constexpr std::pair<std::string_view, std::string_view> renamedOptions[] = {
    {"sessionIDPlacement", "sessionPlacement"}, {"sessionIDKey", "sessionKey"}};

void copyTexts(const json::object& settings, std::span<const TextOption> options, json::object& extra) {
  for (const TextOption& option : options)
    if (const std::string_view text = FindText(settings, option.Key); !text.empty() && text != option.Default)
      extra[option.Key] = text;
}

bool copyIfTrue(const json::object& settings, std::string_view key, json::object& extra) {
  const json::value* flag = settings.if_contains(key);
  if (!flag || *flag != true) return false;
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

// The download stream is meant for clients, but it may have been pasted from a server's stream.
void removeServerKeys(json::object& download) {
  if (json::object* reality = FindObject(download, "realitySettings"))
    for (const char* key : {"privateKey", "mldsa65Seed"}) reality->erase(key);
  if (json::object* tls = FindObject(download, "tlsSettings")) {
    tls->erase("echServerKeys");
    const auto hasKey = [](const json::value& pair) {
      return FindMember(pair, "key") || FindMember(pair, "keyFile");
    };
    if (std::ranges::any_of(Elements(*tls, "certificates"), hasKey)) tls->erase("certificates");
  }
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
  if (json::object* download = FindObject(extra, "downloadSettings")) removeServerKeys(*download);
  copyHeaders(settings, extra);
  return extra;
}

}  // namespace subscription
