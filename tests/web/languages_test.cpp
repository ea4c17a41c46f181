#include "web/languages.h"

#include <gtest/gtest.h>

#include "web/http.h"

namespace {

TEST(LanguagesTest, TheClosestLanguageIsChosen) {
  const auto languages = web::Languages::Load().value();
  const struct {
    const char* accepted;
    const char* language;
  } cases[] = {
      {"", "en-US"},           {"de-DE", "de-DE"},  {"de", "de-DE"},
      {"de-AT,en", "de-DE"},   {"xx, de", "de-DE"}, {"en;q=0.5, de;q=0.8", "de-DE"},
      {"de;q=0, en", "en-US"}, {"xx", "en-US"},     {"zh-HK", "zh-TW"},
      {"zh-Hant-MO", "zh-TW"}, {"zh", "zh-CN"},
  };
  for (const auto& [accepted, language] : cases) EXPECT_EQ(languages.Choose(accepted), language) << accepted;
  EXPECT_EQ(languages.Of({.Headers = {{"Accept-Language", "de"}, {"Cookie", "a=b; lang=en-US"}}}), "en-US");
  EXPECT_EQ(languages.Of({.Headers = {{"Accept-Language", "de"}}}), "de-DE");
}

TEST(LanguagesTest, PlaceholdersAreFilledOnce) {
  const auto languages = web::Languages::Load().value();
  EXPECT_EQ(languages.Text("en-US", "tgbot.messages.port", {{"Port", "{{ .Port }}"}}),
            "🔌 Port: {{ .Port }}\r\n");
  EXPECT_EQ(languages.Text("xx", "fail"), "Failed");
  EXPECT_EQ(languages.Text("en-US", "get"), "");
  EXPECT_EQ(languages.TextOrId("en-US", "get"), "get");
}

}  // namespace
