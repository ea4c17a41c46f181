#include <gtest/gtest.h>

#include "base/text/text.h"
#include "subscription/serving/headers.h"

namespace subscription {
namespace {

using Texts = std::map<std::string, std::string>;

std::string headersWith(const Texts& texts, std::vector<web::Header> (*headersOf)(const AllSetting&)) {
  AllSetting settings{.SubHappLocalProxyAuth = ""};
  for (const Field& field : AllSetting::Fields())
    if (texts.contains(field.Json)) SetText(settings, field, texts.at(field.Json));
  std::vector<std::string> lines;
  for (const web::Header& header : headersOf(settings)) lines.push_back(header.Name + ": " + header.Value);
  return Join(lines, " | ");
}

TEST(AppHeadersTest, HappGetsItsOwnWords) {
  const std::pair<Texts, const char*> cases[] = {
      {{{"subHappSubInfoButtonText", "x"}, {"subHappSubExpireButtonLink", "x"}, {"subHappPerAppList", "x"}},
       ""},
      {{{"subHappLocalProxyAuth", " auto "}}, "Socks-Auth-Mode: auto | Http-Auth-Mode: auto"},
      {{{"subHappSubInfoText", "a\r\nb"}, {"subHappSubInfoColor", "Success"}},
       "Sub-Info-Color: green | Sub-Info-Text: ab"},
      {{{"subHappSubInfoText", "a"}, {"subHappSubInfoColor", "#F00"}},
       "Sub-Info-Color: #F00 | Sub-Info-Text: a"},
      {{{"subHappPerAppMode", "OFF"}}, "Per-App-Proxy-Mode: OFF"},
      {{{"subHappPerAppMode", "Exclude"}, {"subHappPerAppList", " a,b "}},
       "Per-App-Proxy-Mode: bypass | Per-App-Proxy-List: a,b"},
      {{{"subHappAutoConnect", "true"}, {"subHappAutoConnectType", "Fastest"}, {"subHappPingType", "HTTP"}},
       "Ping-Type: proxy | Subscription-Autoconnect: 1 | Subscription-Autoconnect-Type: lowestdelay"},
  };
  for (const auto& [texts, expected] : cases) EXPECT_EQ(headersWith(texts, HappHeaders), expected);
}

TEST(AppHeadersTest, IncyGetsOnlyValidValues) {
  const std::pair<Texts, const char*> cases[] = {
      {{{"subIncyBannerBgColor", "red"},
        {"subIncyFragmentPackets", "2"},
        {"subIncyHideUrl", "maybe"},
        {"subIncySortOrder", "pingname"},
        {"subIncyNoisesDelay", "1\n2"}},
       ""},
      {{{"subIncyProfileDescription", "plain"}, {"subIncyBannerText", "é"}},
       "Profile-Description: plain | Banner-Text: base64:w6k="},
      {{{"subIncyHideUrl", " YES"}, {"subIncyHideCheck", "off"}}, "Hide-Url: 1 | Hide-Check: 0"},
      {{{"subIncyPerAppList", " a.b\r\nc , d,"}}, "Per-App-Proxy-List: a.b,c,d"},
      {{{"subIncyFragmentLength", "10-20"}, {"subIncyFragmentPackets", "TLSHello"}},
       "Fragmentation-Length: 10-20 | Fragmentation-Packets: tlshello"},
  };
  for (const auto& [texts, expected] : cases) EXPECT_EQ(headersWith(texts, IncyHeaders), expected);
}

}  // namespace
}  // namespace subscription
