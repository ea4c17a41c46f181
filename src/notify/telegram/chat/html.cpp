#include "notify/telegram/chat/html.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "notify/telegram/chat/limits.h"

namespace notify::telegram {
namespace {

constexpr std::string_view lineBreak = "\r\n";
constexpr std::string_view paragraphBreak = "\r\n\r\n";

constexpr std::size_t mostTags = MostTags - 10;  // the others are for the tags that a page opens again

// The smallest piece that can't be cut: a tag, an escape such as "&amp;", or a character.
struct Unit {
  std::string_view source;
  bool isTag = false;

  bool opens() const { return isTag && source[1] != '/'; }
  std::size_t length() const { return isTag ? 0 : source.size() == 4 && source[0] != '&' ? 2 : 1; }
};

constexpr std::pair<std::string_view, char> escapes[] = {{"&amp;", '&'},  {"&lt;", '<'},  {"&gt;", '>'},
                                                         {"&quot;", '"'}, {"&#34;", '"'}, {"&#39;", '\''}};

Unit firstUnit(std::string_view markup) {
  if (markup[0] == '<') return {markup.substr(0, markup.find('>') + 1), true};
  if (markup[0] == '&')  // a bare one, as translations may have, is a character
    for (const auto& [escape, character] : escapes)
      if (markup.starts_with(escape)) return {markup.substr(0, escape.size())};
  return {markup.substr(0, std::max<std::size_t>(CharacterSize(markup), 1))};
}

// Calls `visit` for each unit until it returns false. Returns the size of what was visited.
template <class Visit>
std::size_t walk(std::string_view markup, Visit visit) {
  std::size_t done = 0;
  while (done < markup.size()) {
    const Unit unit = firstUnit(markup.substr(done));
    if (unit.source.empty() || !visit(unit)) break;
    done += unit.source.size();
  }
  return done;
}

// What Telegram limits in a text.
struct Size {
  std::size_t length = 0;
  std::size_t tags = 0;

  void add(const Unit& unit) {
    length += unit.length();
    tags += unit.opens();
  }
  bool fits(std::size_t limit) const { return length <= limit && tags <= mostTags; }
};

Size measure(std::string_view markup, Size size = {}) {
  walk(markup, [&](const Unit& unit) {
    size.add(unit);
    return true;
  });
  return size;
}

bool fits(std::string_view markup, std::size_t limit) { return measure(markup).fits(limit); }

// Appends the piece to the last page, or to a new one if it doesn't fit there.
void pack(std::vector<std::string>& pages, std::string_view separator, std::string_view piece,
          std::size_t limit) {
  if (!pages.empty() && measure(piece, measure(separator, measure(pages.back()))).fits(limit))
    pages.back().append(separator).append(piece);
  else pages.emplace_back(piece);
}

std::size_t longestStart(std::string_view line, std::size_t limit) {
  Size size;
  bool isFirst = true;
  return walk(line, [&](const Unit& unit) {
    size.add(unit);
    return std::exchange(isFirst, false) || size.fits(limit);
  });
}

std::vector<std::string_view> split(std::string_view text, std::string_view separator) {
  std::vector<std::string_view> parts;
  for (std::size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + separator.size()))
    parts.push_back(text.substr(0, end));
  parts.push_back(text);
  return parts;
}

// Adds a paragraph that doesn't fit on a page.
void packLines(std::vector<std::string>& pages, std::string_view paragraph, std::size_t limit) {
  std::string_view separator = paragraphBreak;
  for (std::string_view line : split(paragraph, lineBreak)) {
    const bool isWhole = fits(line, limit);
    while (!fits(line, limit)) {
      const std::size_t size = longestStart(line, limit);
      if (size == 0) break;
      pages.emplace_back(line.substr(0, size));
      line.remove_prefix(size);
    }
    if (isWhole) pack(pages, separator, line, limit);
    else pages.emplace_back(line);
    separator = lineBreak;
  }
}

// The tags that are open at some place of a text, the outermost first.
class OpenTags {
 public:
  void Follow(const Unit& unit) {
    if (unit.opens()) tags_.emplace_back(unit.source);
    else if (unit.isTag && !tags_.empty()) tags_.pop_back();
  }
  std::string Opening() const { return Join(tags_, ""); }
  std::string Closing() const {
    std::string closing;
    for (const std::string& tag : tags_)
      closing = fmt::format("</{}>{}", tag.substr(1, tag.find_first_of(" >") - 1), closing);
    return closing;
  }

 private:
  std::vector<std::string> tags_;
};

std::string withWholeLineEnds(std::string_view text) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text.substr(i, 2) == lineBreak) continue;
    if (text[i] == '\n') result += lineBreak;
    else result += text[i];
  }
  return result;
}

}  // namespace

Html::Html(std::string_view plain) : markup_(EscapeHtml(plain)) {}

Html Html::FromMarkup(std::string markup) {
  Html text;
  text.markup_ = std::move(markup);
  return text;
}

Html& Html::operator+=(const Html& more) {
  markup_ += more.markup_;
  return *this;
}

Html operator+(Html text, const Html& more) { return std::move(text += more); }

Html Bold(std::string_view plain) { return Html::FromMarkup("<b>" + EscapeHtml(plain) + "</b>"); }
Html Code(std::string_view plain) { return Html::FromMarkup("<code>" + EscapeHtml(plain) + "</code>"); }

std::string PlainText(const Html& text) {
  std::string plain;
  walk(text.Markup(), [&](const Unit& unit) {
    const auto* escape = std::ranges::find(escapes, unit.source, &std::pair<std::string_view, char>::first);
    if (escape != std::end(escapes)) plain += escape->second;
    else if (!unit.isTag) plain += unit.source;
    return true;
  });
  return plain;
}

std::size_t VisibleLength(const Html& text) { return measure(text.Markup()).length; }

std::vector<Html> Pages(const Html& text, std::size_t limit) {
  const std::string markup = withWholeLineEnds(text.Markup());
  std::vector<std::string> pages;
  if (fits(markup, limit)) return {Html::FromMarkup(markup)};
  for (const std::string_view paragraph : split(markup, paragraphBreak))
    if (fits(paragraph, limit)) pack(pages, paragraphBreak, paragraph, limit);
    else packLines(pages, paragraph, limit);
  while (pages.size() > 1 && Trim(pages.back()).empty()) pages.pop_back();

  std::vector<Html> result;
  OpenTags open;
  for (const std::string& page : pages) {
    const std::string opening = open.Opening();
    walk(page, [&](const Unit& unit) {
      open.Follow(unit);
      return true;
    });
    result.push_back(Html::FromMarkup(opening + page + open.Closing()));
  }
  return result;
}

Html TrimCaption(const Html& text, std::size_t limit) {
  if (limit == 0 || VisibleLength(text) <= limit) return text;
  std::size_t length = 0;
  const std::size_t size =
      walk(text.Markup(), [&](const Unit& unit) { return (length += unit.length()) <= limit; });
  std::string_view kept = std::string_view(text.Markup()).substr(0, size);
  if (const auto last = kept.rfind('\n'); last != kept.npos && last > 0) kept = kept.substr(0, last);
  while (kept.ends_with('\r') || kept.ends_with('\n')) kept.remove_suffix(1);

  OpenTags open;
  walk(kept, [&](const Unit& unit) {
    open.Follow(unit);
    return true;
  });
  return Html::FromMarkup(std::string(kept) + open.Closing());
}

}  // namespace notify::telegram
