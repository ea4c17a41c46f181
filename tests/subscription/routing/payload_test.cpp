#include "subscription/routing/payload.h"

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"

namespace {

using subscription::NormalizeHappRouting;

TEST(HappRouting, WrapsJsonAndKeepsAValidDeeplink) {
  const std::string urlSafe = "happ://routing/add/" + Base64Encode(R"({"a":"???>"})", Base64::UrlUnpadded);
  const std::pair<std::string, std::string> cases[] = {
      {"\n{\"b\": {\"d\": 1.0, \"c\": \"<&>\"},\n \"a\": []}\n",
       "happ://routing/onadd/" + Base64Encode(R"({"a":[],"b":{"c":"\u003c\u0026\u003e","d":1}})")},
      {" happ://routing/off\n", "happ://routing/off"},
      {urlSafe + "\r\n", urlSafe},
  };
  for (const auto& [text, expected] : cases)
    EXPECT_EQ(NormalizeHappRouting(text).value_or("refused"), expected);
}

TEST(HappRouting, RefusesAnythingElse) {
  constexpr const char* neither = "Happ response is neither routing JSON nor a routing deeplink";
  const std::pair<std::string, const char*> cases[] = {
      {" ", "empty Happ routing response"},
      {"{} {}", "invalid Happ routing JSON: "},
      {"happ://routing/add/e3\r\n0=", "Happ deeplink must be a single line"},
      {"null", neither},
      {"HAPP://routing/off", neither},
      {"happ://routing/onadd/", neither},
      {"incy://routing/onadd/e30=", neither},
      {"happ://routing/onadd/!!", "invalid Happ routing payload: "},
      {"happ://routing/onadd/" + Base64Encode("[]"), "invalid Happ routing payload JSON: "},
      {"happ://routing/onadd/" + Base64Encode("null"),
       "invalid Happ routing payload JSON: expected a JSON object"},
  };
  for (const auto& [text, error] : cases) {
    const auto value = NormalizeHappRouting(text);
    EXPECT_THAT(value ? "no error" : value.error().Text, testing::StartsWith(error)) << text;
  }
}

}  // namespace
