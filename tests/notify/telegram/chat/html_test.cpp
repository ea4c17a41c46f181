#include "notify/telegram/chat/html.h"

#include <gmock/gmock.h>

#include "standin_telegram/rules.h"

namespace {

using namespace notify::telegram;
using testing::ElementsAre;

std::vector<std::string> pagesOf(const std::string& markup, std::size_t limit) {
  std::vector<std::string> pages;
  for (const Html& page : Pages(Html::FromMarkup(markup), limit)) pages.push_back(page.Markup());
  return pages;
}

TEST(Html, DataCantBecomeTags) {
  const Html text = Bold("<b>&\"'") + Html(" <i>") + Code("a&b");
  EXPECT_EQ(text.Markup(), "<b>&lt;b&gt;&amp;&#34;&#39;</b> &lt;i&gt;<code>a&amp;b</code>");
  EXPECT_EQ(PlainText(text), "<b>&\"' <i>a&b");
  EXPECT_EQ(VisibleLength(text), 13u);
  // One unit for é and two for the emoji.
  EXPECT_EQ(VisibleLength(Html("é😀")), 3u);
}

TEST(Html, ABareAmpersandIsACharacter) {
  const Html text = Html::FromMarkup("Date&Time: <b>5</b>; Q&A");
  EXPECT_EQ(PlainText(text), "Date&Time: 5; Q&A");
  EXPECT_EQ(VisibleLength(text), 17u);
  // The bare ampersand counts as one, so the twelfth character is the 5, and the cut falls right
  // behind its tag.
  EXPECT_EQ(TrimCaption(text, 12).Markup(), "Date&Time: <b>5</b>");
}

TEST(Html, PagesEndBetweenParagraphsOrLinesWhilePossible) {
  EXPECT_THAT(pagesOf("", 5), ElementsAre(""));
  EXPECT_THAT(pagesOf("12345", 5), ElementsAre("12345"));
  EXPECT_THAT(pagesOf("123456", 5), ElementsAre("12345", "6"));
  EXPECT_THAT(pagesOf("1\r\n2\r\n\r\n3\r\n4", 8), ElementsAre("1\r\n2", "3\r\n4"));
  EXPECT_THAT(pagesOf("1\n2\n\n3", 12), ElementsAre("1\r\n2\r\n\r\n3"));
  EXPECT_THAT(pagesOf("1\r\n2\r\n3\r\n4", 7), ElementsAre("1\r\n2\r\n3", "4"));
  // "long line" has 9 characters and fits no page of 6, so only here a line is cut, and its rest
  // shares a page with "b".
  EXPECT_THAT(pagesOf("a\r\n\r\nlong line\r\nb", 6), ElementsAre("a", "long l", "ine\r\nb"));
  // The heading stays with the first line of its list: both take 13 of 14 characters, though a
  // paragraph ends sooner.
  EXPECT_THAT(pagesOf("Links\r\n\r\n1111\r\n2222\r\n3333", 14),
              ElementsAre("Links\r\n\r\n1111", "2222\r\n3333"));
  EXPECT_THAT(pagesOf("12345\r\n\r\n \r\n", 5), ElementsAre("12345"));
}

TEST(Html, NoCutBreaksACharacterAnEscapeOrATag) {
  EXPECT_THAT(pagesOf("äöü", 2), ElementsAre("äö", "ü"));
  // Two emojis need 4 units; a page of 3 holds one rather than one and a half.
  EXPECT_THAT(pagesOf("😀😀", 3), ElementsAre("😀", "😀"));
  EXPECT_THAT(pagesOf("ab&amp;cd", 3), ElementsAre("ab&amp;", "cd"));
  // Each page must be valid by itself, so the bold that spans all three lines is closed and
  // reopened on each.
  EXPECT_THAT(pagesOf("<b>one\r\n<i>two</i>\r\nthree</b>", 6),
              ElementsAre("<b>one</b>", "<b><i>two</i></b>", "<b>three</b>"));
  EXPECT_THAT(pagesOf("<code>abcdefghij</code>", 6), ElementsAre("<code>abcdef</code>", "<code>ghij</code>"));
}

// A link with a long key, a list with more formats than Telegram takes, and remarks in all lengths of
// characters.
TEST(Html, TelegramTakesEveryPage) {
  Html link = Html("Links\r\n") + Code("vless://" + std::string(2700, 'k') + "?a=b&c='d'#<name>");
  Html list, remarks;
  for (int i = 0; i < 400; ++i) {
    list += Bold("b") + Html(i % 50 ? "," : "\r\n");
    remarks += Bold("<Влад> & 😀") + Html(i % 7 ? " " : "\n\n");
  }
  for (const Html& text : {link, list, remarks})
    for (const std::size_t limit : {1000u, 2000u}) {
      std::string whole;
      for (const Html& page : Pages(text, limit)) {
        const auto read = test::ReadTelegramText(page.Markup(), true, limit);
        ASSERT_TRUE(read) << read.error().Text << " in " << page.Markup();
        whole += PlainText(page);
      }
      // Pages drop the line breaks at which they are cut, so both sides are compared without any.
      // All other characters must be there, in order.
      std::erase_if(whole, [](char c) { return c == '\r' || c == '\n'; });
      std::string expected = PlainText(text);
      std::erase_if(expected, [](char c) { return c == '\r' || c == '\n'; });
      EXPECT_EQ(whole, expected);
    }
}

TEST(Html, CaptionsLoseWholeLines) {
  const auto trim = [](const std::string& markup, std::size_t limit) {
    return TrimCaption(Html::FromMarkup(markup), limit).Markup();
  };
  EXPECT_EQ(trim("ab\r\ncdefg", 6), "ab");
  EXPECT_EQ(trim("abcdefgh", 5), "abcde");
  EXPECT_EQ(trim("abcde", 5), "abcde");
  EXPECT_EQ(trim("äöüßé", 5), "äöüßé");
  // Going back to the line break would leave nothing to read, so the line itself is cut; the break
  // counts as one of the 4.
  EXPECT_EQ(trim("\nabcdef", 4), "\nabc");
  EXPECT_EQ(trim("<b>ab&amp;cd</b>", 4), "<b>ab&amp;c</b>");
  EXPECT_EQ(trim("😀😀😀", 5), "😀😀");
}

}  // namespace
