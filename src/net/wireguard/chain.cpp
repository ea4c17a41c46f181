#include "net/wireguard/chain.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"

namespace net::wireguard {
namespace {

constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
constexpr std::string_view digits = "0123456789";

// Removes the first word from the text and returns it; "" if there is none.
std::string_view takeWord(std::string_view& text) {
  constexpr std::string_view blanks = " \t\r\v\f";
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  const std::string_view word = text.substr(0, text.find_first_of(blanks));
  text.remove_prefix(word.size());
  return word;
}

Result<std::size_t> parseSize(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  const std::int64_t size = ParseInteger(text).value_or(-1);
  if (size < 0 || std::cmp_greater(size, largestDecoy))
    return Fail("a tag needs a size from 0 to {}", largestDecoy);
  return static_cast<std::size_t>(size);
}

Result<std::string> parseBytes(std::string_view hex) {
  if (hex.starts_with("0x")) hex.remove_prefix(2);
  if (hex.empty()) return Fail("the tag <b> needs bytes");
  return HexDecode(hex);
}

void fillWith(std::string_view symbols, Buffer bytes, Random& random) {
  const Range positions = {0, static_cast<std::uint32_t>(symbols.size() - 1)};
  for (std::uint8_t& byte : bytes) byte = symbols[random.Pick(Use::Decoy, positions)];
}

}  // namespace

Result<std::optional<Chain>> Chain::Parse(std::string_view text) {
  if (!text.contains('<')) return std::nullopt;
  Chain chain;
  chain.text_ = text;
  for (std::size_t open = text.find('<'); open != text.npos; open = text.find('<')) {
    const std::size_t close = text.find('>', open);
    if (close == text.npos) return Fail("a tag lacks its '>'");
    TRY(chain.addTag(text.substr(open + 1, close - open - 1)));
    if (chain.bytes_.size() > largestDecoy) return Fail("the packet has more than {} bytes", largestDecoy);
    text.remove_prefix(close + 1);
  }
  return chain;
}

Bytes Chain::Render(Buffer buffer, Random& random, UnixMs now) const {
  Copy(AsBytes(bytes_), buffer);
  for (const Gap& gap : gaps_) {
    const Buffer part = buffer.subspan(gap.Start, gap.Size);
    switch (gap.With) {
      case Filling::Random: random.Fill(Use::Decoy, part); break;
      case Filling::Letters: fillWith(letters, part, random); break;
      case Filling::Digits: fillWith(digits, part, random); break;
      case Filling::Time: WriteBigEndian(now / 1000, part); break;
    }
  }
  return buffer.first(bytes_.size());
}

Result<void> Chain::addTag(std::string_view tag) {
  const std::string_view name = takeWord(tag);
  const std::string_view argument = takeWord(tag);
  if (name == "b") bytes_ += TRY(parseBytes(argument));
  else if (name == "dz") bytes_.append(TRY(parseSize(argument)), '\0');
  else if (name == "r") addGap(Filling::Random, TRY(parseSize(argument)));
  else if (name == "rc") addGap(Filling::Letters, TRY(parseSize(argument)));
  else if (name == "rd") addGap(Filling::Digits, TRY(parseSize(argument)));
  else if (name == "t") addGap(Filling::Time, 4);
  else if (name != "d" && name != "ds") return Fail("unknown tag");
  return {};
}

void Chain::addGap(Filling filling, std::size_t size) {
  gaps_.push_back({filling, bytes_.size(), size});
  bytes_.append(size, '\0');
}

}  // namespace net::wireguard
