#include "model/protocols/tuic.h"

#include "base/text.h"

namespace {

constexpr std::int64_t largestDatagram = 65507;
constexpr std::int64_t largestPacket = 65245;  // largestDatagram minus TUIC's header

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
    return tl::unexpected(Error{fmt::format(fmt::runtime(choice.Refusal), Quoted(name)), {}});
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
    return Fail("TUIC max_udp_relay_packet_size must not exceed {}", largestPacket);
  *packet = std::min(packet->get_int64(), largestPacket);
  return {};
}

}  // namespace

Result<void> NormalizeTuicSettings(json::object& settings) {
  TRY(normalize(settings));
  json::value* server = settings.if_contains("server");
  if (!server || server->is_null()) return {};
  if (!server->is_object()) return Fail("invalid TUIC server settings: not an object");
  return normalize(server->get_object());
}
