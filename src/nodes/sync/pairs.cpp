#include "nodes/sync/pairs.h"

#include <set>

#include "base/text/text.h"
#include "model/inbounds/tags.h"

namespace nodes {
namespace {

constexpr std::size_t nowhere = -1;

bool isAtSamePlace(const InboundPlace& here, const InboundPlace& there) {
  return here.Origin && here.Origin == there.Origin && here.Port == there.Port &&
         here.Protocol == there.Protocol && Trim(here.Listen) == Trim(there.Listen);
}

class Matching {
 public:
  Matching(std::int64_t nodeId, const std::vector<SeenInbound>& seen, const std::vector<InboundPlace>& here,
           const std::vector<InboundPlace>& there)
      : nodeId_(nodeId), seen_(seen), here_(here), there_(there) {
    for (const InboundPlace& inbound : here) stored_[inbound.Id] = &inbound;
    for (std::size_t i = 0; i < there.size(); ++i) {
      byTag_.emplace(there[i].Tag, i);
      if (there[i].Id) byId_.emplace(there[i].Id, i);
    }
    pairs_.Here.resize(there.size());
  }

  // Each step pairs what those before it have left. Only exchangeSwapped changes their pairs.
  Pairs Find() {
    compareIds();
    exchangeSwapped();
    compareSeenTags();
    compareTags();
    comparePlaces();
    return std::move(pairs_);
  }

 private:
  template <class Key>
  static std::size_t indexOf(const std::map<Key, std::size_t>& indexes, const Key& key) {
    const auto found = indexes.find(key);
    return found == indexes.end() ? nowhere : found->second;
  }

  void take(std::size_t index, std::int64_t id) {
    if (index != nowhere && !pairs_.Here[index] && taken_.insert(id).second) pairs_.Here[index] = id;
  }

  void compareIds() {
    for (const SeenInbound& seen : seen_) take(indexOf(byId_, seen.IdThere), seen.InboundId);
  }

  // Returns the inbound there that has the tag which this one is to get.
  std::size_t next(std::size_t index) const {
    const auto stored = stored_.find(pairs_.Here[index]);
    return stored == stored_.end()
               ? nowhere
               : indexOf(byTag_, WantedTag(nodeId_, seen_, *stored->second, there_[index].Tag));
  }

  void exchangeSwapped() {
    std::map<std::size_t, std::int64_t> exchanged;
    for (std::size_t i = 0; i < there_.size(); ++i) {
      std::size_t last = i, after = next(i);
      for (std::size_t steps = 0; steps < there_.size() && after != i && after != nowhere; ++steps)
        after = next(last = after);
      if (after == i && last != i) exchanged[i] = pairs_.Here[last];
    }
    for (const auto& [index, id] : exchanged) pairs_.Here[index] = id;
  }

  // The node may have lost an inbound and got it back, with another id. One that was deleted here is the same
  // only if its id there was never known.
  void compareSeenTags() {
    for (const SeenInbound& seen : seen_)
      if (!seen.IdThere || stored_.contains(seen.InboundId)) take(indexOf(byTag_, seen.Tag), seen.InboundId);
  }

  // Equal tags come first, as a node that has nodes of its own may report both forms of a tag.
  void compareTags() {
    for (const InboundPlace& inbound : here_) take(indexOf(byTag_, inbound.Tag), inbound.Id);
    for (const InboundPlace& inbound : here_)
      take(indexOf(byTag_, OtherTagForm(inbound.Tag, nodeId_)), inbound.Id);
  }

  // A new inbound gets another tag on the node if its own is taken there.
  void comparePlaces() {
    for (const InboundPlace& inbound : here_) {
      if (taken_.contains(inbound.Id)) continue;
      std::vector<std::size_t> found;
      for (std::size_t i = 0; i < there_.size(); ++i)
        if (!pairs_.Here[i] && isAtSamePlace(inbound, there_[i])) found.push_back(i);
      const bool isOnlyOne = std::ranges::none_of(here_, [&](const InboundPlace& other) {
        return other.Id != inbound.Id && !taken_.contains(other.Id) && isAtSamePlace(inbound, other);
      });
      if (found.size() == 1 && isOnlyOne) take(found.front(), inbound.Id);
      else if (!found.empty()) pairs_.Unclear.emplace(inbound.Id, found.front());
    }
  }

  const std::int64_t nodeId_;
  const std::vector<SeenInbound>& seen_;
  const std::vector<InboundPlace>& here_;
  const std::vector<InboundPlace>& there_;
  std::map<std::int64_t, const InboundPlace*> stored_;
  std::map<std::string, std::size_t> byTag_;
  std::map<std::int64_t, std::size_t> byId_;
  std::set<std::int64_t> taken_;
  Pairs pairs_;
};

}  // namespace

Pairs FindPairs(std::int64_t nodeId, const std::vector<SeenInbound>& seen,
                const std::vector<InboundPlace>& here, const std::vector<InboundPlace>& there) {
  return Matching(nodeId, seen, here, there).Find();
}

std::string WantedTag(std::int64_t nodeId, const std::vector<SeenInbound>& seen, const InboundPlace& here,
                      const std::string& tagThere) {
  const auto known = std::ranges::find(seen, here.Id, &SeenInbound::InboundId);
  const bool isTheirs = known == seen.end() ? !tagThere.empty() : known->TagHere == here.Tag;
  return isTheirs ? tagThere : TagOnNode(here.Tag, nodeId);
}

}  // namespace nodes
