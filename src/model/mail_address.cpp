/*
 * Parses a mail address with an optional display name, accepting quoted names and local parts.
 * Parse refuses control characters, trims the text, and splits it at the last '<' if there is one.
 * The address part goes to isAddress, which splits it again at the last '@' and checks both sides
 * with isDotAtom, unquote and isAtom. The functions share no state, and every refusal becomes the
 * same failure, which quotes the text as it was given.
 */
#include "model/mail_address.h"

#include "base/text/text.h"

namespace {

bool isAtom(std::string_view text, std::string_view alsoAllowed = {}) {
  constexpr std::string_view symbols = "!#$%&'*+-/=?^_`{|}~";
  // The parameter is unsigned because isalnum is undefined for negative values, which bytes of
  // UTF-8 can be as plain char. Such bytes, from 0x80 up, are accepted without further checks.
  return !text.empty() && std::ranges::all_of(text, [&](unsigned char c) {
    return c >= 0x80 || std::isalnum(c) || symbols.find(c) != symbols.npos ||
           alsoAllowed.find(c) != alsoAllowed.npos;
  });
}

bool isDotAtom(std::string_view text) {
  return std::ranges::all_of(Split(text, '.'), [](const std::string& part) { return isAtom(part); });
}

// Removes the quotes and backslash escapes. Returns nullopt if the text is not a single quoted string.
std::optional<std::string> unquote(std::string_view text) {
  if (text.size() < 2 || text.front() != '"' || text.back() != '"') return std::nullopt;
  std::string plain;
  for (std::size_t i = 1; i + 1 < text.size(); ++i) {
    if (text[i] == '"') return std::nullopt;
    // Skips the backslash and keeps what follows, unless that is the closing quote: in "a\" the
    // quote at the end is escaped, so the string never closes.
    if (text[i] == '\\' && ++i + 1 >= text.size()) return std::nullopt;
    plain += text[i];
  }
  return plain;
}

bool isAddress(std::string_view text) {
  // The last '@' separates the domain, since a quoted local part may contain others, as in
  // "a@b"@example.org.
  const std::size_t at = text.rfind('@');
  if (at == text.npos) return false;
  const std::string_view local = text.substr(0, at);
  const std::string_view domain = text.substr(at + 1);
  const bool literal =
      domain.starts_with('[') && domain.ends_with(']') && isAtom(domain.substr(1, domain.size() - 2), ".:");
  return (isDotAtom(local) || unquote(local)) && (isDotAtom(domain) || literal);
}

}  // namespace

Result<MailAddress> MailAddress::Parse(std::string_view text) {
  // Checks the text before it is trimmed, so a line break at either end is refused as well.
  const bool breaksHeaders = std::ranges::any_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7f; });
  if (breaksHeaders) return Fail("no mail address: \"{}\"", text);
  const std::string trimmed = Trim(text);
  const std::size_t bracket = trimmed.rfind('<');
  if (bracket == trimmed.npos) {
    if (isAddress(trimmed)) return MailAddress{"", trimmed};
    return Fail("no mail address: \"{}\"", text);
  }
  const std::string name = Trim(trimmed.substr(0, bracket));
  const std::string address = trimmed.substr(bracket + 1, trimmed.size() - bracket - 2);
  const auto quoted = unquote(name);
  // A name without quotes may contain blanks and dots, but no comma, so a list of addresses
  // doesn't pass as a name.
  const bool plainName = name.empty() || isAtom(name, " .");
  if (!trimmed.ends_with('>') || !isAddress(address) || (!quoted && !plainName))
    return Fail("no mail address: \"{}\"", text);
  return MailAddress{quoted.value_or(name), address};
}
