/*
 * Checks the choice of a language from the request's headers, the agreement of all catalogues with
 * the English one, and the filling of placeholders. The catalogue test compares marks rather than
 * texts, so translations may differ in everything else.
 */
#include "web/languages.h"

#include <regex>

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "web/files.h"

namespace {

TEST(LanguagesTest, TheClosestLanguageIsChosen) {
  const web::Languages languages;
  std::string many = "de";
  // Puts twenty unknown languages before "de". The expected en-US shows that the search gives up
  // before it reaches the match.
  for (int i = 0; i < 20; ++i) many.insert(0, "xx,");
  // The highest weight wins, so de at 0.8 beats en at 0.5, and a weight of 0 rules a language out.
  // Hong Kong and Macao lead to zh-TW, Singapore and plain zh to zh-CN.
  const struct {
    std::string accepted;
    const char* language;
  } cases[] = {
      {"", "en-US"},           {"de-DE", "de-DE"},  {"de", "de-DE"},
      {"de-AT,en", "de-DE"},   {"xx, de", "de-DE"}, {"en;q=0.5, de;q=0.8", "de-DE"},
      {"de;q=0, en", "en-US"}, {"xx", "en-US"},     {"zh-HK", "zh-TW"},
      {"zh-Hant-MO", "zh-TW"}, {"zh", "zh-CN"},     {"zh-SG", "zh-CN"},
      {many, "en-US"},
  };
  for (const auto& [accepted, language] : cases) EXPECT_EQ(languages.Choose(accepted), language) << accepted;
  // The cookie outranks the header.
  EXPECT_EQ(languages.Of({.Headers = {{"Accept-Language", "de"}, {"Cookie", "a=b; lang=en-US"}}}), "en-US");
  EXPECT_EQ(languages.Of({.Headers = {{"Accept-Language", "de"}}}), "de-DE");
}

// What the code relies on in each text: its placeholders, tags and last line break. Users rely on the bots'
// commands in it.
std::map<std::string, std::multiset<std::string>> marksOf(const web::File& catalogue) {
  const std::regex mark(R"(\{\{[^}]*\}\}|</?(b|code)>|/[a-z]+|\r\n$)");
  std::map<std::string, std::multiset<std::string>> marks;
  const json::object texts = ParseJsonObject(catalogue.Bytes).value();
  for (const auto& [id, value] : texts) {
    const std::string text(value.as_string());
    // A multiset ignores the order, which a translation may change, but notices a mark that is
    // lost or doubled.
    marks[id] = {std::sregex_token_iterator(text.begin(), text.end(), mark), std::sregex_token_iterator()};
  }
  return marks;
}

TEST(LanguagesTest, EveryCatalogueFitsTheEnglishOne) {
  const web::Files catalogues = web::Catalogues();
  const auto english = marksOf(catalogues.at("en-US.json"));
  for (const auto& [name, catalogue] : catalogues) {
    auto translated = marksOf(catalogue);
    // Equal sizes, together with the check below that each English id exists, rule out extra ids.
    ASSERT_EQ(translated.size(), english.size()) << name;
    for (const auto& [id, marks] : english) {
      // Must come before the lookup by operator[], which would insert a missing id.
      ASSERT_TRUE(translated.contains(id)) << name << " " << id;
      EXPECT_EQ(translated[id], marks) << name << " " << id;
    }
  }
}

TEST(LanguagesTest, PlaceholdersAreFilledOnce) {
  const web::Languages languages;
  // A value that looks like a placeholder stays as it is. Html escapes the value but leaves the
  // catalogue's own tags alone.
  EXPECT_EQ(languages.Text("en-US", "tgbot.messages.port", {{"Port", "{{ .Port }}"}}),
            "🔌 Port: {{ .Port }}\r\n");
  EXPECT_EQ(languages.Html("en-US", "tgbot.messages.subURL", {{"URL", "a&b"}}),
            "🔗 Subscription: <code>a&amp;b</code>\r\n");
  // An unknown language falls back to the English text.
  EXPECT_EQ(languages.Text("xx", "fail"), "Failed");
  EXPECT_EQ(languages.Text("en-US", "get"), "");
  EXPECT_EQ(languages.TextOrId("en-US", "get"), "get");
}

}  // namespace
