#include "standin_telegram/rules.h"

#include <png.h>

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "base/text/unicode.h"

namespace test {
namespace {

constexpr std::size_t mostFormats = 100;
constexpr std::size_t mostButtons = 100;
constexpr std::size_t largestKeyboard = 10 << 10;
constexpr std::size_t longestData = 64;

// Turns the HTML into text, as the Bot API documents it.
class Parser {
 public:
  explicit Parser(std::string_view html) : html_(html) {}

  Result<TelegramText> Parse() {
    while (at_ < html_.size()) {
      if (html_[at_] == '<') TRY(parseTag());
      else if (html_[at_] == '&') parseEscape();
      else text_ += html_[at_++];
    }
    if (!open_.empty())
      return fail("Can't find end tag corresponding to start tag \"{}\"", open_.back().name);
    return TelegramText{.Text = text_, .Formats = formats_};
  }

 private:
  struct Tag {
    std::string name;
    std::string attributes;
    std::size_t begin;
  };

  template <class... Args>
  static tl::unexpected<Error> fail(fmt::format_string<Args...> format, Args&&... args) {
    return Fail("Bad Request: can't parse entities: {}", fmt::format(format, std::forward<Args>(args)...));
  }

  Result<void> parseTag() {
    const std::size_t begin = at_;
    const std::size_t end = html_.find('>', at_);
    const bool closes = html_.substr(at_, 2) == "</";
    if (end == html_.npos) return fail("Unclosed {} tag at byte offset {}", closes ? "end" : "start", begin);
    const std::string_view inside = html_.substr(at_ + (closes ? 2 : 1), end - at_ - (closes ? 2 : 1));
    at_ = end + 1;
    const std::size_t nameEnd = std::min(inside.find_first_of(" \t\r\n"), inside.size());
    const std::string name = LowerAscii(inside.substr(0, nameEnd));
    return closes ? close(name, begin) : open({name, Trim(inside.substr(nameEnd)), text_.size()}, begin);
  }

  Result<void> open(Tag tag, std::size_t place) {
    constexpr std::string_view known[] = {"a",   "b",      "strong",     "i",          "em",
                                          "s",   "strike", "del",        "u",          "ins",
                                          "pre", "code",   "tg-spoiler", "blockquote", "span"};
    if (std::ranges::find(known, tag.name) == std::end(known))
      return fail("Unsupported start tag \"{}\" at byte offset {}", tag.name, place);
    if (tag.name == "span" && tag.attributes != "class=\"tg-spoiler\"")
      return fail("Tag \"span\" must have class \"tg-spoiler\" at byte offset {}", place);
    open_.push_back(std::move(tag));
    return {};
  }

  Result<void> close(const std::string& name, std::size_t place) {
    if (open_.empty()) return fail("Unexpected end tag at byte offset {}", place);
    const Tag tag = open_.back();
    if (!name.empty() && name != tag.name)
      return fail("Unmatched end tag at byte offset {}, expected \"</{}>\", found \"</{}>\"", place, tag.name,
                  name);
    open_.pop_back();
    if (text_.size() > tag.begin)
      formats_.push_back(fmt::format("{} {} {}-{}", tag.name, tag.attributes, tag.begin, text_.size()));
    return {};
  }

  void parseEscape() {
    constexpr std::pair<std::string_view, char> named[] = {{"&lt;", '<'},   {"&gt;", '>'},  {"&amp;", '&'},
                                                           {"&quot;", '"'}, {"&#34;", '"'}, {"&#39;", '\''}};
    for (const auto& [escape, character] : named)
      if (html_.substr(at_).starts_with(escape)) {
        text_ += character;
        at_ += escape.size();
        return;
      }
    text_ += html_[at_++];  // others stay as they are
  }

