#include "model/protocols/amneziawg_obfuscation.h"

#include <array>

#include "base/encoding/encoding.h"
#include "base/random.h"
#include "base/text/text.h"
#include "net/wireguard/chain.h"

namespace {

using O = Obfuscation31;

constexpr std::size_t keyBytes = 32;
constexpr std::int64_t headerBand = 536'870'910;  // a quarter of all header values
constexpr std::int64_t highest = 4'294'967'295;
constexpr std::int64_t longestPrefix = 65'535;
constexpr std::int64_t longestDataPrefix = 32;
constexpr std::int64_t shortestProtectedPrefix = 12;  // header protection takes its nonce from the prefix

// Packet types are recognized by their length. A handshake initiation is 56 bytes longer than a response, and
// their prefixes must not cancel that out.
constexpr std::int64_t initiationSurplus = 56;

struct NumberBound {
  const char* Name;
  std::int64_t O::*Value;
  std::int64_t Most;
};
constexpr NumberBound bounds[] = {
    {"Jc", &O::Jc, highest},       {"Jmin", &O::Jmin, highest},   {"Jmax", &O::Jmax, highest},
    {"S1", &O::S1, longestPrefix}, {"S2", &O::S2, longestPrefix}, {"S3", &O::S3, longestPrefix},
};
constexpr NumberBound serverBounds[] = {
    {"S1", &O::S1, 1552},
    {"S2", &O::S2, 1608},
    {"S3", &O::S3, 1636},
    {"Jc", &O::Jc, net::wireguard::mostJunkPackets},
    {"Jmax", &O::Jmax, net::wireguard::largestDecoy},
};
constexpr std::int64_t O::*prefixes[] = {&O::S1, &O::S2, &O::S3, &O::S4};
constexpr std::string O::*headers[] = {&O::H1, &O::H2, &O::H3, &O::H4};
constexpr std::string O::*chains[] = {&O::I1, &O::I2, &O::I3, &O::I4, &O::I5};
constexpr std::pair<const char*, std::string O::*> timers[] = {
    {"rekeyAfterTime", &O::RekeyAfterTime},
    {"rekeyTimeout", &O::RekeyTimeout},
    {"rejectAfterTime", &O::RejectAfterTime},
    {"keepaliveTimeout", &O::KeepaliveTimeout},
    {"maxHandshakeAttempts", &O::MaxHandshakeAttempts},
};

// Generating ------------------------------------------------------------------------------------------------

std::int64_t between(std::int64_t least, std::int64_t most) { return least + RandomBelow(most - least + 1); }

// A random range, whose lower bound and width are each drawn between two limits.
struct RandomRange {
  RandomRange(std::int64_t least, std::int64_t most, std::int64_t narrowest, std::int64_t widest)
      : Low(between(least, most)), High(Low + between(narrowest, widest)) {}
  std::string Text() const { return fmt::format("{}-{}", Low, High); }

