// Text with the few HTML tags that Telegram knows.
//
//   Html text = Bold(client.Email) + Html("\r\n<escaped>") + texts("tgbot.messages.subURL", {{"URL", url}});
//
// Plain text is escaped on its way in, so no name or remark can break a message.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace notify::telegram {

class Html {
 public:
  Html() = default;
  explicit Html(std::string_view plain);

  // For text that has its tags already. They must be closed in order, and all values in it escaped.
  static Html FromMarkup(std::string markup);

  const std::string& Markup() const { return markup_; }
  bool IsEmpty() const { return markup_.empty(); }

  Html& operator+=(const Html& more);
  bool operator==(const Html&) const = default;

 private:
  std::string markup_;
};

Html operator+(Html text, const Html& more);
Html Bold(std::string_view plain);

// Monospaced; a tap copies it.
Html Code(std::string_view plain);

// Returns the text without tags and escapes, for places that show neither.
std::string PlainText(const Html& text);

// Returns the length that Telegram's limits count: UTF-16 units of the text without tags and escapes.
std::size_t VisibleLength(const Html& text);

// Cuts the text into pages of at most `limit` visible characters, between paragraphs if it can. A paragraph
// that is longer than a page is cut between lines, and a line that is longer than a page in its middle. Tags
// that are open at the end of a page are closed there and opened again on the next. All line ends become CR
// LF. Returns at least one page, and no blank ones at the end.
std::vector<Html> Pages(const Html& text, std::size_t limit);

// Returns the text if at most `limit` characters are visible, or if that is 0. Otherwise cuts it, before a
// line that would not be whole, and closes the tags that are open there.
Html TrimCaption(const Html& text, std::size_t limit);

}  // namespace notify::telegram
