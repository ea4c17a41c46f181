#include "model/protocols/tuic.h"

#include "base/text/text.h"

namespace {

constexpr std::int64_t largestDatagram = 65507;

struct Choice {
  std::string_view Key;
  std::string_view Default;
  std::span<const std::string_view> Names;
  const char* Refusal;
};

constexpr std::string_view controllers[] = {"bbr", "cubic", "new_reno"};
constexpr std::string_view levels[] = {"debug", "info", "warn", "error"};
constexpr std::string_view modes[] = {"native", "quic"};
constexpr Choice choices[] = {
    {"congestion_control", "bbr", controllers, "tuic: unsupported congestion controller {}"},
    {"log_level", "info", levels, "TUIC log_level {} is unsupported"},
    {"udp_relay_mode", "native", modes, "TUIC udp_relay_mode {} is unsupported"},
};

Result<void> choose(json::object& block, const Choice& choice) {
  json::value* member = block.if_contains(choice.Key);
  if (!member) return {};
  if (!member->is_string() && !member->is_null()) return Fail("TUIC {} must be a string", choice.Key);
  std::string name = LowerAscii(Trim(FindText(block, choice.Key)));
  if (name == "warning" && choice.Key == "log_level") name = "warn";
  if (name == "reno" && choice.Key == "congestion_control") name = "new_reno";
  if (name.empty()) name = choice.Default;
  if (std::ranges::find(choice.Names, name) == choice.Names.end())
    return FailAt({std::string(choice.Key)},
                  Error{fmt::format(fmt::runtime(choice.Refusal), Quoted(name)), {}});
  *member = name;
  return {};
}

Result<void> normalize(json::object& block) {
  for (const Choice& choice : choices) TRY(choose(block, choice));
  json::value* packet = block.if_contains("max_udp_relay_packet_size");
  if (!packet) return {};
  if (packet->is_null()) *packet = 0;
  if (!packet->is_int64()) return Fail("TUIC max_udp_relay_packet_size must be an integer");
  if (packet->get_int64() > largestDatagram)
    return FailAt({"max_udp_relay_packet_size"}, "TUIC max_udp_relay_packet_size must not exceed {}",
                  LargestTuicPacket);
  *packet = std::min(packet->get_int64(), LargestTuicPacket);
  return {};
}

// The server prefers the "uuid" of a client to its "id", which is the one that the panel checks and edits.
void unifyIds(json::object& settings) {
  json::array* clients = FindArray(settings, "clients");
  if (!clients) return;
  for (json::value& client : *clients) {
    const std::string uuid = Trim(FindText(client, "uuid"));
    if (uuid.empty()) continue;
    client.get_object()["id"] = uuid;
    client.get_object().erase("uuid");
  }
}

std::string knownController(std::string_view name) {
  const std::string folded = LowerAscii(Trim(name));
  if (folded.empty()) return "bbr";
  return std::ranges::count(controllers, folded) ? folded : "new_reno";
}

// Takes over the fields that `block` sets. An empty text or list and a number below 1 set nothing.
Result<void> overlay(const json::object& block, TuicServerSettings& server) {
  const TuicServerSettings before = server;
  TRY(ReadJson(TuicServerSettings::Fields(), block, &server));
  for (const Field& field : TuicServerSettings::Fields()) {
    const auto restoreIfUnset = [&]<class T>(T* value) {
      if constexpr (std::totally_ordered<T> && !std::is_same_v<T, bool>)
        if (*value <= T()) *value = *std::get<T*>(field.Of(&before));
    };
    std::visit(restoreIfUnset, field.Of(&server));
  }
  return {};
}

}  // namespace

std::span<const Field> TuicServerSettings::Fields() {
  static constexpr Field fields[] = {
      Key<&TuicServerSettings::Certificate>("certificate"),
      Key<&TuicServerSettings::PrivateKey>("private_key"),
      Key<&TuicServerSettings::CongestionControl>("congestion_control"),
      Key<&TuicServerSettings::ALPN>("alpn"),
      Key<&TuicServerSettings::UDPRelayMode>("udp_relay_mode"),
      Key<&TuicServerSettings::ZeroRTTHandshake>("zero_rtt_handshake"),
      Key<&TuicServerSettings::LogLevel>("log_level"),
      Key<&TuicServerSettings::MaxIdleTime>("max_idle_time"),
      Key<&TuicServerSettings::AuthenticationTimeout>("authentication_timeout"),
      Key<&TuicServerSettings::MaxUdpRelayPacketSize>("max_udp_relay_packet_size"),
      Key<&TuicServerSettings::SNI>("sni").OmitEmpty(),
  };
  return fields;
}

Result<TuicServerSettings> TuicServerOf(const json::value& settings) {
  TuicServerSettings server;
  for (const json::value* block : {&settings, FindMember(settings, "server")}) {
    if (!block || block->is_null()) continue;
    if (!block->is_object()) return Fail("invalid TUIC server settings: not an object");
    TRY(overlay(block->get_object(), server));
  }
  server.CongestionControl = knownController(server.CongestionControl);
  if (server.MaxUdpRelayPacketSize <= largestDatagram)
    server.MaxUdpRelayPacketSize = std::min(server.MaxUdpRelayPacketSize, LargestTuicPacket);
  return server;
}

Result<void> NormalizeTuicSettings(json::object& settings) {
  unifyIds(settings);
  TRY(normalize(settings));
  json::value* server = settings.if_contains("server");
  if (!server || server->is_null()) return {};
  if (!server->is_object()) return Fail("invalid TUIC server settings: not an object");
  return normalize(server->get_object());
}