  std::int64_t Low;
  std::int64_t High;
};

std::int64_t responsePrefix(std::int64_t first) {
  for (;;)
    if (const std::int64_t second = between(15, 150); second != first + initiationSurplus) return second;
}

// Validating ------------------------------------------------------------------------------------------------

struct HeaderRange {
  std::int64_t Low = 0;
  std::int64_t High = 0;
};

std::optional<std::int64_t> parseNumber(std::string_view text) {
  const std::string digits = Trim(text);
  return ParseInteger(std::string_view(digits).substr(digits.starts_with('+')));
}

std::optional<HeaderRange> parseRange(std::string_view text) {
  const std::string trimmed = Trim(text);
  const std::size_t dash = trimmed.find('-');
  const auto low = parseNumber(trimmed.substr(0, dash));
  const auto high = dash == trimmed.npos ? low : parseNumber(trimmed.substr(dash + 1));
  if (!low || !high) return std::nullopt;
  return HeaderRange{*low, *high};
}

bool hasControls(std::string_view value) {
  return std::ranges::any_of(value, [](char c) { return static_cast<unsigned char>(c) < ' ' || c == 0x7F; });
}

Result<void> checkRange(const std::string& text, std::int64_t least) {
  if (Trim(text).empty()) return {};
  if (hasControls(text)) return Fail("value {} must not contain control characters", Quoted(text));
  const auto range = parseRange(text);
  if (!range) return Fail("value {} must be an integer or a low-high range", Quoted(text));
  if (least <= range->Low && range->Low <= range->High && range->High <= highest) return {};
  return Fail("range {} must satisfy {} <= low <= high <= {}", Quoted(text), least, highest);
}

Result<void> checkBounds(const O& parameters, std::span<const NumberBound> limits, const char* reason) {
  for (const auto& [name, value, most] : limits)
    if (parameters.*value < 0 || parameters.*value > most)
      return FailAt({LowerAscii(name)}, "invalid {} value {} (must be 0..{}{})", name, parameters.*value,
                    most, reason);
  return {};
}

Result<void> checkChain(const std::string& chain) {
  constexpr std::string_view known[] = {"b", "t", "r", "rc", "rd", "d", "ds", "dz"};
  for (std::size_t end = 0, start = 0; (start = chain.find('<', end)) != chain.npos;) {
    end = chain.find('>', start);
    if (end == chain.npos) return Fail("spec {} is missing an enclosing '>'", Quoted(chain));
    const std::string tag = Trim(std::string_view(chain).substr(start + 1, end - start - 1));
    if (tag.empty()) return Fail("spec {} has an empty <> tag", Quoted(chain));
    const std::string name = tag.substr(0, tag.find_first_of(" \t\n\v\f\r"));
    if (!std::ranges::count(known, name)) return Fail("spec {} uses unknown tag <{}>", Quoted(chain), name);
  }
  return {};
}

Result<void> checkChainPacket(const std::string& chain) {
  return Wrap(net::wireguard::Chain::Parse(chain), "spec {}", Quoted(chain));
}

Result<void> checkChains(const O& parameters, Result<void> (*check)(const std::string&)) {
  for (int i = 0; i < 5; ++i)
    TRY(Blame({fmt::format("i{}", i + 1)}, Wrap(check(parameters.*chains[i]), "invalid I{}", i + 1)));
  return {};
}

Result<void> checkPrefixes(const O& parameters) {
  if (parameters.S4 < 0 || parameters.S4 > longestDataPrefix)
    return FailAt({"s4"}, "invalid S4 value {} (must be 0..{})", parameters.S4, longestDataPrefix);
  if (parameters.S1 + initiationSurplus == parameters.S2)
    return FailAt({"s1"}, "invalid S1/S2: S1+{0} must not equal S2 ({1}+{0} == {2})", initiationSurplus,
                  parameters.S1, parameters.S2);
  return {};
}

Result<void> checkHeaders(const O& parameters) {
  std::array<HeaderRange, 4> ranges;
  for (int i = 0; i < 4; ++i) {
    const std::string& text = parameters.*headers[i];
    TRY(Blame({fmt::format("h{}", i + 1)}, Wrap(checkRange(text, 0), "invalid H{}", i + 1)));
    ranges[i] = parseRange(text).value_or(HeaderRange{i + 1, i + 1});  // what plain WireGuard uses
  }
  for (int i = 0; i < 4; ++i)
    for (int j = i + 1; j < 4; ++j)
      if (ranges[i].Low <= ranges[j].High && ranges[j].Low <= ranges[i].High)
        return FailAt({fmt::format("h{}", j + 1)}, "invalid H{}/H{}: {}-{} and {}-{} overlap", i + 1, j + 1,
                      ranges[i].Low, ranges[i].High, ranges[j].Low, ranges[j].High);
  return {};
}

Result<void> checkHeaderProtection(const O& parameters) {
  const std::string& key = parameters.HeaderProtectionKey;
  if (key.empty()) return {};
  TRY(ValidateConfigValue("headerProtectionKey", key));
  const auto decoded = Base64Decode(key);
  if (!decoded)
    return FailAt({"headerProtectionKey"}, "invalid headerProtectionKey: not base64: {}",
                  decoded.error().Text);
  if (decoded->size() != keyBytes)
    return FailAt({"headerProtectionKey"}, "invalid headerProtectionKey: got {} bytes, want {}",
                  decoded->size(), keyBytes);
  for (int i = 0; i < 4; ++i)
    if (parameters.*prefixes[i] < shortestProtectedPrefix)
      return FailAt({fmt::format("s{}", i + 1)},
                    "invalid S{} value {}: header protection requires S1-S4 >= {}", i + 1,
                    parameters.*prefixes[i], shortestProtectedPrefix);
  return {};
}

// A session must be renewed before it is refused.
Result<void> checkTimers(const O& parameters) {
  for (const auto& [name, timer] : timers)
    TRY(Blame({name}, Wrap(checkRange(parameters.*timer, 1), "invalid {}", name)));
  const std::int64_t rekey = parseRange(parameters.RekeyAfterTime).value_or(HeaderRange{120, 120}).High;
  const std::int64_t reject = parseRange(parameters.RejectAfterTime).value_or(HeaderRange{180, 180}).Low;
  if (rekey < reject) return {};
  return FailAt({"rekeyAfterTime"},
                "invalid rekeyAfterTime/rejectAfterTime: max rekey {} must be below min reject {}", rekey,
                reject);
}

}  // namespace

