// The settings of a TUIC inbound: normalizing them before they are stored, and reading them.
#pragma once

#include "base/json/fields.h"
#include "base/json/json.h"

// The most bytes of a datagram that MaxUdpRelayPacketSize can allow.
inline constexpr std::int64_t LargestTuicPacket = 65245;

// The values that a TUIC server runs with, and that its clients are told.
struct TuicServerSettings {
  std::string Certificate;  // PEM, or the path of a file
  std::string PrivateKey;  // PEM, or the path of a file
  std::string CongestionControl = "bbr";
  std::vector<std::string> ALPN = {"h3", "spdy/3.1"};
  std::string UDPRelayMode = "native";
  bool ZeroRTTHandshake = true;
  std::string LogLevel = "info";
  std::int64_t MaxIdleTime = 15;  // seconds
  std::int64_t AuthenticationTimeout = 3;  // seconds
  std::int64_t MaxUdpRelayPacketSize = 1500;
  std::string SNI;

  static std::span<const Field> Fields();
};

// Reads an inbound's settings. What is set in "server" overrides the older top-level field of the same name,
// and what is set in neither has its default. An unknown congestion controller becomes "new_reno". Fails for
// a field of the wrong type.
Result<TuicServerSettings> TuicServerOf(const json::value& settings);

// Normalizes the congestion controller, log level, UDP relay mode and maximum packet size, both at the top
// level and in "server", and moves the "uuid" of clients to their "id". Fails for an unsupported value, and
// may have changed other fields by then.
Result<void> NormalizeTuicSettings(json::object& settings);
