// The core's configuration, as it is written to config.json and compared with that of the running core.
#pragma once

#include <memory>
#include <set>
#include <unordered_map>

#include "base/json/fields.h"

namespace core {

class Names;

struct InboundConfig {
  RawJson Listen;
  std::int64_t Port = 0;
  std::string Protocol;
  RawJson Settings;
  RawJson StreamSettings;
  std::string Tag;
  RawJson Sniffing;

  // What the panel knows of it, neither serialized nor compared.
  bool IsRelay = false;  // of an inbound of the panel's own servers
  std::int64_t InboundID = 0;  // of the stored inbound that it serves, or 0

  static std::span<const Field> Fields();
};

// A part of what is stored that a configuration lacks: an inbound or an outbound.
struct RefusedPart {
  std::string Tag;
  std::string Reason;
  std::int64_t InboundID = 0;  // of a stored inbound; not serialized

  bool operator==(const RefusedPart&) const = default;
  static std::span<const Field> Fields();
};
using RefusedInbounds = std::vector<RefusedPart>;
using RefusedOutbounds = std::vector<RefusedPart>;

// Ids of traffic rows, which are never used twice, by email.
using People = std::unordered_map<std::string, std::int64_t>;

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

  // What it was built from, neither serialized nor compared.
  std::string Template;  // "" if it only stands in for what is stored
  std::shared_ptr<const core::People> People;  // null if nobody knows who the clients are

  // What it lacks although it is stored and enabled. Neither serialized nor compared.
  RefusedInbounds LeftOutInbounds;
  RefusedOutbounds LeftOutOutbounds;

  // Outbounds that aren't there, although the panel's own connections are to leave by them. Neither
  // serialized nor compared.
  RefusedOutbounds MissingOutbounds;

  // What its clients are called in the core; null if it still has their emails. Neither serialized nor
  // compared.
  std::shared_ptr<core::Names> Names;

  static std::span<const Field> Fields();
};

// Serializes the configuration with indentation, for the core: its routing rules get tags (see rule_tags.h).
// Fails if a section is not valid JSON.
Result<std::string> WriteConfig(const Config& config);

// Compares the JSON texts byte by byte. To ignore formatting, see core/config/canonical.h.
bool Equals(const Config& a, const Config& b);
bool Equals(const InboundConfig& a, const InboundConfig& b);

// Returns the tags of the outbounds, also of those that the core makes by itself for its API and its metrics,
// and what OperatorsTag says of each.
std::set<std::string, std::less<>> OutboundTags(const Config& config);

// Returns the first inbound with this tag, or null.
const InboundConfig* FindInbound(const Config& config, std::string_view tag);

// Whether a client of the inbound is the way to a reverse proxy. Its outbound ends with his account and
// returns only with his next connection, so what is connected to the inbound must end when it is replaced.
bool HasReverseClient(const InboundConfig& inbound);

// Whether the inbound is a transparent proxy: its sockopt.tproxy is set and not "off".
bool UsesTproxy(const InboundConfig& inbound);

}  // namespace core
