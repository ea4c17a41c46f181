#include "net/international_name.h"

#include <vector>

#include "base/text/text.h"
#include "base/text/unicode.h"

namespace net {
namespace {

// The parameters of RFC 3492 for host names.
constexpr std::uint32_t base = 36, smallest = 1, largest = 26, skew = 38, damp = 700, firstBias = 72,
                        firstCode = 128;

// Returns an empty list for invalid UTF-8.
std::vector<std::uint32_t> codePointsOf(std::string_view text) {
  std::vector<std::uint32_t> points;
  while (!text.empty()) {
    const std::size_t size = CharacterSize(text);
    if (size == 0) return {};
    points.push_back(CodePointOf(text.substr(0, size)));
    text.remove_prefix(size);
  }
  return points;
}

std::uint32_t adaptedBias(std::uint32_t delta, std::uint32_t count, bool isFirst) {
  delta /= isFirst ? damp : 2;
  delta += delta / count;
  std::uint32_t bias = 0;
  for (; delta > (base - smallest) * largest / 2; bias += base) delta /= base - smallest;
  return bias + (base - smallest + 1) * delta / (delta + skew);
}

void appendNumber(std::string& text, std::uint32_t number, std::uint32_t bias) {
  const auto digit = [](std::uint32_t value) {
    return static_cast<char>(value < 26 ? 'a' + value : '0' + value - 26);
  };
  for (std::uint32_t k = base;; k += base) {
    const std::uint32_t threshold = k <= bias ? smallest : std::min(k - bias, largest);
    if (number < threshold) break;
    text += digit(threshold + (number - threshold) % (base - threshold));
    number = (number - threshold) / (base - threshold);
  }
  text += digit(number);
}

std::string punycode(const std::vector<std::uint32_t>& points) {
  std::string text;
  for (const std::uint32_t point : points)
    if (point < firstCode) text += static_cast<char>(point);
  const auto plain = static_cast<std::uint32_t>(text.size());
  if (plain) text += '-';

  std::uint32_t next = firstCode, delta = 0, bias = firstBias, done = plain;
  while (done < points.size()) {
    std::uint32_t lowest = UINT32_MAX;
    for (const std::uint32_t point : points)
      if (point >= next) lowest = std::min(lowest, point);
    delta += (lowest - next) * (done + 1);
    next = lowest;
    for (const std::uint32_t point : points) {
      if (point < next) ++delta;
      if (point != next) continue;
      appendNumber(text, delta, bias);
      bias = adaptedBias(delta, done + 1, done == plain);
      delta = 0;
      ++done;
    }
    ++delta;
    ++next;
  }
  return text;
}

}  // namespace

std::string AsciiName(std::string_view name) {
  std::vector<std::string> labels = Split(name, '.');
  for (std::string& label : labels) {
    if (std::ranges::all_of(label, [](unsigned char c) { return c < 128; })) continue;
    const auto points = codePointsOf(LowerUnicode(label));
    if (!points.empty()) label = "xn--" + punycode(points);
  }
  return Join(labels, ".");
}

}  // namespace net
