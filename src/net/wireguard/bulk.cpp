#include "net/wireguard/bulk.h"

#include <cstring>

#ifdef __x86_64__
#include <immintrin.h>
#endif

// ChaCha20 (RFC 8439) makes the whole stream for a packet at once. Poly1305 can't do so, as each of its steps
// needs the one before; it takes each step for eight packets at once.

namespace net::wireguard {
namespace {

enum class Task { Seal, Open };

constexpr std::size_t blockSize = 64;
constexpr std::size_t mostBlocks = 24;
constexpr std::size_t longestContent = (mostBlocks - 1) * blockSize;  // the first block is the key of the tag
constexpr std::size_t lanes = 8;
constexpr std::size_t fewest = 3;  // messages for which eight lanes are worth it

#ifdef __x86_64__
#pragma GCC push_options
#pragma GCC target("avx512f")

using State = std::array<std::uint32_t, 16>;
using Pointers = std::array<const std::uint8_t*, lanes>;

// The state of a block is a square of four rows. A Row holds the same row of four blocks side by side.
using Row [[gnu::vector_size(64)]] = std::uint32_t;

// The same eight bytes of each message.
using Lanes [[gnu::vector_size(64)]] = std::uint64_t;

template <int bits>
[[gnu::always_inline]] inline void rotate(Row& row) {
  row = row << bits | row >> (32 - bits);
}

[[gnu::always_inline]] inline void mixColumns(Row& a, Row& b, Row& c, Row& d) {
  a += b, d ^= a, rotate<16>(d);
  c += d, b ^= c, rotate<12>(b);
  a += b, d ^= a, rotate<8>(d);
  c += d, b ^= c, rotate<7>(b);
}

// Moves each word by `steps` places to the left within its block.
template <int steps, int... place>
[[gnu::always_inline]] inline void shift(Row& row, std::integer_sequence<int, place...>) {
  row = __builtin_shufflevector(row, row, (place & ~3) | ((place + steps) & 3)...);
}

template <int steps>
[[gnu::always_inline]] inline void shift(Row& row) {
  shift<steps>(row, std::make_integer_sequence<int, 16>());
}

// Writes one row of each block to its place there.
template <int... block>
[[gnu::always_inline]] inline void scatter(const Row& row, std::uint8_t* out,
                                           std::integer_sequence<int, block...>) {
  using Words [[gnu::vector_size(16)]] = std::uint32_t;
  const Words parts[] = {
      __builtin_shufflevector(row, row, 4 * block, 4 * block + 1, 4 * block + 2, 4 * block + 3)...};
  (std::memcpy(out + blockSize * block, &parts[block], sizeof(Words)), ...);
}

// Writes four times as many blocks as `groups`. Several groups keep the processor busy, as each step within
// one waits for the step before.
template <int groups>
void makeBlocks(const State& state, std::uint8_t* out) {
  const auto rowOf = [&](int row) {
    return (Row)_mm512_maskz_broadcast_i32x4(
        -1, _mm_loadu_si128(reinterpret_cast<const __m128i*>(&state[4 * row])));
  };
  const Row begin[] = {rowOf(0), rowOf(1), rowOf(2), rowOf(3)};
  constexpr Row numbers = {0, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3},
                step = {4, 0, 0, 0, 4, 0, 0, 0, 4, 0, 0, 0, 4};
  Row rows[groups][4];
#pragma GCC unroll 6
  for (int group = 0; group < groups; ++group) {
    for (int row = 0; row < 4; ++row) rows[group][row] = begin[row];
    rows[group][3] += numbers + step * group;
  }
  for (int round = 0; round < 10; ++round) {
#pragma GCC unroll 6
    for (auto& [a, b, c, d] : rows) mixColumns(a, b, c, d);
#pragma GCC unroll 6
    for (auto& [a, b, c, d] : rows) shift<1>(b), shift<2>(c), shift<3>(d);
#pragma GCC unroll 6
    for (auto& [a, b, c, d] : rows) mixColumns(a, b, c, d);
#pragma GCC unroll 6
    for (auto& [a, b, c, d] : rows) shift<3>(b), shift<2>(c), shift<1>(d);
  }
#pragma GCC unroll 6
  for (int group = 0; group < groups; ++group, out += 4 * blockSize) {
    rows[group][3] += numbers + step * group;
#pragma GCC unroll 4
    for (int row = 0; row < 4; ++row)
      scatter(rows[group][row] + begin[row], out + 16 * row, std::make_integer_sequence<int, 4>());
  }
}

void toggle(Buffer content, const std::uint8_t* stream) {
  std::size_t at = 0;
  for (; at + sizeof(Row) <= content.size(); at += sizeof(Row)) {
    const __m512i toggled =
        _mm512_xor_si512(_mm512_loadu_si512(&content[at]), _mm512_loadu_si512(stream + at));
    _mm512_storeu_si512(&content[at], toggled);
  }
  for (; at < content.size(); ++at) content[at] ^= stream[at];
}

// A number modulo 2^130 - 5 for each message, in limbs of 26 bits.
struct Numbers {
  static constexpr std::uint64_t Ones = (1 << 26) - 1;

