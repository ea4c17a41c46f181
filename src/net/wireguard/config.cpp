#include "net/wireguard/config.h"

#include <charconv>

#include "base/encoding/encoding.h"
#include "base/text/text.h"

namespace net::wireguard {
namespace {

// Over three years. Longer timers are cut to it, so that no deadline overflows.
constexpr std::uint32_t longestTimer = 100'000'000;

// The nonce of header protection is the start of the prefix.
constexpr std::uint32_t shortestProtectedPrefix = 12;

// Calls visit(key, member of each of the settings) for every line that a device can have.
template <class Visit, class... Some>
void forEachSetting(const Visit& visit, Some&... settings) {
  constexpr std::string_view prefixKeys[] = {"s1", "s2", "s3", "s4"};
  constexpr std::string_view typeKeys[] = {"h1", "h2", "h3", "h4"};
  constexpr std::string_view chainKeys[] = {"i1", "i2", "i3", "i4", "i5"};
  visit("private_key", settings.PrivateKey...);
  visit("listen_port", settings.ListenPort...);
  visit("jc", settings.Obfuscation.JunkCount...);
  visit("jmin", settings.Obfuscation.JunkMin...);
  visit("jmax", settings.Obfuscation.JunkMax...);
  for (int i = 0; i < 4; ++i) visit(prefixKeys[i], settings.Obfuscation.Disguises[i].Prefix...);
  for (int i = 0; i < 4; ++i) visit(typeKeys[i], settings.Obfuscation.Disguises[i].Types...);
  for (int i = 0; i < 5; ++i) visit(chainKeys[i], settings.Obfuscation.Chains[i]...);
  visit("header_protection_key", settings.Obfuscation.HeaderKey...);
  visit("content_padding_addition", settings.Obfuscation.ContentPadding...);
  visit("rekey_after_time", settings.Timing.RekeyAfter...);
  visit("rekey_timeout", settings.Timing.RekeyTimeout...);
  visit("reject_after_time", settings.Timing.RejectAfter...);
  visit("keepalive_timeout", settings.Timing.Keepalive...);
  visit("max_handshake_attempts", settings.Timing.Attempts...);
  visit("random_trailers", settings.Obfuscation.RandomTrailers...);
  visit("disable_cookies", settings.DisableCookies...);
}

// Reads the digits itself, as HexDecode would leave a copy of a secret on the heap.
Result<void> parseValue(std::string_view text, Key& key) {
  bool valid = text.size() == 2 * key.size();
  for (std::size_t i = 0; valid && i < key.size(); ++i) {
    const char* const pair = &text[2 * i];
    valid = std::from_chars(pair, pair + 2, key[i], 16).ptr == pair + 2;
  }
  if (!valid) return Fail("must be 64 hex digits");
  return {};
}

template <std::unsigned_integral Number>
Result<void> parseValue(std::string_view text, Number& number) {
  const std::string digits = Trim(text);
  const auto parsed = ParseInteger(std::string_view(digits).substr(digits.starts_with('+')));
  if (!parsed || !std::in_range<Number>(*parsed))
    return Fail("must be a number from 0 to {}", std::numeric_limits<Number>::max());
  number = static_cast<Number>(*parsed);
  return {};
}

Result<void> parseValue(std::string_view text, Range& range) {
  const std::size_t dash = text.find('-');
  TRY(parseValue(text.substr(0, dash), range.Low));
  range.High = range.Low;
  if (dash != text.npos) TRY(parseValue(text.substr(dash + 1), range.High));
  if (range.Low > range.High) return Fail("the range must not end below its start");
  return {};
}

Result<void> parseValue(std::string_view text, bool& flag) {
  if (text != "true" && text != "false") return Fail("must be true or false");
  flag = text == "true";
  return {};
}

// Marks the error of a line that is skipped with a warning.
constexpr ErrorKind skipped;

Result<void> parseValue(std::string_view text, std::optional<Chain>& chain) {
  auto parsed = Chain::Parse(text);
  if (!parsed) return FailAs(skipped, "the chain packet is skipped: {}", parsed.error().Text);
  chain = *std::move(parsed);
  return {};
}

Result<void> parseValue(std::string_view text, std::vector<Prefix>& prefixes) {
  auto prefix = Prefix::Parse(text);
  if (!prefix) return Fail("must be an IP address with a prefix length");
  prefixes.push_back(*std::move(prefix));
  return {};
}

Result<Endpoint> parseNumericEndpoint(std::string_view text) {
  const auto endpoint = Endpoint::Parse(Trim(text));
  if (!endpoint || endpoint->Port == 0) return Fail("must be an IP address with a port");
  return endpoint;
}

Result<void> named(std::string_view key, Result<void> result) {
  if (!result) return Wrap(std::move(result).error(), "{}", key);
  return {};
}

// Collects the lines of one text. An unknown key is not repeated in the error: a secret in base64 that stands
// alone on its line would be taken for one.
class Reader {
 public:
  explicit Reader(const EndpointParser& parseEndpoint)
      : parseEndpoint_(parseEndpoint ? parseEndpoint : parseNumericEndpoint) {}

