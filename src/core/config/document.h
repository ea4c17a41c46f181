// The core's configuration, as it is written to config.json and compared with that of the running core.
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

  // Set for the relay of a TUIC or AmneziaWG inbound; neither serialized nor compared.
  bool IsRelay = false;
  std::int64_t RelayedInboundID = 0;

  static std::span<const Field> Fields();
};

// Apart from the inbounds, sections are kept as JSON text, which is empty for a missing section.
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

  // The text that it was built from; neither serialized nor compared.
  std::string Template;

  static std::span<const Field> Fields();
};

// Serializes the configuration with indentation, for the core: its routing rules get tags (see rule_tags.h).
// Fails if a section is not valid JSON.
Result<std::string> WriteConfig(const Config& config);

// Compares the JSON texts byte by byte. To ignore formatting, see core/config/canonical.h.
bool Equals(const Config& a, const Config& b);
bool Equals(const InboundConfig& a, const InboundConfig& b);

// Returns the first inbound with this tag, or null.
const InboundConfig* FindInbound(const Config& config, std::string_view tag);

// Whether a client of the inbound is the way to a reverse proxy. Its outbound ends with his account and
// returns only with his next connection, so what is connected to the inbound must end when it is replaced.
bool HasReverseClient(const InboundConfig& inbound);

// Whether the inbound is a transparent proxy: its sockopt.tproxy is set and not "off".
bool UsesTproxy(const InboundConfig& inbound);

}  // namespace core
