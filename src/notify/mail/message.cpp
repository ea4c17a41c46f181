#include "notify/mail/message.h"

#include "base/encoding/encoding.h"
#include "base/random.h"
#include "base/text/text.h"
#include "base/text/unicode.h"

namespace notify {
namespace {

constexpr std::size_t longestWord = 75;  // of an encoded header
constexpr std::size_t longestLine = 900;  // servers refuse lines of more than 998 bytes

constexpr const char* weekdays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                  "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

bool isPrintable(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; });
}

// The few characters that need no escape are valid both in a subject and in a name.
std::string escaped(std::string_view character) {
  constexpr std::string_view plain = "!*+-/";
  const char first = character.front();
  const bool isPlain = (first >= '0' && first <= '9') || (first >= 'A' && first <= 'Z') ||
                       (first >= 'a' && first <= 'z') || plain.contains(first);
  if (isPlain) return std::string(character);
  if (first == ' ') return "_";
  std::string text;
  for (const char byte : character) text += fmt::format("={:02X}", static_cast<unsigned char>(byte));
  return text;
}

// Writes the text as encoded words of RFC 2047, each of whole characters.
std::string encodedWords(std::string_view text) {
  std::string words = "=?utf-8?q?";
  std::size_t begin = 0;  // of the last word
  while (!text.empty()) {
    const std::size_t size = std::max<std::size_t>(CharacterSize(text), 1);
    const std::string next = escaped(text.substr(0, size));
    text.remove_prefix(size);
    if (words.size() - begin + next.size() + 2 > longestWord) {
      words += "?=\r\n ";
      begin = words.size();
      words += "=?utf-8?q?";
    }
    words += next;
  }
  return words + "?=";
}

std::string mailbox(const MailAddress& sender) {
  const std::string name = WithoutLineBreaks(sender.Name);
  const std::string address = "<" + WithoutLineBreaks(sender.Address) + ">";
  if (name.empty()) return address;
  return (isPrintable(name) ? Quoted(name) : encodedWords(name)) + " " + address;
}

// "Sat, 31 Jan 2026 14:05:09 +0330"
std::string dateOf(UnixMs now, const TimeZone& zone) {
  const CivilTime time = zone.At(now);
  const std::int64_t offset = (TimeZone::Utc().Moment(time) - now / 1000 * 1000) / 60'000;
  return fmt::format("{}, {:02} {} {} {:02}:{:02}:{:02} {}{:02}{:02}", weekdays[time.Weekday], time.Day,
                     months[time.Month - 1], time.Year, time.Hour, time.Minute, time.Second,
                     offset < 0 ? '-' : '+', std::abs(offset) / 60, std::abs(offset) % 60);
}

// Each recipient gets a line of the header once there are many.
std::string listOf(const std::vector<std::string>& recipients) {
  std::string list = Join(recipients, ", ");
  return list.size() <= longestLine ? list : Join(recipients, ",\r\n ");
}

std::string subjectOf(const std::string& subject) {
  return isPrintable(subject) && subject.size() <= longestLine ? subject : encodedWords(subject);
}

std::string domainOf(const std::string& address) {
  const std::size_t at = address.rfind('@');
  return at == address.npos || at + 1 == address.size() ? "localhost" : address.substr(at + 1);
}

// HTML shows a line break as a blank, so long lines may be broken at their blanks.
std::string withShortLines(std::string html) {
  for (std::size_t begin = 0; begin < html.size();) {
    std::size_t end = std::min(html.find('\n', begin), html.size());
    const std::size_t blank = end - begin > longestLine ? html.rfind(' ', begin + longestLine) : html.npos;
    if (blank != html.npos && blank > begin) html[end = blank] = '\n';
    begin = end + 1;
  }
  return html;
}

}  // namespace

std::string WithoutLineBreaks(std::string text) {
  std::erase_if(text, [](char c) { return c == '\r' || c == '\n'; });
  return text;
}

std::string BuildMessage(const Letter& letter, UnixMs now, const TimeZone& zone) {
  const std::string id = HexEncode(RandomBytes(16)) + "@" + domainOf(WithoutLineBreaks(letter.From.Address));
  const std::pair<std::string_view, std::string> headers[] = {
      {"Date", dateOf(now, zone)},
      {"From", mailbox(letter.From)},
      {"To", listOf(letter.To)},
      {"Message-ID", "<" + id + ">"},
      {"Subject", subjectOf(letter.Subject)},
      {"MIME-Version", "1.0"},
      {"Content-Type", "text/html; charset=utf-8"},
  };
  std::string message;
  for (const auto& [name, value] : headers) message += fmt::format("{}: {}\r\n", name, value);
  return message + "\r\n" + withShortLines(letter.Html);
}

}  // namespace notify
