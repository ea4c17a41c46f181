#include "core/geodata/missing_lists.h"

#include <set>

#include "base/files/files.h"
#include "base/json/json_members.h"
#include "core/geodata/reference.h"

namespace core {
namespace {

// Members whose entries may be lists, see FoldedKey.
constexpr std::string_view addressMembers[] = {"ip",        "source",      "sourceip",      "localip",
                                               "expectips", "expectedips", "unexpectedips", "ipsexcluded"};
constexpr std::string_view domainMembers[] = {"domain", "domains", "domainsexcluded"};

bool isOutsidePrivate(const std::string& entry) {
  const Result<GeoReference> list = ParseReference(entry, RuleKind::Ip);
  return list && list->Negated && list->Code == "private";
}

class MissingLists {
 public:
  MissingLists(const std::string& folder, const json::value& outbounds) : folder_(folder) {
    if (const json::array* all = outbounds.if_array())
      for (const json::value& outbound : *all)
        if (FindText(outbound, "protocol") == "blackhole") blocking_.emplace(FindText(outbound, "tag"));
  }

  // Empties those that the value names at any depth.
  void EmptyIn(json::value& value) const {
    if (json::array* elements = value.if_array())
      for (json::value& element : *elements) EmptyIn(element);
    json::object* const members = value.if_object();
    if (!members) return;
    const bool blocks =
        blocking_.contains(FindText(*members, "outboundTag")) || FindText(*members, "action") == "block";
    for (auto& member : *members) {
      const std::string key = FoldedKey(member.key());
      if (std::ranges::count(addressMembers, key)) emptyAmong(member.value(), RuleKind::Ip, blocks);
      else if (std::ranges::count(domainMembers, key)) emptyAmong(member.value(), RuleKind::Site, false);
      else if (key == "hosts" && member.value().is_object()) emptyHosts(member.value().get_object());
      else EmptyIn(member.value());
    }
  }

 private:
  void emptyAmong(json::value& entries, RuleKind kind, bool blocks) const {
    const std::vector<std::string> texts = TextsOf(entries);
    // Of several lists with "!", the core takes what is in none of them.
    const bool blocksPrivate = blocks && std::ranges::none_of(texts, isOutsidePrivate);
    std::vector<std::string> left;
    for (const std::string& text : texts)
      std::ranges::move(standIn(text, kind, blocksPrivate), std::back_inserter(left));
    if (left != texts) entries = json::value_from(left);
  }

  void emptyHosts(json::object& hosts) const {
    json::object left;
    for (const auto& host : hosts)
      left.insert_or_assign(standIn(std::string(host.key()), RuleKind::Site, false).front(), host.value());
    hosts = std::move(left);
  }

  // Returns the entry itself unless it is a missing list.
  std::vector<std::string> standIn(const std::string& entry, RuleKind kind, bool blocksPrivate) const {
    const Result<GeoReference> list = ParseReference(entry, kind);
    if (!list || list->File.empty() || Exists(folder_ + "/" + list->File)) return {entry};
    if (kind == RuleKind::Site) return {"full:invalid"};  // nobody has this name, nor the address below
    if (!list->Negated) return {list->Code == "private" ? "geoip:private" : "192.0.2.0"};
    if (!blocksPrivate) return {"geoip:!private"};
    return {"geoip:!private", "geoip:private"};
  }

  const std::string& folder_;
  std::set<std::string, std::less<>> blocking_;  // tags of outbounds
};

}  // namespace

Config WithEmptyLists(Config config, const std::string& folder) {
  const MissingLists missing(folder, ParseJson(config.OutboundConfigs.Text).value_or(nullptr));
  const auto empty = [&](RawJson& section) {
    if (Result<json::value> value = ParseJson(section.Text)) {
      missing.EmptyIn(*value);
      section.Text = CompactJson(*value);
    }
  };
  for (RawJson* section : {&config.RouterConfig, &config.DNSConfig, &config.OutboundConfigs}) empty(*section);
  for (InboundConfig& inbound : config.InboundConfigs) empty(inbound.Sniffing);
  config.Template.clear();
  return config;
}

}  // namespace core