  Result<Config> Read(std::string_view text) && {
    for (int number = 1; !text.empty(); ++number) {
      const std::string_view line = text.substr(0, text.find('\n'));
      text.remove_prefix(std::min(line.size() + 1, text.size()));
      auto read = readLine(line);
      if (read) continue;
      if (!read.error().Is(skipped)) return Wrap(std::move(read).error(), "line {}", number);
      config_.Warnings.push_back(read.error().Text);
    }
    return std::move(config_);
  }

 private:
  Result<void> readLine(std::string_view line) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.empty()) return {};
    const std::size_t equals = line.find('=');
    if (equals == line.npos) return Fail("'=' is missing");
    const std::string_view key = line.substr(0, equals);
    const std::string_view value = line.substr(equals + 1);
    if (key == "public_key") return named(key, beginPeer(value));
    return peer_ ? readPeerLine(key, value) : readDeviceLine(key, value);
  }

  Result<void> readDeviceLine(std::string_view key, std::string_view value) {
    if (key == "replace_peers" && value == "true") return {};
    std::optional<Result<void>> result;
    const auto parseIfNamed = [&](std::string_view name, auto& member) {
      if (name == key) result = named(key, parseValue(value, member));
    };
    forEachSetting(parseIfNamed, config_.Settings);
    return result.value_or(Fail("unknown setting of a device"));
  }

  Result<void> readPeerLine(std::string_view key, std::string_view value) {
    if (key == "allowed_ip") return named(key, parseValue(value, peer_->AllowedIps));
    if (key == "preshared_key") return named(key, parseValue(value, peer_->PresharedKey));
    if (key == "persistent_keepalive_interval")
      return named(key, parseValue(value, peer_->PersistentKeepalive));
    if (key == "endpoint") return named(key, readEndpoint(value));
    if (key == "replace_allowed_ips" && value == "true") return {};
    if (key == "protocol_version" && value == "1") return {};
    return Fail("unknown setting of a peer");
  }

  Result<void> readEndpoint(std::string_view value) {
    peer_->Endpoint = TRY(parseEndpoint_(value));
    return {};
  }

  Result<void> beginPeer(std::string_view value) {
    Key key;
    TRY(parseValue(value, key));
    const auto [position, isNew] = positions_.try_emplace(key, config_.Peers.size());
    if (positions_.size() > mostPeers) return Fail("more than {} peers", mostPeers);
    if (isNew) config_.Peers.push_back({.PublicKey = key});
    peer_ = &config_.Peers[position->second];
    return {};
  }

  const EndpointParser parseEndpoint_;
  Config config_;
  std::unordered_map<Key, std::size_t, HashOfKey> positions_;  // in config_.Peers
  PeerConfig* peer_ = nullptr;  // whose lines are being read
};

Result<void> checkDisguises(const Obfuscation& obfuscation) {
  for (int i = 0; i < 4; ++i) {
    const Disguise& disguise = obfuscation.Disguises[i];
    const std::size_t longest = largestDatagram - SizeOf(static_cast<Kind>(i));
    if (disguise.Prefix > longest) return Fail("s{} must not exceed {}", i + 1, longest);
    if (!obfuscation.HeaderKey.IsZero() && disguise.Prefix < shortestProtectedPrefix)
      return Fail("s{} must be at least {} with header protection", i + 1, shortestProtectedPrefix);
    for (int earlier = 0; earlier < i; ++earlier) {
      const Range other = obfuscation.Disguises[earlier].Types;
      if (other.Low <= disguise.Types.High && disguise.Types.Low <= other.High)
        return Fail("h{} and h{} overlap", earlier + 1, i + 1);
    }
  }
  return {};
}

