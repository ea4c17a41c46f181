/*
 * Reads, checks and writes keep-alives, which stay text so that a number and a range fit one
 * member. Validate is strict, whereas the getters turn what they can't parse into 0. Integers from
 * JSON skip Validate, and KeepAliveToJson therefore also writes whole numbers that Validate would
 * refuse.
 */
#include "model/clients/keep_alive.h"

#include "base/text/text.h"

namespace {

constexpr std::int64_t longest = 65535;

// Without sign, leading zeros or blanks.
bool isCanonical(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == text.npos &&
         (text == "0" || text[0] != '0');
}

std::int64_t numberOf(std::string_view text) { return ParseInteger(text).value_or(0); }

bool isWhole(std::string_view text) {
  // Allows negative and large numbers. One that doesn't fit reads as 0, so its printed form
  // differs and it is refused.
  const std::string_view digits = text.starts_with('-') ? text.substr(1) : text;
  return isCanonical(digits) && text != "-0" && std::to_string(numberOf(text)) == text;
}

bool isRange(const std::string& text) {
  return text.contains('-') && Validate({text}, KeepAliveRanges::Allowed).has_value();
}

}  // namespace

std::int64_t KeepAliveValue::Seconds() const { return numberOf(Text); }

std::int64_t KeepAliveValue::MinSeconds() const {
  // Without a dash, find returns npos and the whole text is read; "15-25" gives 15.
  return numberOf(std::string_view(Text).substr(0, Text.find('-')));
}

Result<void> Validate(const KeepAliveValue& value, KeepAliveRanges ranges) {
  const std::vector<std::string> parts = Split(value.Text, '-');
  // The length limit matters because numberOf returns 0 for a number too large to parse, which
  // would pass the comparison with longest.
  const bool valid = std::ranges::all_of(parts, [](const std::string& part) {
    return isCanonical(part) && part.size() <= 5 && numberOf(part) <= longest;
  });
  if (parts.size() == 1) {
    if (valid) return {};
    return FailAt({"keepAlive", "format"}, "keepAlive must be an integer from 0 to {}", longest);
  }
  if (parts.size() > 2 || ranges == KeepAliveRanges::Refused)
    return FailAt({"keepAlive"}, "keepAlive ranges are supported only for AmneziaWG clients");
  // Equal bounds such as "25-25" pass, "30-20" doesn't. "-5" also ends here if ranges are allowed,
  // as its first part is empty.
  if (!valid || numberOf(parts[0]) > numberOf(parts[1]))
    return FailAt({"keepAlive", "format"}, "keepAlive range must be ordered integers from 0 to {}", longest);
  return {};
}

Result<KeepAliveValue> KeepAliveFromJson(std::string_view text) {
  const json::value value = TRY(ParseJson(text));
  if (value.is_null()) return KeepAliveValue();
  if (value.is_int64()) return KeepAliveValue{std::to_string(value.get_int64())};
  if (value.is_number()) return Fail("keepAlive must be an integer");
  if (!value.is_string()) return Fail("keepAlive must be a number or an AmneziaWG range string");
  KeepAliveValue read{std::string(value.get_string())};
  TRY(Validate(read, KeepAliveRanges::Allowed));
  return read;
}

Result<std::string> KeepAliveToJson(const KeepAliveValue& value) {
  // An unset value doesn't survive the round trip: it is read back as "0".
  if (value.Text.empty()) return std::string("0");
  if (isWhole(value.Text)) return value.Text;
  if (isRange(value.Text)) return "\"" + value.Text + "\"";
  return Fail("invalid stored keepAlive \"{}\"", value.Text);
}
