#include "core/geodata/missing_lists.h"

#include <set>

#include "base/files/files.h"
#include "base/json/json_members.h"
#include "base/text/text.h"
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
        if (EqualIgnoringCase(FindText(outbound, "protocol"), "blackhole"))
          blocking_.emplace(FindText(outbound, "tag"));
  }

  // Empties those that the value names at any depth.
  void EmptyIn(json::value& value) const {
    if (json::array* elements = value.if_array())
      for (json::value& element : *elements) EmptyIn(element);
    json::object* const members = value.if_object();
    if (!members) return;
    const bool blocks = blocking_.contains(FindText(*members, "outboundTag")) ||
                        EqualIgnoringCase(FindText(*members, "action"), "block");
    for (auto& member : *members) {
      const std::string key = FoldedKey(member.key());
      const bool leadsThere = key == "ip" && !blocks;  // and not into private networks
      if (std::ranges::count(addressMembers, key)) emptyAmong(member.value(), RuleKind::Ip, !leadsThere);
      else if (std::ranges::count(domainMembers, key)) emptyAmong(member.value(), RuleKind::Site, false);
      else if (key == "hosts" && member.value().is_object()) emptyHosts(member.value().get_object());
      else EmptyIn(member.value());
    }
  }

 private:
  std::optional<GeoReference> findMissing(std::string_view entry, RuleKind kind) const {
    Result<GeoReference> list = ParseReference(entry, kind);
    if (!list || list->File.empty() || Exists(folder_ + "/" + list->File)) return std::nullopt;
    return *std::move(list);
  }

  // `withPrivate` tells whether private networks are among what lies outside of a missing list.
  void emptyAmong(json::value& entries, RuleKind kind, bool withPrivate) const {
    const std::vector<std::string> all = TextsOf(entries);
    // Of several lists with "!", the core takes what is in none of them.
    std::vector<std::string> outside{"geoip:!private"};
    if (withPrivate && std::ranges::none_of(all, isOutsidePrivate)) outside.emplace_back("geoip:private");

    std::vector<std::string> left;
    for (const std::string& entry : all) {
      const auto missing = findMissing(entry, kind);
      if (!missing) left.push_back(entry);
      else if (missing->Negated) left.insert(left.end(), outside.begin(), outside.end());
      else if (kind == RuleKind::Ip && missing->Code == "private") left.emplace_back("geoip:private");
    }
    if (left == all) return;
    if (left.empty()) left.push_back(kind == RuleKind::Ip ? "192.0.2.0" : "full:" + all.front());  // nobody's
    entries = json::value_from(left);
  }

  void emptyHosts(json::object& hosts) const {
    json::object left;
    for (const auto& host : hosts)
      if (!findMissing(host.key(), RuleKind::Site)) left.insert(host);
    hosts = std::move(left);
  }

  const std::string& folder_;
  std::set<std::string, std::less<>> blocking_;  // tags of outbounds
};

}  // namespace

Config WithEmptyLists(Config config, const std::string& folder) {
  const MissingLists missing(folder, ParseJson(config.OutboundConfigs.Text).value_or(nullptr));
  const auto empty = [&](RawJson& section) {
    const json::value written = ParseJson(section.Text).value_or(nullptr);
    json::value emptied = written;
    missing.EmptyIn(emptied);
    if (emptied != written) section.Text = CompactJson(emptied);
  };
  for (RawJson* section : {&config.RouterConfig, &config.DNSConfig, &config.OutboundConfigs}) empty(*section);
  for (InboundConfig& inbound : config.InboundConfigs) empty(inbound.Sniffing);
  // The core updates only files that are there.
  const json::value geodata = ParseJson(config.Geodata.Text).value_or(nullptr);
  for (const json::value& asset : Elements(geodata, "assets"))
    if (!Exists(fmt::format("{}/{}", folder, FindText(asset, "file")))) config.Geodata = {};
  config.Template.clear();
  return config;
}

}  // namespace core