// The other end ignores junk, so too much of it is no reason to serve nobody.
void limitJunk(Obfuscation& obfuscation, std::vector<std::string>& warnings) {
  const auto limit = [&](std::string_view key, std::uint32_t& value, std::uint32_t most) {
    if (value <= most) return;
    warnings.push_back(fmt::format("{}: {} is lowered to {}", key, value, most));
    value = most;
  };
  limit("jc", obfuscation.JunkCount, mostJunkPackets);
  limit("jmin", obfuscation.JunkMin, largestDecoy);
  limit("jmax", obfuscation.JunkMax, largestDecoy);
}

void normalizeTimer(Range& timer, Range whenZero) {
  if (timer.High == 0) timer = whenZero;
  else timer = {std::clamp(timer.Low, 1u, longestTimer), std::min(timer.High, longestTimer)};
}

void normalizeTimers(Config& config) {
  for (const auto timer : {&Timing::RekeyAfter, &Timing::RekeyTimeout, &Timing::RejectAfter,
                           &Timing::Keepalive, &Timing::Attempts})
    normalizeTimer(config.Settings.Timing.*timer, Timing().*timer);
  for (PeerConfig& peer : config.Peers) normalizeTimer(peer.PersistentKeepalive, {});
}

std::string formatValue(const Secret&) { return ""; }  // like the default, so it is never written
std::string formatValue(std::integral auto value) { return fmt::to_string(value); }
std::string formatValue(const std::optional<Chain>& chain) { return chain ? chain->Text() : ""; }
std::string formatValue(Range range) {
  return range.Low == range.High ? formatValue(range.Low) : fmt::format("{}-{}", range.Low, range.High);
}

void appendLine(std::string& text, std::string_view key, const auto& value) {
  fmt::format_to(std::back_inserter(text), "{}={}\n", key, value);
}

void appendPeer(std::string& text, const PeerStatus& peer) {
  appendLine(text, "public_key", HexEncode(AsText(peer.PublicKey)));
  if (peer.Endpoint) appendLine(text, "endpoint", peer.Endpoint->Text());
  appendLine(text, "last_handshake_time_sec", peer.LastHandshake / 1000);
  appendLine(text, "last_handshake_time_nsec", peer.LastHandshake % 1000 * 1'000'000);
  appendLine(text, "tx_bytes", peer.SentBytes);
  appendLine(text, "rx_bytes", peer.ReceivedBytes);
  if (peer.PersistentKeepalive.High)
    appendLine(text, "persistent_keepalive_interval", formatValue(peer.PersistentKeepalive));
  for (const Prefix& prefix : peer.AllowedIps)
    appendLine(text, "allowed_ip", fmt::format("{}/{}", prefix.Network.Text(), prefix.Bits));
}

}  // namespace

Result<Config> ParseConfig(std::string_view text, const EndpointParser& parseEndpoint) {
  Config config = TRY(Reader(parseEndpoint).Read(text));
  Obfuscation& obfuscation = config.Settings.Obfuscation;
  if (config.Settings.PrivateKey.IsZero()) return Fail("private_key is missing");
  if (obfuscation.JunkMin > obfuscation.JunkMax) return Fail("jmin must not exceed jmax");
  TRY(checkDisguises(obfuscation));
  limitJunk(obfuscation, config.Warnings);
  normalizeTimers(config);
  return config;
}

std::string FormatStatus(const Settings& settings, const std::vector<PeerStatus>& peers) {
  std::string text;
  const auto appendIfChanged = [&](std::string_view key, const auto& member, const auto& byDefault) {
    const std::string value = formatValue(member);
    if (value != formatValue(byDefault)) appendLine(text, key, value);
  };
  const Settings defaults;
  forEachSetting(appendIfChanged, settings, defaults);
  for (const PeerStatus& peer : peers) appendPeer(text, peer);
  return text;
}

}  // namespace net::wireguard