  const std::string_view html_;
  std::size_t at_ = 0;
  std::string text_;
  std::vector<std::string> formats_;
  std::vector<Tag> open_;
};

Result<void> checkUtf8(std::string_view text) {
  while (!text.empty()) {
    const std::size_t size = CharacterSize(text);
    if (size == 0) return Fail("Bad Request: strings must be encoded in UTF-8");
    text.remove_prefix(size);
  }
  return {};
}

std::string clean(std::string_view text) {
  std::string cleaned;
  for (const char c : text)
    if (c != '\r') cleaned += c != '\n' && static_cast<unsigned char>(c) < ' ' ? ' ' : c;
  return Trim(cleaned);
}

Result<TelegramButton> readButton(const json::value& button) {
  TelegramButton read{.Label = std::string(FindText(button, "text")),
                      .Data = std::string(FindText(button, "callback_data"))};
  if (Trim(read.Label).empty())
    return Fail("Bad Request: can't parse inline keyboard button: Field \"text\" must be non-empty");
  if (const json::value* const search = FindMember(button, "switch_inline_query_current_chat"))
    read.Search = std::string(TextOf(search));
  if (!read.Search && !FindMember(button, "callback_data"))
    return Fail(
        "Bad Request: can't parse inline keyboard button: Text buttons are unallowed in the inline keyboard");
  if (!read.Search && (read.Data.empty() || read.Data.size() > longestData))
    return Fail("Bad Request: BUTTON_DATA_INVALID");
  return read;
}

Result<void> checkReply(const json::value& markup) {
  for (const json::value& row : Elements(markup, "keyboard")) {
    if (!row.is_array()) return Fail("Bad Request: can't parse keyboard button: Expected an Array");
    for (const json::value& button : row.get_array()) {
      if (FindText(button, "text").empty()) return Fail("Bad Request: can't parse keyboard button: no text");
      if (const json::value& request = At(button, "request_users");
          request.is_object() && !std::in_range<std::int32_t>(IntegerOf(At(request, "request_id"))))
        return Fail("Bad Request: can't parse keyboard button: request_id must be a 32-bit integer");
    }
  }
  return {};
}

}  // namespace

std::size_t Utf16Length(std::string_view text) {
  std::size_t length = 0;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    length += (byte & 0xC0) != 0x80;  // each character once
    length += byte >= 0xF0;  // and those beyond the basic plane twice
  }
  return length;
}

Result<TelegramText> ReadTelegramText(std::string_view text, bool isHtml, std::size_t limit) {
  TRY(checkUtf8(text));
  TelegramText read = isHtml ? TRY(Parser(text).Parse()) : TelegramText{.Text = std::string(text)};
  read.Text = clean(read.Text);
  if (Utf16Length(read.Text) > limit)
    return Fail("Bad Request: message {}is too long", limit == 1024 ? "caption " : "");
  if (read.Formats.size() > mostFormats) return Fail("Bad Request: ENTITIES_TOO_LONG");
  return read;
}

Result<TelegramKeyboard> ReadTelegramKeyboard(const json::value& markup) {
  TelegramKeyboard keyboard;
  if (markup.is_null()) return keyboard;
  if (!markup.is_object()) return Fail("Bad Request: can't parse reply keyboard markup JSON object");
  if (!FindMember(markup, "inline_keyboard")) {
    TRY(checkReply(markup));
    keyboard.Reply = markup;
    return keyboard;
  }
  std::size_t count = 0;
  for (const json::value& row : Elements(markup, "inline_keyboard")) {
    if (!row.is_array()) return Fail("Bad Request: can't parse inline keyboard: Expected an Array of Array");
    auto& buttons = keyboard.Buttons.emplace_back();
    for (const json::value& button : row.get_array()) buttons.push_back(TRY(readButton(button)));
    count += buttons.size();
  }
  if (count > mostButtons || CompactJson(markup).size() > largestKeyboard)
    return Fail("Bad Request: reply markup is too long");
  return keyboard;
}

Result<void> CheckTelegramPhoto(std::string_view bytes) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size()))
    return Fail("Bad Request: IMAGE_PROCESS_FAILED");
  image.format = PNG_FORMAT_RGB;
  std::vector<char> pixels(PNG_IMAGE_SIZE(image));
  if (!png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr))
    return Fail("Bad Request: IMAGE_PROCESS_FAILED");
  const auto [width, height] = std::pair(image.width, image.height);
  if (width + height > 10'000 || width > 20 * height || height > 20 * width)
    return Fail("Bad Request: PHOTO_INVALID_DIMENSIONS");
  return {};
}

}  // namespace test
