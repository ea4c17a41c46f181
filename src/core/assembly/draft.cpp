#include "core/assembly/draft.h"

#include "core/config/outbounds.h"

namespace core {
namespace {

struct Section {
  json::value Draft::*Parsed;
  RawJson Config::*Raw;
};

constexpr Section sections[] = {
    {&Draft::Log, &Config::LogConfig}, {&Draft::Routing, &Config::RouterConfig},
    {&Draft::DNS, &Config::DNSConfig}, {&Draft::Outbounds, &Config::OutboundConfigs},
    {&Draft::Policy, &Config::Policy}, {&Draft::API, &Config::API},
};

}  // namespace

Result<Draft> Draft::Open(const std::string& configTemplate) {
  Draft draft{.Rest = TRY(FromJson<Config>(configTemplate))};
  draft.Rest.Template = configTemplate;
  draft.Inbounds = std::move(draft.Rest.InboundConfigs);
  for (const auto& [parsed, raw] : sections)
    if (const std::string& text = (draft.Rest.*raw).Text; !text.empty()) draft.*parsed = TRY(ParseJson(text));
  return draft;
}

Config Draft::Finish() && {
  for (const auto& [parsed, raw] : sections)
    (Rest.*raw).Text = (this->*parsed).is_null() ? "" : SortedJson(this->*parsed);
  Rest.InboundConfigs = std::move(Inbounds);
  return std::move(Rest);
}

bool Draft::HasInbound(std::string_view tag) const {
  return std::ranges::find(Inbounds, tag, &InboundConfig::Tag) != Inbounds.end();
}

const json::value* Draft::FindOutbound(std::string_view tag) const {
  const json::array* list = Outbounds.if_array();
  return list ? FindTag(*list, tag) : nullptr;
}

json::object* SectionObject(json::value& section) {
  if (section.is_null()) section = json::object();
  return section.if_object();
}

json::array* SectionArray(json::value& section) {
  if (section.is_null()) section = json::array();
  return section.if_array();
}

}  // namespace core
