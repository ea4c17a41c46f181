/*
 * Draws bytes from the kernel and turns them into numbers, texts and UUIDs. All of it goes through
 * fill, which returns only with a full buffer and otherwise ends the process, so callers have no
 * failure to handle.
 */
#include "base/random.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include <fmt/core.h>
#include <sys/random.h>

namespace {

// The order matters: RandomLowerText takes the first 36.
constexpr std::string_view symbols = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";

void fill(char* bytes, std::size_t count) {
  // getrandom may deliver fewer bytes than asked for or be interrupted by a signal, so the loop
  // goes on where it stopped.
  while (count) {
    const ssize_t got = getrandom(bytes, count, 0);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) {
      fmt::print(stderr, "crypto/rand failed: {}\n", std::strerror(errno));
      std::_Exit(1);  // a secret must never be made of anything else
    }
    bytes += got;
    count -= static_cast<std::size_t>(got);
  }
}

// Takes only bytes below the largest multiple of the number of symbols, so that all are equally likely.
std::string textOf(std::size_t length, std::string_view choice) {
  // 62 symbols give 256 / 62 * 62 = 248; bytes from 248 up would favour the first eight symbols.
  // More than 256 symbols would give 0, and the loop below would never end.
  const std::size_t usable = 256 / choice.size() * choice.size();
  std::string text;
  text.reserve(length);
  while (text.size() < length) {
    for (const unsigned char byte : RandomBytes(length - text.size()))
      if (byte < usable) text += choice[byte % choice.size()];
  }
  return text;
}

}  // namespace

void FillWithRandom(std::span<std::uint8_t> bytes) {
  fill(reinterpret_cast<char*>(bytes.data()), bytes.size());
}

std::string RandomBytes(std::size_t count) {
  std::string bytes(count, '\0');
  fill(bytes.data(), count);
  return bytes;
}

std::int64_t RandomBelow(std::int64_t limit) {
  const auto range = static_cast<std::uint64_t>(std::max<std::int64_t>(limit, 1));
  // This is 2^64 % range, though 2^64 itself doesn't fit. For 10 it is (5 + 1) % 10 = 6, so the
  // six highest numbers are drawn again.
  const std::uint64_t excess = (UINT64_MAX % range + 1) % range;
  for (;;) {
    std::uint64_t number = 0;
    fill(reinterpret_cast<char*>(&number), sizeof number);
    if (number <= UINT64_MAX - excess) return static_cast<std::int64_t>(number % range);
  }
}

std::string RandomText(std::size_t length) { return textOf(length, symbols); }
std::string RandomLowerText(std::size_t length) { return textOf(length, symbols.substr(0, 36)); }

std::string NewUuid() {
  std::string bytes = RandomBytes(16);
  // The upper half of this byte is the version, 4; the top two bits of byte 8 are the variant,
  // binary 10.
  bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);
  bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);
  std::string text;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
    fmt::format_to(std::back_inserter(text), "{:02x}", static_cast<unsigned char>(bytes[i]));
  }
  return text;
}
