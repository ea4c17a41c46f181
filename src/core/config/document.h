// The core's configuration: what is written to config.json and compared with what runs.
#pragma once

#include "base/fields.h"

namespace core {

struct InboundConfig {
  RawJson Listen;
  std::int64_t Port = 0;
  std::string Protocol;
  RawJson Settings;
  RawJson StreamSettings;
  std::string Tag;
  RawJson Sniffing;

  // Set for the hidden way in of a TUIC inbound; neither written nor compared.
  bool TuicRelay = false;
  std::int64_t TuicInboundID = 0;

  static std::span<const Field> Fields();
};

// Sections that nobody here looks into stay text.
struct Config {
  RawJson LogConfig;
  RawJson RouterConfig;
  RawJson DNSConfig;
  std::vector<InboundConfig> InboundConfigs;
  RawJson OutboundConfigs;
  RawJson Transport;
  RawJson Policy;
  RawJson API;
  RawJson Stats;
  RawJson Reverse;
  RawJson FakeDNS;
  RawJson Observatory;
  RawJson BurstObservatory;
  RawJson Metrics;
  RawJson Geodata;
  RawJson Env;

  static std::span<const Field> Fields();
};

Result<std::string> WriteConfig(const Config& config);  // indented, in the order above
bool Equals(const Config& a, const Config& b);
bool Equals(const InboundConfig& a, const InboundConfig& b);

const InboundConfig* FindInbound(const Config& config, std::string_view tag);  // the first; null for none
bool UsesTproxy(const InboundConfig& inbound);

}  // namespace core
