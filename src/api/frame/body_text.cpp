#include "api/frame/route.h"
#include "base/json/json.h"
#include "base/text/unicode.h"

namespace api {
namespace {

constexpr std::size_t deepest = 32;  // real documents reach about 15
constexpr std::size_t longestList = 200'000;

// Stored documents are indented, so each value takes two bytes for each level. The sum of the levels is about
// 3 million for an inbound with 50,000 clients.
constexpr std::size_t mostLevels = 16'000'000;

Result<void> checkCharacters(std::string_view text) {
  for (std::size_t at = 0; at < text.size();) {
    if (text[at] == '\0') return Fail("text must not contain a NUL character");
    const std::size_t size = static_cast<unsigned char>(text[at]) < 0x80 ? 1 : CharacterSize(text.substr(at));
    if (!size) return Fail("text is not valid UTF-8");
    at += size;
  }
  return {};
}

bool isJsonDocument(std::string_view text) {
  const std::size_t first = text.find_first_not_of(" \t\r\n");
  return first != text.npos && (text[first] == '{' || text[first] == '[') && CheckJson(text);
}

// Returns the string, with its quotes, at the start of valid JSON.
std::string_view leadingString(std::string_view json) {
  std::size_t end = 1;
  while (json[end] != '"') end += json[end] == '\\' ? 2 : 1;
  return json.substr(0, end + 1);
}

// Walks through the text without building its values, which is what must not happen before it is checked.
class Scan {
 public:
  Result<void> Text(std::string_view text) {
    TRY(checkCharacters(text));
    if (!isJsonDocument(text)) return {};
    for (std::size_t at = 0; at < text.size(); ++at) {
      if (text[at] != '"') {
        TRY(punctuation(text[at]));
        continue;
      }
      const std::string_view quoted = leadingString(text.substr(at));
      at += quoted.size() - 1;
      TRY(string(quoted));
    }
    return {};
  }

 private:
  Result<void> string(std::string_view quoted) {
    if (!quoted.contains('\\')) return Text(quoted.substr(1, quoted.size() - 2));
    const json::value unescaped = TRY(ParseJson(quoted));
    return Text(unescaped.get_string());
  }

  Result<void> punctuation(char c) {
    if (c == '}' || c == ']') lengths_.pop_back();
    if (c == '{' || c == '[') lengths_.push_back(0);
    else if (c != ',') return {};
    if (lengths_.size() > deepest) return Fail("JSON is nested more than {} levels deep", deepest);
    if (++lengths_.back() > longestList) return Fail("JSON has a list of more than {} items", longestList);
    if ((levels_ += lengths_.size()) > mostLevels) return Fail("JSON has too many nested values");
    return {};
  }

  std::vector<std::size_t> lengths_;  // so far, of the arrays and objects that are open
  std::size_t levels_ = 0;
};

}  // namespace

Result<void> CheckBodyText(std::string_view text) { return Scan().Text(text); }

}  // namespace api
