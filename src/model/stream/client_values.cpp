#include "model/stream/client_values.h"

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/json/json_members.h"
#include "base/random.h"
#include "base/text/text.h"
#include "model/stream/transports.h"

namespace {

constexpr std::size_t pinBytes = 32;
constexpr std::size_t spiderPathLength = 15;
constexpr std::int64_t largestPacket = 2048;

void addLegacyRange(json::object& settings, std::string_view key, std::string_view listKey) {
  const auto ranges = Elements(settings, listKey);
  if (settings.contains(key) || ranges.empty()) return;
  const std::string last(TextOf(&ranges.back()));
  if (!Trim(last).empty()) settings[key] = last;
}

std::string pinInHex(std::string_view pin) {
  const std::string trimmed = Trim(pin);
  std::string digits = trimmed;
  std::erase(digits, ':');
  if (digits.size() == 2 * pinBytes && HexDecode(digits)) return LowerAscii(digits);
  const auto bytes = Base64DecodeAny(trimmed);
  return bytes && bytes->size() == pinBytes ? HexEncode(*bytes) : trimmed;
}

}  // namespace

const json::value* SearchKey(const json::value* root, std::string_view key) {
  if (!root) return nullptr;
  if (const json::object* object = root->if_object()) {
    if (const json::value* own = object->if_contains(key)) return own;
    for (const auto& member : *object)
      if (const json::value* found = SearchKey(&member.value(), key)) return found;
  } else if (const json::array* array = root->if_array()) {
    for (const json::value& element : *array)
      if (const json::value* found = SearchKey(&element, key)) return found;
  }
  return nullptr;
}

std::string_view SearchHost(const json::value* headers) {
  if (!headers || !headers->is_object()) return {};
  for (const auto& header : headers->get_object()) {
    if (!EqualIgnoringCase(header.key(), "host") || header.value().is_null()) continue;
    const json::array* list = header.value().if_array();
    return TextOf(list ? list->if_contains(0) : &header.value());
  }
  return {};
}

bool FitsObfsPlugin(const json::value& header) {
  if (FindText(header, "type") != "http") return false;
  const auto paths = Elements(At(header, "request"), "path");
  return paths.empty() || std::ranges::find(paths, json::value("/")) != paths.end();
}

std::string_view TransportHost(const json::value& settings) {
  const std::string_view host = FindText(settings, "host");
  return host.empty() ? SearchHost(FindMember(settings, "headers")) : host;
}

bool IsUpgrade(std::string_view network) {
  const StreamTransport* transport = FindTransport(network);
  return transport && transport->IsUpgrade;
}

bool IsHttp(std::string_view network) {
  const StreamTransport* transport = FindTransport(network);
  return transport && transport->IsHttp;
}

bool IsXhttpDefault(std::string_view option, std::string_view text) {
  return (option == "scMaxEachPostBytes" && text == "1000000") ||
         (option == "scMinPostsIntervalMs" && text == "30");
}

std::span<const Fingerprint> Fingerprints() {
  static constexpr Fingerprint fingerprints[] = {{"chrome"},
                                                 {"firefox"},
                                                 {"safari"},
                                                 {"ios"},
                                                 {.Name = "android", .HasTls13 = false},
                                                 {"edge"},
                                                 {.Name = "360", .HasTls13 = false},
                                                 {"qq"},
                                                 {"random"},
                                                 {"randomized"},
                                                 {.Name = "randomizednoalpn", .IsCommon = false}};
  return fingerprints;
}

const Fingerprint* FindFingerprint(std::string_view name) {
  const auto found = std::ranges::find(Fingerprints(), name, &Fingerprint::Name);
  return found == Fingerprints().end() ? nullptr : &*found;
}

bool IsCommonFingerprint(std::string_view name) {
  const Fingerprint* known = FindFingerprint(name);
  return known && known->IsCommon;
}

std::string Tls13Fingerprint(std::string_view name) {
  const Fingerprint* known = FindFingerprint(LowerAscii(name));
  return std::string(known && !known->HasTls13 ? "chrome" : name);
}

std::vector<std::string> PinsInHex(std::vector<std::string> pins) {
  for (std::string& pin : pins) pin = pinInHex(pin);
  return pins;
}

std::string DeriveSpiderX(std::string_view configured, std::string_view clientKey) {
  if (configured.empty() && clientKey.empty()) return '/' + RandomText(spiderPathLength);
  std::string path = '/' + Sha256Hex(fmt::format("{}|{}", configured, clientKey)).substr(0, spiderPathLength);
  const std::size_t query = configured.find('?');
  if (query != configured.npos && query + 1 < configured.size()) path += configured.substr(query);
  return path;
}

std::string HysteriaHopPorts(const json::value& stream) {
  const json::value& finalmask = At(stream, "finalmask");
  for (const json::value& mask : Elements(finalmask, "udp")) {
    std::string ports = Trim(FindText(At(mask, "settings"), "remotePorts"));
    if (FindText(mask, "type") == "udphop" && !ports.empty()) return ports;
  }
  return Trim(FindText(At(At(finalmask, "quicParams"), "udpHop"), "ports"));
}

const json::object* FindSalamander(const json::value& stream) {
  for (const json::value& mask : Elements(At(stream, "finalmask"), "udp"))
    if (FindText(mask, "type") == "salamander" && !FindText(At(mask, "settings"), "password").empty())
      return FindObject(mask, "settings");
  return nullptr;
}

std::optional<PacketSize> ParseHysteriaPacketSize(std::string_view text) {
  const std::size_t dash = text.find('-');
  if (dash == text.npos) return std::nullopt;
  const auto min = ParseInteger(text.substr(0, dash));
  const auto max = ParseInteger(text.substr(dash + 1));
  if (!min || !max || *min <= 0 || *max < *min || *max > largestPacket) return std::nullopt;
  return PacketSize{*min, *max};
}

json::value WithLegacyFragmentRanges(json::value finalmask) {
  for (json::value& mask : Elements(finalmask, "tcp")) {
    json::object* settings = FindText(mask, "type") == "fragment" ? FindObject(mask, "settings") : nullptr;
    if (!settings) continue;
    addLegacyRange(*settings, "length", "lengths");
    addLegacyRange(*settings, "delay", "delays");
  }
  return finalmask;
}

void DropServerOnlyFinalMasks(json::object& finalmask) {
  const auto isFilter = [](const json::value& mask) {
    return EqualIgnoringCase(FindText(mask, "type"), "filter");
  };
  for (const char* key : {"tcp", "udp"}) {
    json::array* masks = FindArray(finalmask, key);
    if (!masks) continue;
    masks->erase(std::remove_if(masks->begin(), masks->end(), isFilter), masks->end());
    if (masks->empty()) finalmask.erase(key);
  }
}
