/*
 * Builds the "finalmask" of a stream from the query of a link. ApplyFinalMask parses "fm", limits
 * its QUIC parameters, converts older forms and stores the result, after which the mKCP and
 * Hysteria helpers add to its "udp" array. ApplyHysteria2Masks has to run after ApplyFinalMask,
 * because storing "fm" replaces the whole object. The helpers first look for a mask of their type,
 * so that the one from "fm" is kept.
 */
#include <cmath>

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "base/time/duration.h"
#include "model/links/stream.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"

namespace {

// A double holds every integer up to this one exactly, so the comparisons in clampQuicNumeric lose
// nothing.
constexpr std::int64_t largestQuicValue = 1'000'000'000'000'000;

// The range that the core accepts for a QUIC parameter, besides 0.
struct QuicLimit {
  std::string_view Key;
  // These defaults apply to the table rows that give only a key, or a key and a lower limit.
  std::int64_t Least = 0;
  std::int64_t Most = largestQuicValue;
};

constexpr QuicLimit quicLimits[] = {{"initStreamReceiveWindow"},     {"maxStreamReceiveWindow"},
                                    {"initConnectionReceiveWindow"}, {"maxConnectionReceiveWindow"},
                                    {"maxIdleTimeout", 4, 120},      {"keepAlivePeriod", 2, 60},
                                    {"maxIncomingStreams", 8}};

// From the "headerType" of a link to the "header" of a mask.
const std::map<std::string_view, std::string_view> mkcpHeaderMasks = {
    {"dns", "dns"}, {"dtls", "dtls"},           {"srtp", "srtp"},
    {"utp", "utp"}, {"wechat-video", "wechat"}, {"wireguard", "wireguard"}};

// Other panels write these values as numbers, as numeric strings or as durations such as "30s".
std::optional<double> coerceQuicNumeric(const json::value& value) {
  if (value.is_number()) return std::trunc(value.to_number<double>());
  if (!value.is_string()) return std::nullopt;
  const std::string_view text = value.get_string();
  // The bool serves as an offset of 0 or 1, which skips a leading plus sign.
  const auto number = ParseNumber<double>(text.substr(text.starts_with('+')));
  if (number && std::isfinite(*number)) return std::trunc(*number);
  const auto duration = ParseDuration(text);
  if (!duration) return std::nullopt;
  // Whole seconds, rounded toward zero: 1.5 seconds become 1, and half a second becomes 0.
  return static_cast<double>(std::chrono::duration_cast<std::chrono::seconds>(*duration).count());
}

std::optional<std::int64_t> clampQuicNumeric(const QuicLimit& limit, std::optional<double> number) {
  // Checked before the cast below, which is undefined for a double that doesn't fit. For
  // "maxIdleTimeout", with its range of 4 to 120, 0 stays 0, 2 becomes 4, 300 becomes 120, and -1
  // is refused.
  if (!number || *number < 0 || *number > largestQuicValue) return std::nullopt;
  return *number == 0 ? 0 : std::clamp(static_cast<std::int64_t>(*number), limit.Least, limit.Most);
}

void sanitizeFinalMaskQuicParams(json::value& finalmask) {
  json::object* parameters = FindObject(finalmask, "quicParams");
  if (!parameters) return;
  for (const QuicLimit& limit : quicLimits) {
    json::value* value = parameters->if_contains(limit.Key);
    if (!value) continue;
    // A value that is refused loses its member, while keys outside the table stay untouched.
    if (const auto kept = clampQuicNumeric(limit, coerceQuicNumeric(*value))) *value = *kept;
    else parameters->erase(limit.Key);
  }
}

// Creates what is missing, and replaces a "udp" that isn't an array by an empty one. Callers first
// make sure that they have a mask to add, since the call alone already changes the stream.
json::array& udpMasks(json::object& stream) {
  json::value& masks = EnsureObject(stream, "finalmask")["udp"];
  return masks.is_array() ? masks.get_array() : masks.emplace_array();
}

json::object* findMask(json::array& masks, std::string_view type) {
  for (json::value& mask : masks)
    if (FindText(mask, "type") == type) return &mask.get_object();
  return nullptr;
}

json::object& addMask(json::array& masks, std::string_view type, json::object settings) {
  return masks.emplace_back(json::object{{"type", type}, {"settings", std::move(settings)}}).get_object();
}

void applyMkcpLegacyFromShare(json::object& stream, const LinkQuery& query) {
  if (FindText(stream, "network") != "kcp") return;
  const std::string type = Trim(query.Get("headerType"));
  const bool hasHeader = !type.empty() && type != "none";
  const std::string_view seed = query.Get("seed");
  // A header type that isn't in the table ends this, even if there is a seed.
  if (hasHeader ? !mkcpHeaderMasks.contains(type) : seed.empty()) return;
  json::array& masks = udpMasks(stream);
  if (findMask(masks, "mkcp-legacy")) return;
  // Seed and header become two masks, the seed first. "wechat-video" with the seed "abc" gives one
  // with the value "abc" and an empty header, then one with the header "wechat" and an empty
  // value.
  if (!seed.empty()) addMask(masks, "mkcp-legacy", {{"header", ""}, {"value", seed}});
  if (hasHeader) addMask(masks, "mkcp-legacy", {{"header", mkcpHeaderMasks.at(type)}, {"value", ""}});
}

// Returns "100-1200", or "" if the range is invalid.
std::string parsePacketSizeRange(const LinkQuery& query) {
  const auto size =
      ParseHysteriaPacketSize(Trim(query.Get("minPacketSize")) + '-' + Trim(query.Get("maxPacketSize")));
  return size ? fmt::format("{}-{}", size->Min, size->Max) : "";
}

// To the core, "gecko" is "salamander" with a packet size.
void applyHysteria2Obfs(json::object& stream, const LinkQuery& query) {
  const std::string mode = LowerAscii(query.Get("obfs"));
  const std::string_view password = query.GetAny({"obfs-password", "obfs_password", "obfsPassword"});
  if ((mode != "gecko" && mode != "salamander") || password.empty()) return;
  json::array& masks = udpMasks(stream);
  json::object* mask = findMask(masks, "salamander");
  // A mask from "fm" is completed, not replaced: password and packet size are filled in only where
  // it has none.
  json::object& settings = EnsureObject(mask ? *mask : addMask(masks, "salamander", {}), "settings");
  if (FindText(settings, "password").empty()) settings["password"] = password;
  const std::string size = mode == "gecko" ? parsePacketSizeRange(query) : "";
  if (!size.empty() && FindText(settings, "packetSize").empty()) settings["packetSize"] = size;
}

void applyHysteria2Hop(json::object& stream, const LinkQuery& query) {
  const std::string_view ports = query.Get("mport");
  if (ports.empty()) return;
  json::array& masks = udpMasks(stream);
  // A "udphop" mask that is already there keeps its own ports, and "mport" is ignored.
  if (!findMask(masks, "udphop"))
    addMask(masks, "udphop", {{"mode", "intervalremote"}, {"interval", "5-10"}, {"remotePorts", ports}});
}

}  // namespace

void ApplyFinalMask(json::object& stream, const LinkQuery& query) {
  // If "fm" is missing or doesn't parse, a "finalmask" that the stream already has stays.
  if (auto finalmask = ParseJson(query.Get("fm"))) {
    sanitizeFinalMaskQuicParams(*finalmask);
    UpgradeLegacyXdns(*finalmask);
    UpgradeLegacyUDPHop(*finalmask);
    NormalizeUDPHop(*finalmask);
    stream["finalmask"] = *std::move(finalmask);
  }
  // Runs without "fm" too, and after it has been stored, so as to see its masks.
  applyMkcpLegacyFromShare(stream, query);
}

void ApplyHysteria2Masks(json::object& stream, const LinkQuery& query) {
  applyHysteria2Obfs(stream, query);
  applyHysteria2Hop(stream, query);
}
