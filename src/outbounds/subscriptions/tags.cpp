#include "outbounds/subscriptions/tags.h"

#include <unordered_set>

#include "base/unicode.h"
#include "model/links/tags.h"

namespace outbounds {
namespace {

// Tags are keys of the outbounds' traffic counters, for which PostgreSQL takes no long ones.
constexpr std::size_t longestRemark = 100;

std::string_view shortened(std::string_view remark) {
  std::size_t size = 0;
  while (size < remark.size()) {
    const std::size_t next = size + std::max<std::size_t>(CharacterSize(remark.substr(size)), 1);
    if (next > longestRemark) break;
    size = next;
  }
  return remark.substr(0, size);
}

}  // namespace

KnownTags::KnownTags(const OutboundSubscription& subscription) {
  for (const auto& [identity, tag] : ParseJsonObject(subscription.LinkIdentities).value_or(json::object()))
    if (tag.is_string()) ByIdentity.emplace(identity, tag.get_string());
  const auto outbounds = ParseJson(subscription.LastFetchedOutbounds);
  if (!outbounds || !outbounds->is_array()) return;
  for (const json::value& outbound : outbounds->get_array())
    ByPosition.emplace_back(FindText(outbound, "tag"));
}

void AssignStableTags(std::span<ParseResult> links, const KnownTags& known, std::string_view prefix) {
  const auto tagOf = [&](const ParseResult& link) {
    const auto found = known.ByIdentity.find(link.Identity);
    return found == known.ByIdentity.end() ? std::string() : found->second;
  };
  std::unordered_set<std::string> reserved;
  for (const ParseResult& link : links) reserved.insert(tagOf(link));

  std::unordered_set<std::string> used;
  std::unordered_map<std::string, int> lastNumbers;  // that were put behind a tag, as many links may share it
  for (std::size_t i = 0; i < links.size(); ++i) {
    const std::string own = tagOf(links[i]);
    std::string wanted = own;
    if (wanted.empty() && i < known.ByPosition.size() && !reserved.contains(known.ByPosition[i]))
      wanted = known.ByPosition[i];
    if (wanted.empty()) wanted = SuggestTag(prefix, shortened(FindText(links[i].Outbound, "tag")), i);

    std::string tag = wanted;
    const auto isTaken = [&] { return used.contains(tag) || (tag != own && reserved.contains(tag)); };
    if (isTaken())
      for (int& number = lastNumbers[wanted]; isTaken();) tag = fmt::format("{}-{}", wanted, ++number);
    links[i].Outbound["tag"] = tag;
    used.insert(std::move(tag));
  }
}

}  // namespace outbounds