std::span<const Field> Obfuscation31::Fields() {
  static constexpr Field fields[] = {
      Key<&O::Jc>("jc"),
      Key<&O::Jmin>("jmin"),
      Key<&O::Jmax>("jmax"),
      Key<&O::S1>("s1"),
      Key<&O::S2>("s2"),
      Key<&O::S3>("s3"),
      Key<&O::S4>("s4"),
      Key<&O::H1>("h1"),
      Key<&O::H2>("h2"),
      Key<&O::H3>("h3"),
      Key<&O::H4>("h4"),
      Key<&O::I1>("i1").OmitEmpty(),
      Key<&O::I2>("i2").OmitEmpty(),
      Key<&O::I3>("i3").OmitEmpty(),
      Key<&O::I4>("i4").OmitEmpty(),
      Key<&O::I5>("i5").OmitEmpty(),
      Key<&O::HeaderProtectionKey>("headerProtectionKey").OmitEmpty(),
      Key<&O::ContentPaddingAddition>("contentPaddingAddition").OmitEmpty(),
      Key<&O::RekeyAfterTime>("rekeyAfterTime").OmitEmpty(),
      Key<&O::RekeyTimeout>("rekeyTimeout").OmitEmpty(),
      Key<&O::RejectAfterTime>("rejectAfterTime").OmitEmpty(),
      Key<&O::KeepaliveTimeout>("keepaliveTimeout").OmitEmpty(),
      Key<&O::MaxHandshakeAttempts>("maxHandshakeAttempts").OmitEmpty(),
      Key<&O::RandomTrailers>("randomTrailers"),
      Key<&O::DisableCookies>("disableCookies"),
  };
  return fields;
}

