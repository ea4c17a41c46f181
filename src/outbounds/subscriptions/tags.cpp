#include "outbounds/subscriptions/tags.h"

#include <unordered_set>

#include "base/text/unicode.h"
#include "core/config/servers.h"
#include "model/links/reader.h"

namespace outbounds {
namespace {

// Tags are keys of the outbounds' traffic counters, for which PostgreSQL takes no long ones.
constexpr std::size_t longestRemark = 100;
constexpr std::size_t longestName = 100;

// Some names tell what changes, such as "Oslo, 12 GB left".
std::string withoutDigits(std::string name) {
  std::erase_if(name, [](char letter) { return letter >= '0' && letter <= '9'; });
  return name;
}

std::string serverOf(const json::value& outbound) {
  const std::vector<core::Destination> servers = core::ServersOf(outbound);
  return servers.empty() ? "" : servers.front().Text();
}

// Finds the tags that links had before.
class Heirs {
 public:
  Heirs(std::span<const ParseResult> links, const KnownTags& known) : known_(known), tags_(links.size()) {
    for (std::size_t i = 0; i < links.size(); ++i)
      if (const auto found = known.ByIdentity.find(links[i].Identity); found != known.ByIdentity.end())
        claim(i, found->second);
  }

  // Lets links inherit from the one that had the same key, if no other has it, now or before.
  void InheritBy(const std::vector<std::string>& keys,
                 const std::function<std::string(const KnownTags::Link&)>& keyOf) {
    constexpr std::size_t several = -1;
    const auto note = [](auto& places, const std::string& key, std::size_t place) {
      if (const auto [found, isFirst] = places.emplace(key, place); !isFirst) found->second = several;
    };
    std::unordered_map<std::string, std::size_t> now, before;
    for (std::size_t i = 0; i < keys.size(); ++i) note(now, keys[i], i);
    for (std::size_t i = 0; i < known_.Links.size(); ++i) note(before, keyOf(known_.Links[i]), i);
    for (const auto& [key, place] : now) {
      const auto earlier = before.find(key);
      if (key.empty() || place == several || earlier == before.end() || earlier->second == several) continue;
      inherit(place, known_.Links[earlier->second].Tag);
    }
  }

  void InheritByPosition(const std::vector<std::string>& names) {
    for (std::size_t i = 0; i < std::min(names.size(), known_.Links.size()); ++i)
      if (names[i].empty() && known_.Links[i].Name.empty()) inherit(i, known_.Links[i].Tag);
  }

  const std::string& TagOf(std::size_t link) const { return tags_[link]; }
  bool IsClaimed(const std::string& tag) const { return claimed_.contains(tag); }

 private:
  void inherit(std::size_t link, const std::string& tag) {
    if (tags_[link].empty() && !IsClaimed(tag)) claim(link, tag);
  }
  void claim(std::size_t link, const std::string& tag) {
    tags_[link] = tag;
    claimed_.insert(tag);
  }

  const KnownTags& known_;
  std::vector<std::string> tags_;  // "" for a link that has inherited none
  std::unordered_set<std::string> claimed_;
};

}  // namespace

std::string LinkName(std::string_view remark) {
  std::string_view rest = remark;
  std::string name;
  while (!rest.empty() && name.size() < longestName) {
    const std::size_t size = CharacterSize(rest);
    if (size > 1 || (size == 1 && rest[0] >= ' ' && rest[0] != '\x7f')) name += rest.substr(0, size);
    rest.remove_prefix(std::max<std::size_t>(size, 1));
  }
  return name;
}

KnownTags::KnownTags(const OutboundSubscription& subscription) {
  for (const auto& [identity, tag] : ParseJsonObject(subscription.LinkIdentities).value_or(json::object()))
    if (tag.is_string()) ByIdentity.emplace(identity, tag.get_string());
  const auto outbounds = ParseJson(subscription.LastFetchedOutbounds);
  if (!outbounds || !outbounds->is_array()) return;
  for (const json::value& outbound : outbounds->get_array())
    Links.push_back(
        {.Tag = std::string(FindText(outbound, "tag")), .Name = "", .Server = serverOf(outbound)});
  const auto names = ParseJson(subscription.LinkNames);
  const json::array* list = names ? names->if_array() : nullptr;
  for (std::size_t i = 0; list && i < std::min(list->size(), Links.size()); ++i)
    if (const auto* name = (*list)[i].if_string()) Links[i].Name = *name;
}

void AssignStableTags(std::span<ParseResult> links, const KnownTags& known, std::string_view prefix) {
  std::vector<std::string> names, namesWithoutDigits, servers;
  for (const ParseResult& link : links) {
    names.push_back(LinkName(FindText(link.Outbound, "tag")));
    namesWithoutDigits.push_back(withoutDigits(names.back()));
    servers.push_back(serverOf(link.Outbound));
  }
  Heirs heirs(links, known);
  heirs.InheritBy(names, [](const KnownTags::Link& link) { return link.Name; });
  heirs.InheritBy(namesWithoutDigits, [](const KnownTags::Link& link) { return withoutDigits(link.Name); });
  heirs.InheritBy(servers, [](const KnownTags::Link& link) { return link.Server; });
  heirs.InheritByPosition(names);

  std::unordered_set<std::string> used;
  std::unordered_map<std::string, int> lastNumbers;  // that were put behind a tag, as many links may share it
  for (std::size_t i = 0; i < links.size(); ++i) {
    const std::string& own = heirs.TagOf(i);
    const std::string wanted =
        own.empty()
            ? SuggestTag(prefix, FirstCharacters(FindText(links[i].Outbound, "tag"), longestRemark), i)
            : own;
    std::string tag = wanted;
    const auto isTaken = [&] { return used.contains(tag) || (tag != own && heirs.IsClaimed(tag)); };
    if (isTaken())
      for (int& number = lastNumbers[wanted]; isTaken();) tag = fmt::format("{}-{}", wanted, ++number);
    links[i].Outbound["tag"] = tag;
    used.insert(std::move(tag));
  }
}

}  // namespace outbounds