  Lanes Limbs[5] = {};

  // Adds one block of each message, whose halves are given, and `beyond`, which stands above them.
  [[gnu::always_inline]] inline void Add(const Lanes& low, const Lanes& high, std::uint64_t beyond) {
    Limbs[0] += low & Ones;
    Limbs[1] += low >> 26 & Ones;
    Limbs[2] += (low >> 52 | high << 12) & Ones;
    Limbs[3] += high >> 14 & Ones;
    Limbs[4] += high >> 40 | beyond << 24;
  }

  // What exceeds 130 bits is worth five times as much at the low end.
  [[gnu::always_inline]] inline void Multiply(const Numbers& factor, const Numbers& fivefold) {
    Lanes sums[5] = {};
#pragma GCC unroll 5
    for (int to = 0; to < 5; ++to) {
#pragma GCC unroll 5
      for (int from = 0; from < 5; ++from) {
        const Lanes& other = from <= to ? factor.Limbs[to - from] : fivefold.Limbs[5 + to - from];
        sums[to] += (Lanes)_mm512_maskz_mul_epu32(-1, (__m512i)Limbs[from], (__m512i)other);
      }
    }
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) sums[i + 1] += sums[i] >> 26, sums[i] &= Ones;
    const Lanes excess = sums[4] >> 26;
    sums[4] &= Ones;
    sums[0] += excess + (excess << 2);
    sums[1] += sums[0] >> 26, sums[0] &= Ones;
    std::copy_n(sums, 5, Limbs);
  }
};

// Exchanges rows and columns among rows that are `distance` apart.
template <int distance, int... column>
[[gnu::always_inline]] inline void exchange(Lanes& a, Lanes& b, std::integer_sequence<int, column...>) {
  const Lanes first = __builtin_shufflevector(a, b, (column & distance ? 8 + column - distance : column)...);
  b = __builtin_shufflevector(a, b, (column & distance ? 8 + column : column + distance)...);
  a = first;
}

// Reads 64 bytes of each message, so that each of the rows holds eight bytes of all.
[[gnu::always_inline]] inline void load(Lanes (&rows)[lanes], const Pointers& messages, std::size_t at) {
  constexpr auto columns = std::make_integer_sequence<int, lanes>();
  for (std::size_t i = 0; i < lanes; ++i) rows[i] = (Lanes)_mm512_loadu_si512(messages[i] + at);
#pragma GCC unroll 4
  for (int i = 0; i < 8; i += 2) exchange<1>(rows[i], rows[i + 1], columns);
#pragma GCC unroll 4
  for (const int i : {0, 1, 4, 5}) exchange<2>(rows[i], rows[i + 2], columns);
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) exchange<4>(rows[i], rows[i + 4], columns);
}

// The tag is a polynomial of the blocks, plus a number that belongs to the key.
Tag finish(std::array<std::uint64_t, 5> limbs, std::uint64_t low, std::uint64_t high) {
  using Wide = unsigned __int128;
  auto& [a, b, c, d, e] = limbs;
  c += b >> 26, b &= Numbers::Ones;
  d += c >> 26, c &= Numbers::Ones;
  e += d >> 26, d &= Numbers::Ones;
  a += 5 * (e >> 26), e &= Numbers::Ones;
  const Wide lower = a + (Wide{b} << 26) + (Wide{c} << 52) + (Wide{d} << 78);
  const Wide sum = lower + (Wide{e} << 104);
  const std::uint64_t above = (e >> 24) + (sum < lower);  // of 128 bits

  // Unless the number lies below 2^130 - 5, adding 5 carries beyond 130 bits.
  const Wide reduced = sum + 5;
  const Wide isTooLarge = -Wide{(above + (reduced < 5)) >> 2 > 0};
  const Wide result = (sum ^ (isTooLarge & (sum ^ reduced))) + (Wide{high} << 64 | low);
  Tag tag;
  Little64(static_cast<std::uint64_t>(result)).Write(&tag[0]);
  Little64(static_cast<std::uint64_t>(result >> 64)).Write(&tag[8]);
  return tag;
}