Obfuscation31 GenerateObfuscation31() {
  O parameters;
  parameters.Jc = between(3, 6);
  parameters.Jmin = between(40, 89);
  parameters.Jmax = parameters.Jmin + between(50, 250);
  parameters.S1 = between(15, 150);
  parameters.S2 = responsePrefix(parameters.S1);
  parameters.S3 = between(12, 55);
  parameters.S4 = between(12, 27);
  for (int i = 0; i < 4; ++i)
    parameters.*headers[i] = std::to_string(between(5 + i * headerBand, 4 + (i + 1) * headerBand));
  parameters.I1 = fmt::format("<r {}>", between(32, 256));
  parameters.HeaderProtectionKey = Base64Encode(RandomBytes(keyBytes));
  parameters.ContentPaddingAddition = RandomRange(8, 24, 8, 40).Text();
  const RandomRange rekey(100, 120, 10, 40);
  parameters.RekeyAfterTime = rekey.Text();
  parameters.RejectAfterTime = RandomRange(rekey.High + 30, rekey.High + 60, 30, 90).Text();
  parameters.RekeyTimeout = RandomRange(3, 6, 1, 4).Text();
  parameters.KeepaliveTimeout = RandomRange(8, 12, 2, 8).Text();
  parameters.MaxHandshakeAttempts = RandomRange(15, 25, 5, 25).Text();
  parameters.RandomTrailers = true;
  parameters.DisableCookies = true;
  return parameters;
}

void NormalizeObfuscation(Obfuscation31& parameters) {
  parameters.HeaderProtectionKey = Trim(parameters.HeaderProtectionKey);
  const auto normalize = [](std::string& range) {
    range = Trim(range);
    std::erase(range, ' ');
  };
  normalize(parameters.ContentPaddingAddition);
  for (const auto& [name, timer] : timers) normalize(parameters.*timer);
}

Obfuscation31 CanonicalForm(Obfuscation31 parameters) {
  NormalizeObfuscation(parameters);
  const auto rewrite = [](std::string& text) {
    const auto range = parseRange(text);
    if (!range) text = Trim(text);
    else if (range->Low == range->High) text = std::to_string(range->Low);
    else text = fmt::format("{}-{}", range->Low, range->High);
  };
  for (const auto header : headers) rewrite(parameters.*header);
  for (const auto chain : chains) parameters.*chain = Trim(parameters.*chain);
  rewrite(parameters.ContentPaddingAddition);
  for (const auto& [name, timer] : timers) rewrite(parameters.*timer);
  return parameters;
}

bool IsPlainWireguard(const Obfuscation31& parameters) {
  Obfuscation31 disguise = CanonicalForm(parameters);
  for (int type = 1; const auto header : headers)
    if (disguise.*header == std::to_string(type++)) (disguise.*header).clear();
  if (disguise.ContentPaddingAddition == "0") disguise.ContentPaddingAddition.clear();

  // These change no packet.
  if (disguise.Jc == 0) disguise.Jmin = disguise.Jmax = 0;
  for (const auto& [name, timer] : timers) (disguise.*timer).clear();
  disguise.DisableCookies = false;
  return disguise == Obfuscation31();
}

Result<void> ValidateObfuscation(const Obfuscation31& parameters) {
  if (parameters.Jmax < parameters.Jmin)
    return FailAt({"jmax"}, "invalid Jmin/Jmax: {} must not exceed {}", parameters.Jmin, parameters.Jmax);
  TRY(checkBounds(parameters, bounds, ""));
  TRY(checkChains(parameters, checkChain));
  TRY(checkPrefixes(parameters));
  TRY(checkHeaders(parameters));
  TRY(checkHeaderProtection(parameters));
  TRY(Blame({"contentPaddingAddition"},
            Wrap(checkRange(parameters.ContentPaddingAddition, 0), "invalid contentPaddingAddition")));
  return checkTimers(parameters);
}

Result<void> ValidateServerObfuscation(const Obfuscation31& parameters) {
  TRY(ValidateObfuscation(parameters));
  TRY(checkBounds(parameters, serverBounds, " so every client can receive it"));
  return checkChains(parameters, checkChainPacket);
}

Result<void> ValidateConfigValue(std::string_view name, std::string_view value) {
  if (hasControls(value))
    return FailAt({std::string(name)}, "invalid {}: control characters are not allowed", name);
  return {};
}
