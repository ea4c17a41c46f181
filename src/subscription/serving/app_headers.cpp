#include "base/encoding/encoding.h"
#include "base/text/pattern.h"
#include "base/text/text.h"
#include "subscription/serving/headers.h"

namespace subscription {
namespace {

using Headers = std::vector<web::Header>;
using Synonyms = std::initializer_list<std::pair<std::string_view, std::string_view>>;

std::string sanitizeHeaderValue(std::string_view text) {
  std::string value = Trim(text);
  std::erase_if(value, [](char c) { return c == '\r' || c == '\n'; });
  return value;
}

// Replaces a known word, in any letter case, by the one that the app understands.
std::string translated(std::string_view text, Synonyms synonyms) {
  const std::string value = sanitizeHeaderValue(text);
  for (const auto& [word, meaning] : synonyms)
    if (EqualIgnoringCase(value, word)) return std::string(meaning);
  return value;
}

std::string when(bool condition, std::string value) { return condition ? std::move(value) : ""; }

std::string incyHeaderText(std::string_view text) {
  const std::string value = sanitizeHeaderValue(text);
  const bool isPrintable = std::ranges::all_of(value, [](char c) { return c >= ' ' && c <= '~'; });
  return isPrintable ? value : "base64:" + Base64Encode(value);
}

std::string incyMatch(std::string_view text, std::string_view pattern) {
  const std::string value = Trim(text);
  return when(Pattern::Compile(fmt::format("^(?:{})$", pattern))->FoundIn(value), value);
}

// `words` are separated by "|".
std::string incyEnum(std::string_view text, std::string_view words) {
  return incyMatch(LowerAscii(text), words);
}

std::string incyOnOff(std::string_view text) {
  if (!incyEnum(text, "1|on|yes|true").empty()) return "1";
  return when(!incyEnum(text, "0|no|off|false").empty(), "0");
}

std::string incyPackageList(std::string text) {
  std::ranges::replace_if(
      text, [](char c) { return c == '\r' || c == '\n'; }, ',');
  return Join(CommaList(text), ",");
}

Headers withoutEmpty(Headers headers) {
  std::erase_if(headers, [](const web::Header& header) { return header.Value.empty(); });
  return headers;
}

}  // namespace

Headers HappHeaders(const AllSetting& settings) {
  const auto& clean = sanitizeHeaderValue;
  const bool hasInfo = !clean(settings.SubHappSubInfoText).empty();
  const std::string color = translated(settings.SubHappSubInfoColor, {{"", "blue"},
                                                                      {"info", "blue"},
                                                                      {"primary", "blue"},
                                                                      {"danger", "red"},
                                                                      {"warning", "red"},
                                                                      {"success", "green"}});
  const std::string autoConnect =
      translated(settings.SubHappAutoConnectType, {{"last", "lastused"}, {"fastest", "lowestdelay"}});
  const std::string perApp =
      translated(settings.SubHappPerAppMode, {{"exclude", "bypass"}, {"include", "on"}});
  const bool isPerApp = !perApp.empty() && perApp != "off";

  return withoutEmpty({
      {"Providerid", clean(settings.SubHappProviderId)},
      {"New-Url", clean(settings.SubHappNewUrl)},
      {"Fallback-Url", clean(settings.SubHappFallbackUrl)},
      {"Sub-Info-Color", when(hasInfo, color)},
      {"Sub-Info-Text", clean(settings.SubHappSubInfoText)},
      {"Sub-Info-Button-Text", when(hasInfo, clean(settings.SubHappSubInfoButtonText))},
      {"Sub-Info-Button-Link", when(hasInfo, clean(settings.SubHappSubInfoButtonLink))},
      {"Sub-Expire", when(settings.SubHappSubExpire, "1")},
      {"Sub-Expire-Button-Link", when(settings.SubHappSubExpire, clean(settings.SubHappSubExpireButtonLink))},
      {"Notification-Subs-Expire", when(settings.SubHappNotificationExpire, "1")},
      {"No-Limit-Enabled", when(settings.SubHappNoLimit, "1")},
      {"Subscription-Always-Hwid-Enable", when(settings.SubHappAlwaysHwid, "1")},
      {"Tun-Mode", clean(settings.SubHappTunMode)},
      {"Tun-Type", clean(settings.SubHappTunType)},
      {"Exclude-Routes", Trim(settings.SubHappExcludeRoutes)},
      {"Exclude-Apns-Enable", when(settings.SubHappExcludeApns, "true")},
      {"Color-Profile", clean(settings.SubHappColorProfile)},
      {"Ping-Type", translated(settings.SubHappPingType, {{"http", "proxy"}})},
      {"Subscription-Autoconnect", when(settings.SubHappAutoConnect, "1")},
      {"Subscription-Autoconnect-Type", when(settings.SubHappAutoConnect, autoConnect)},
      {"Socks-Auth-Mode", clean(settings.SubHappLocalProxyAuth)},
      {"Http-Auth-Mode", clean(settings.SubHappLocalProxyAuth)},
      {"Per-App-Proxy-Mode", when(isPerApp, perApp)},
      {"Per-App-Proxy-List", when(isPerApp, Trim(settings.SubHappPerAppList))},
  });
}

Headers IncyHeaders(const AllSetting& settings) {
  const auto& clean = sanitizeHeaderValue;
  constexpr std::string_view color = "#[0-9a-fA-F]{3,8}";
  constexpr std::string_view numberOrRange = R"(\d+(-\d+)?)";

  return withoutEmpty({
      {"Profile-Description", incyHeaderText(settings.SubIncyProfileDescription)},
      {"Sort-Order", incyEnum(settings.SubIncySortOrder, "none|ping|name")},
      {"Support-Email", clean(settings.SubIncySupportEmail)},
      {"Announce-Url", clean(settings.SubIncyAnnounceUrl)},
      {"Premium-Url", clean(settings.SubIncyPremiumUrl)},
      {"Banner-Text", incyHeaderText(settings.SubIncyBannerText)},
      {"Banner-Button-Text", incyHeaderText(settings.SubIncyBannerButtonText)},
      {"Banner-Button-Url", clean(settings.SubIncyBannerButtonUrl)},
      {"Banner-Bg-Color", incyMatch(settings.SubIncyBannerBgColor, color)},
      {"Banner-Button-Color", incyMatch(settings.SubIncyBannerButtonColor, color)},
      {"Hide-Url", incyOnOff(settings.SubIncyHideUrl)},
      {"Hide-Check", incyOnOff(settings.SubIncyHideCheck)},
      {"No-Limit-Enabled", incyOnOff(settings.SubIncyNoLimitEnabled)},
      {"Per-App-Proxy-Enable", incyOnOff(settings.SubIncyPerAppEnable)},
      {"Per-App-Proxy-Mode", incyEnum(settings.SubIncyPerAppMode, "bypass|proxy")},
      {"Per-App-Proxy-List", incyPackageList(settings.SubIncyPerAppList)},
      {"Fragmentation-Enable", incyOnOff(settings.SubIncyFragmentationEnable)},
      {"Fragmentation-Length", incyMatch(settings.SubIncyFragmentLength, numberOrRange)},
      {"Fragmentation-Interval", incyMatch(settings.SubIncyFragmentInterval, numberOrRange)},
      {"Fragmentation-Packets", incyEnum(settings.SubIncyFragmentPackets, R"(tlshello|all|1|\d+-\d+)")},
      {"Noises-Enable", incyOnOff(settings.SubIncyNoisesEnable)},
      {"Noises-Type", incyEnum(settings.SubIncyNoisesType, "rand|str|hex")},
      {"Noises-Packet", clean(settings.SubIncyNoisesPacket)},
      {"Noises-Delay", incyMatch(settings.SubIncyNoisesDelay, numberOrRange)},
      {"Server-Address-Resolve-Enable", incyOnOff(settings.SubIncyResolveEnable)},
      {"Server-Address-Resolve-Dns-Domain", clean(settings.SubIncyResolveDnsDomain)},
      {"Server-Address-Resolve-Dns-Ip", clean(settings.SubIncyResolveDnsIp)},
  });
}

}  // namespace subscription
