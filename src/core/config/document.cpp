#include "core/config/document.h"

#include <tuple>

#include "base/json/json_members.h"
#include "core/config/own_outbounds.h"
#include "core/config/rule_tags.h"

namespace core {
namespace {

// Keeps a section's exact bytes, even if it is a JSON string.
template <auto pointer>
constexpr Field Raw(const char* json) {
  Field field = Key<pointer>(json);
  field.Read = [](std::string_view text, void* record) -> Result<void> {
    MemberOf<pointer>::Reach(record).Text = text;
    return {};
  };
  return field;
}

template <class Record>
Result<void> checkSections(const Record& record) {
  for (const Field& field : Record::Fields()) {
    if (!field.Of) continue;
    const Member member = field.Of(&record);
    const auto* section = std::get_if<RawJson*>(&member);
    if (!section || (*section)->Text.empty()) continue;
    TRY(Wrap(CheckJson((*section)->Text), "{}", field.Json));
  }
  return {};
}

}  // namespace

std::span<const Field> InboundConfig::Fields() {
  static constexpr Field fields[] = {
      Raw<&InboundConfig::Listen>("listen"),
      Key<&InboundConfig::Port>("port"),
      Key<&InboundConfig::Protocol>("protocol"),
      Raw<&InboundConfig::Settings>("settings"),
      Raw<&InboundConfig::StreamSettings>("streamSettings").OmitEmpty(),
      Key<&InboundConfig::Tag>("tag"),
      Raw<&InboundConfig::Sniffing>("sniffing").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> RefusedPart::Fields() {
  static constexpr Field fields[] = {Key<&RefusedPart::Tag>("tag"), Key<&RefusedPart::Reason>("reason")};
  return fields;
}

std::span<const Field> Config::Fields() {
  static constexpr Field fields[] = {
      Raw<&Config::LogConfig>("log"),
      Raw<&Config::RouterConfig>("routing"),
      Raw<&Config::DNSConfig>("dns").OmitEmpty(),
      Nested<&Config::InboundConfigs>("inbounds"),
      Raw<&Config::OutboundConfigs>("outbounds"),
      Raw<&Config::Transport>("transport").OmitEmpty(),
      Raw<&Config::Policy>("policy"),
      Raw<&Config::API>("api"),
      Raw<&Config::Stats>("stats"),
      Raw<&Config::Reverse>("reverse").OmitEmpty(),
      Raw<&Config::FakeDNS>("fakedns").OmitEmpty(),
      Raw<&Config::Observatory>("observatory").OmitEmpty(),
      Raw<&Config::BurstObservatory>("burstObservatory").OmitEmpty(),
      Raw<&Config::Metrics>("metrics"),
      Raw<&Config::Geodata>("geodata").OmitEmpty(),
      Raw<&Config::Env>("env").OmitEmpty(),
  };
  return fields;
}

Result<std::string> WriteConfig(const Config& config) {
  TRY(checkSections(config));
  for (const InboundConfig& inbound : config.InboundConfigs)
    TRY(Wrap(checkSections(inbound), "inbound {}", inbound.Tag));
  Config written = config;
  written.RouterConfig = WithRuleTags(config.RouterConfig);
  return IndentJson(ToJson(written).Text);
}

bool Equals(const InboundConfig& a, const InboundConfig& b) {
  const auto written = [](const InboundConfig& inbound) {
    return std::tie(inbound.Listen.Text, inbound.Port, inbound.Protocol, inbound.Settings.Text,
                    inbound.StreamSettings.Text, inbound.Tag, inbound.Sniffing.Text);
  };
  return written(a) == written(b);
}

bool Equals(const Config& a, const Config& b) {
  const auto sections = [](const Config& config) {
    return std::tie(config.LogConfig.Text, config.RouterConfig.Text, config.DNSConfig.Text,
                    config.OutboundConfigs.Text, config.Transport.Text, config.Policy.Text, config.API.Text,
                    config.Stats.Text, config.Reverse.Text, config.FakeDNS.Text, config.Observatory.Text,
                    config.BurstObservatory.Text, config.Metrics.Text, config.Geodata.Text, config.Env.Text);
  };
  return std::ranges::equal(a.InboundConfigs, b.InboundConfigs,
                            [](const InboundConfig& x, const InboundConfig& y) { return Equals(x, y); }) &&
         sections(a) == sections(b);
}

std::set<std::string, std::less<>> OutboundTags(const Config& config) {
  std::set<std::string, std::less<>> tags;
  const auto add = [&](const json::value& named) {
    const std::string_view tag = FindText(named, "tag");
    tags.emplace(tag);
    tags.emplace(OperatorsTag(tag));
  };
  for (const RawJson* section : {&config.API, &config.Metrics})
    add(ParseJson(section->Text).value_or(nullptr));
  const json::value outbounds = ParseJson(config.OutboundConfigs.Text).value_or(nullptr);
  if (const json::array* list = outbounds.if_array()) std::ranges::for_each(*list, add);
  return tags;
}

const InboundConfig* FindInbound(const Config& config, std::string_view tag) {
  const auto found = std::ranges::find(config.InboundConfigs, tag, &InboundConfig::Tag);
  return found == config.InboundConfigs.end() ? nullptr : &*found;
}

bool HasReverseClient(const InboundConfig& inbound) {
  if (!inbound.Settings.Text.contains("\"reverse\"")) return false;
  const json::object settings = ParseJsonObject(inbound.Settings.Text).value_or(json::object());
  const json::array* clients = FindArray(settings, "clients");
  if (!clients ||
      !std::ranges::all_of(*clients, [](const json::value& client) { return client.is_object(); }))
    return false;
  return std::ranges::any_of(*clients,
                             [](const json::value& client) { return !At(client, "reverse").is_null(); });
}

bool UsesTproxy(const InboundConfig& inbound) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(json::value());
  const json::object* options = FindObject(stream, "sockopt");
  const std::string_view mode = options ? FindText(*options, "tproxy") : "";
  return !mode.empty() && mode != "off";
}

}  // namespace core