// Authenticates contents of the same size. Each of the keys is the first block of a stream.
std::array<Tag, lanes> tagsOf(const Pointers& contents, std::size_t size, const Pointers& keys) {
  Lanes rows[lanes];
  load(rows, keys, 0);
  const Lanes low = rows[2], high = rows[3];
  Numbers factor, fivefold, sums;
  factor.Add(rows[0] & 0x0ffffffc0fffffff, rows[1] & 0x0ffffffc0ffffffc, 0);
  for (int i = 0; i < 5; ++i) fivefold.Limbs[i] = 5 * factor.Limbs[i];
  const auto add = [&](std::size_t blocks) __attribute__((always_inline)) {
    for (std::size_t i = 0; i < blocks; ++i) {
      sums.Add(rows[2 * i], rows[2 * i + 1], 1);
      sums.Multiply(factor, fivefold);
    }
  };

  std::size_t at = 0;
  for (; at + sizeof(Lanes) <= size; at += sizeof(Lanes)) {
    load(rows, contents, at);
    add(4);
  }
  if (at < size) {
    std::uint8_t ends[lanes][sizeof(Lanes)] = {};
    Pointers pointers;
    for (std::size_t i = 0; i < lanes; ++i) {
      std::copy(contents[i] + at, contents[i] + size, ends[i]);
      pointers[i] = ends[i];
    }
    load(rows, pointers, 0);
    add((size - at + 15) / 16);
  }
  rows[0] = Lanes{};
  rows[1] = Lanes{} + size;
  add(1);

  std::array<Tag, lanes> tags;
  const auto& limbs = sums.Limbs;
  for (std::size_t i = 0; i < lanes; ++i)
    tags[i] = finish({limbs[0][i], limbs[1][i], limbs[2][i], limbs[3][i], limbs[4][i]}, low[i], high[i]);
  return tags;
}

// The envelopes are of the same size, and at most as many as there are lanes.
void process(std::span<Envelope> envelopes, Task task) {
  std::uint8_t streams[lanes][mostBlocks * blockSize];
  const std::size_t size = envelopes[0].Sealed.size() - sizeof(Tag);
  Pointers contents, keys;
  for (std::size_t i = 0; i < lanes; ++i) {
    const std::size_t used = i < envelopes.size() ? i : 0;  // spare lanes repeat the first
    contents[i] = envelopes[used].Sealed.data();
    keys[i] = streams[used];
  }
  State state = {0x61707865, 0x3320646e, 0x79622d32, 0x6b206574};
  for (std::size_t i = 0; i < envelopes.size(); ++i) {
    const Envelope& one = envelopes[i];
    std::memcpy(&state[4], one.Key->data(), one.Key->size());
    std::memcpy(&state[14], &one.Counter, sizeof one.Counter);
    if (size <= 3 * blockSize) makeBlocks<1>(state, streams[i]);
    else makeBlocks<mostBlocks / 4>(state, streams[i]);
    if (task == Task::Seal) toggle(one.Sealed.first(size), streams[i] + blockSize);
  }
  const std::array<Tag, lanes> tags = tagsOf(contents, size, keys);
  for (std::size_t i = 0; i < envelopes.size(); ++i) {
    Envelope& one = envelopes[i];
    const Buffer tag = one.Sealed.subspan(size);
    if (task == Task::Seal) Copy(tags[i], tag);
    one.IsDone = task == Task::Seal || EqualInConstantTime(AsText(tags[i]), AsText(tag));
    if (task == Task::Open && one.IsDone) toggle(one.Sealed.first(size), streams[i] + blockSize);
    Wipe(Buffer(streams[i]).first(blockSize));
  }
  Wipe(BytesOf(state));
}

#pragma GCC pop_options

// The first processors with vectors of this width slow down when they use them. Those with this later
// extension don't.
bool canProcess() {
  static const bool has = __builtin_cpu_supports("avx512ifma");
  return has;
}
#else
bool canProcess() { return false; }
void process(std::span<Envelope>, Task) {}
#endif

void processNeighbours(std::span<Envelope> envelopes, Task task) {
  if (!canProcess()) return;
  while (!envelopes.empty()) {
    const std::size_t size = envelopes.front().Sealed.size();
    const auto differs = [=](const Envelope& other) { return other.Sealed.size() != size; };
    const auto neighbours = envelopes.first(std::min(lanes, envelopes.size()));
    const std::span group(neighbours.begin(), std::ranges::find_if(neighbours, differs));
    if (group.size() >= fewest && size >= sizeof(Tag) && size <= longestContent + sizeof(Tag))
      process(group, task);
    envelopes = envelopes.subspan(group.size());
  }
}

}  // namespace

void SealAll(std::span<Envelope> envelopes, Aead& cipher) {
  processNeighbours(envelopes, Task::Seal);
  for (Envelope& one : envelopes) {
    if (std::exchange(one.IsDone, true)) continue;
    cipher.Seal(*one.Key, one.Counter, one.Sealed.first(one.Sealed.size() - sizeof(Tag)), {}, one.Sealed);
  }
}

void OpenAll(std::span<Envelope> envelopes, Aead& cipher) {
  processNeighbours(envelopes, Task::Open);
  for (Envelope& one : envelopes) {
    if (one.IsDone) continue;
    const Buffer content = one.Sealed.first(one.Sealed.size() - sizeof(Tag));
    const Buffer tag = one.Sealed.last(sizeof(Tag));
    Tag claimed;
    std::ranges::copy(tag, claimed.begin());
    one.IsDone = cipher.Open(*one.Key, one.Counter, one.Sealed, {}, content);
    if (one.IsDone) continue;
    cipher.Seal(*one.Key, one.Counter, content, {}, one.Sealed);  // which undoes it
    Copy(claimed, tag);
  }
}

}  // namespace net::wireguard
