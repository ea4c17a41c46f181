/*
 * Converts bytes to and from hex, base64 and percent-encoding, and escapes text for HTML. The
 * functions share only constant tables, so calls don't affect one another. The hex and base64
 * decoders fail at the first character they can't read, whereas UrlDecode has no failure and
 * copies such text through. Base64DecodeAny takes off the padding, picks an alphabet and leaves
 * the rest to Base64Decode.
 */
#include "base/encoding/encoding.h"

namespace {

constexpr std::string_view hexDigits = "0123456789abcdef";
constexpr std::string_view standardSymbols =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view urlSymbols = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

bool isUrlForm(Base64 form) { return form == Base64::Url || form == Base64::UrlUnpadded; }
bool isPadded(Base64 form) { return form == Base64::Standard || form == Base64::Url; }

int hexValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

// The reverse of an alphabet: indexed by the character as an unsigned byte, it gives the place in
// `symbols`, or -1. In the standard alphabet 'A' gives 0, 'a' gives 26 and '/' gives 63.
constexpr auto valuesOf(std::string_view symbols) {
  std::array<signed char, 256> values{};
  values.fill(-1);
  for (std::size_t i = 0; i < symbols.size(); ++i)
    values[static_cast<unsigned char>(symbols[i])] = static_cast<signed char>(i);
  return values;
}

bool isUnreserved(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '-' || c == '_' ||
         c == '.' || c == '~';
}

}  // namespace

std::string HexEncode(std::string_view bytes) {
  std::string text;
  text.reserve(2 * bytes.size());
  for (const unsigned char byte : bytes) {
    text += hexDigits[byte >> 4];
    text += hexDigits[byte & 15];
  }
  return text;
}

Result<std::string> HexDecode(std::string_view text) {
  if (text.size() % 2) return Fail("odd length of hex text");
  std::string bytes;
  bytes.reserve(text.size() / 2);
  for (std::size_t i = 0; i < text.size(); i += 2) {
    const int high = hexValue(text[i]);
    const int low = hexValue(text[i + 1]);
    // The position is that of the pair: a bad digit at index 5 is reported as 4.
    if (high < 0 || low < 0) return Fail("invalid hex digit near byte {}", i);
    bytes += static_cast<char>(high << 4 | low);
  }
  return bytes;
}

std::string Base64Encode(std::string_view bytes, Base64 form) {
  const std::string_view symbols = isUrlForm(form) ? urlSymbols : standardSymbols;
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  // New bytes enter `bits` at the low end, and `count` tells how many low bits are not yet
  // written. Older bits may run off the top, since at most 12 are pending at a time.
  std::uint32_t bits = 0;
  int count = 0;
  for (const unsigned char byte : bytes) {
    bits = bits << 8 | byte;
    // "Hi" is 0x48 0x69. The first byte gives 18, 'S', and leaves 2 bits; with the second, 10 bits
    // are pending, which give 6, 'G', and leave 4.
    for (count += 8; count >= 6; count -= 6) text += symbols[bits >> (count - 6) & 63];
  }
  // The 2 or 4 bits left over are filled up with zeros on the right. For "Hi", 1001 becomes
  // 100100, which is 36, 'k', and padding makes it "SGk=".
  if (count) text += symbols[bits << (6 - count) & 63];
  while (isPadded(form) && text.size() % 4) text += '=';
  return text;
}

Result<std::string> Base64Decode(std::string_view text, Base64 form) {
  static constexpr auto standardValues = valuesOf(standardSymbols);
  static constexpr auto urlValues = valuesOf(urlSymbols);
  const auto& values = isUrlForm(form) ? urlValues : standardValues;
  std::string bytes;
  // The 2 is for an incomplete last group: 4n + 3 symbols without padding give 3n + 2 bytes.
  bytes.reserve(text.size() / 4 * 3 + 2);
  std::uint32_t bits = 0;
  int count = 0;
  std::size_t symbols = 0;
  std::size_t padding = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\r' || text[i] == '\n') continue;
    // Padding counts only after 2 or 3 symbols of a group, and only until the group has four
    // characters: two in "QQ==", one in "QUI=". Any other '=' goes on to the table, which has -1
    // for it.
    if (text[i] == '=' && isPadded(form) && symbols % 4 >= 2 && symbols % 4 + padding < 4) {
      ++padding;
      continue;
    }
    const int value = values[static_cast<unsigned char>(text[i])];
    // Once padding has begun, a further symbol is an error even if it is in the alphabet.
    if (value < 0 || padding) return Fail("illegal base64 data at input byte {}", i);
    bits = bits << 6 | static_cast<std::uint32_t>(value);
    ++symbols;
    count += 6;
    if (count < 8) continue;
    count -= 8;
    bytes += static_cast<char>(bits >> count & 255);
  }
  // One symbol alone holds 6 bits, too few for a byte. The padded forms also need whole groups:
  // "QQ" passes as Unpadded but fails as Standard.
  if (symbols % 4 == 1 || (isPadded(form) && (symbols + padding) % 4))
    return Fail("illegal base64 data at input byte {}", text.size());
  return bytes;
}

Result<std::string> Base64DecodeAny(std::string_view text) {
  while (text.ends_with('=') || text.ends_with('\n') || text.ends_with('\r')) text.remove_suffix(1);
  // The unpadded forms refuse '=', hence the trimming first. A single '-' or '_' selects the URL
  // alphabet for the whole text, so a text that mixes both alphabets fails.
  return Base64Decode(text, text.find_first_of("-_") == text.npos ? Base64::Unpadded : Base64::UrlUnpadded);
}

std::string UrlEncode(std::string_view text) {
  std::string result;
  for (const char c : text) {
    if (isUnreserved(c)) {
      result += c;
      continue;
    }
    constexpr std::string_view digits = "0123456789ABCDEF";
    const auto byte = static_cast<unsigned char>(c);
    // Works byte by byte, so a character of several UTF-8 bytes becomes several escapes: "é" gives
    // "%C3%A9".
    result += {'%', digits[byte >> 4], digits[byte & 15]};
  }
  return result;
}

std::string UrlDecode(std::string_view text) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // Both digits must lie within the text. If not, or if one is invalid, only the '%' is copied
    // and the scan goes on right behind it. Decoded bytes are not looked at again: "%2541" gives
    // "%41".
    const int high = text[i] == '%' && i + 2 < text.size() ? hexValue(text[i + 1]) : -1;
    const int low = high < 0 ? -1 : hexValue(text[i + 2]);
    if (low < 0) {
      result += text[i];
      continue;
    }
    result += static_cast<char>(high << 4 | low);
    i += 2;
  }
  return result;
}

// Both kinds of quotes are replaced, so the result also fits in a quoted attribute value. Text
// that is escaped already is escaped once more: "&lt;" becomes "&amp;lt;".
std::string EscapeHtml(std::string_view text) {
  std::string result;
  for (const char c : text) {
    switch (c) {
      case '&': result += "&amp;"; break;
      case '<': result += "&lt;"; break;
      case '>': result += "&gt;"; break;
      case '"': result += "&#34;"; break;
      case '\'': result += "&#39;"; break;
      default: result += c;
    }
  }
  return result;
}
