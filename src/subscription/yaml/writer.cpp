#include <boost/container/small_vector.hpp>

#include "base/text/unicode.h"
#include "subscription/yaml/yaml.h"

namespace subscription {
namespace {

constexpr std::size_t indentStep = 2;
constexpr std::size_t longestSimpleKey = 1000;  // readers look for the colon within 1024 characters

constexpr std::string_view yamlAmbiguousWords[] = {"~",     "null",  "Null",  "NULL", "true", "True", "TRUE",
                                                   "false", "False", "FALSE", "yes",  "Yes",  "YES",  "no",
                                                   "No",    "NO",    "on",    "On",   "ON",   "off",  "Off",
                                                   "OFF",   "y",     "Y",     "n",    "N",    "<<",   "="};

// Whether a reader might take the unquoted text for something other than a string. Readers differ in what is
// a number or a date (0b101, 1_000, 1:30), but each begins with a digit, a sign or a point.
bool yamlScalarIsAmbiguous(std::string_view text) {
  const char first = text[0];
  if ((first >= '0' && first <= '9') || first == '+' || first == '-' || first == '.') return true;
  return text.size() <= 5 && std::ranges::find(yamlAmbiguousWords, text) != std::end(yamlAmbiguousWords);
}

// Returns the size of the first character, or 0 if it must be escaped.
std::size_t printableSize(std::string_view text) {
  const unsigned char first = text[0];
  if (first < 0x80) return first >= ' ' && first != 0x7f;
  const std::string_view character = text.substr(0, CharacterSize(text));
  const bool isControl = character >= "\xC2\x80" && character <= "\xC2\x9F";
  const bool isSpecial = character == "\u2028" || character == "\u2029" || character == "\uFEFF" ||
                         character == "\xEF\xBF\xBE" || character == "\xEF\xBF\xBF";
  return isControl || isSpecial ? 0 : character.size();
}

enum class Style { Plain, SingleQuoted, Escaped };

Style styleOf(std::string_view text) {
  if (text.empty()) return Style::SingleQuoted;
  bool quoted = yamlScalarIsAmbiguous(text) || std::string_view(" ?:,[]{}#&*!|>'\"%@`").contains(text[0]) ||
                text.back() == ' ' || text.back() == ':';
  char previous = 0;
  for (std::size_t at = 0; at < text.size();) {
    const char c = text[at];
    const std::size_t size = c >= ' ' && c < 0x7f ? 1 : printableSize(text.substr(at));
    if (!size) return Style::Escaped;
    quoted |= (previous == ':' && c == ' ') || (previous == ' ' && c == '#');
    previous = c;
    at += size;
  }
  return quoted ? Style::SingleQuoted : Style::Plain;
}

void appendEscaped(std::string& text, std::string_view value) {
  text += '"';
  while (!value.empty()) {
    const std::string_view character = value.substr(0, CharacterSize(value));
    if (character == "\"" || character == "\\") text += '\\';
    if (character.empty()) text += "\uFFFD";
    else if (printableSize(character)) text += character;
    else text += fmt::format("\\u{:04X}", static_cast<std::uint32_t>(CodePointOf(character)));
    value.remove_prefix(std::max<std::size_t>(character.size(), 1));
  }
  text += '"';
}

void appendString(std::string& text, std::string_view value) {
  switch (styleOf(value)) {
    case Style::Plain: text += value; return;
    case Style::Escaped: return appendEscaped(text, value);
    case Style::SingleQuoted:
      text += '\'';
      for (const char c : value) {
        if (c == '\'') text += c;
        text += c;
      }
      text += '\'';
  }
}

// A whole number has no fraction, as in JSON. YAML 1.1 needs a point in every other number.
void appendNumber(std::string& text, double number) {
  std::string digits = CompactJson(number);
  if (const std::size_t exponent = digits.find('e'); exponent != digits.npos && !digits.contains('.'))
    digits.insert(exponent, ".0");
  text += digits;
}

bool hasLines(const json::value& value) {
  return value.is_object() ? !value.get_object().empty() : value.is_array() && !value.get_array().empty();
}

void appendValue(std::string& text, const json::value& value, std::size_t indent);

void appendMember(std::string& text, std::string_view key, const json::value& value, std::size_t indent) {
  const std::size_t start = text.size();
  appendString(text, key);
  if (text.size() - start > longestSimpleKey) text.insert(start, "? ").append("\n").append(indent, ' ');
  text += ':';
  if (hasLines(value)) text.append("\n").append(indent + indentStep, ' ');
  else text += ' ';
  appendValue(text, value, indent + indentStep);
}

void appendMap(std::string& text, const json::object& map, std::size_t indent) {
  boost::container::small_vector<std::pair<std::string_view, const json::value*>, 24> members;
  for (const auto& member : map) members.emplace_back(member.key(), &member.value());
  std::ranges::sort(members);
  for (const auto& [key, value] : members) {
    if (value != members.front().second) text.append(indent, ' ');
    appendMember(text, key, *value, indent);
  }
}

void appendList(std::string& text, const json::array& list, std::size_t indent) {
  for (const json::value& element : list) {
    if (&element != list.begin()) text.append(indent, ' ');
    text += "- ";
    appendValue(text, element, indent + indentStep);
  }
}

// The first line continues where `text` ends; further lines are indented by `indent`.
void appendValue(std::string& text, const json::value& value, std::size_t indent) {
  if (hasLines(value)) {
    if (value.is_object()) return appendMap(text, value.get_object(), indent);
    return appendList(text, value.get_array(), indent);
  }
  if (value.is_string()) appendString(text, value.get_string());
  else if (value.is_double()) appendNumber(text, value.get_double());
  else AppendJson(text, value);
  text += '\n';
}

}  // namespace

void AppendYamlMember(std::string& text, std::string_view key, const json::value& value) {
  appendMember(text, key, value, 0);
}

void AppendYamlElement(std::string& text, const json::value& element) {
  text.append(indentStep, ' ').append("- ");
  appendValue(text, element, 2 * indentStep);
}

}  // namespace subscription
