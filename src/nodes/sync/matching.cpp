#include "nodes/sync/matching.h"

#include "base/text.h"
#include "model/inbounds/tags.h"
#include "nodes/sync/tag_owners.h"

namespace nodes {
namespace {

// An inbound whose tag was changed on the node is the one that listens in the same place, among those that
// the node reports no more.
Result<const Inbound*> findByPlace(const MergeContext& context, const Inbound& reported, bool isHeld,
                                   const Central& central, const InboundMatches& matches) {
  const Inbound* found = nullptr;
  for (const auto& [tag, stored] : matches.Missing) {
    // The node may have given a new inbound another tag than it was created with.
    const bool isNew = stored->OriginNodeGuid.empty() && !isHeld && !context.IsPending(stored->Tag);
    const std::string& origin = isNew ? central.NodeKey : stored->OriginNodeGuid;
    if (origin != central.OriginOf(reported) || stored->Port != reported.Port ||
        stored->Protocol != reported.Protocol || Trim(stored->Listen) != Trim(reported.Listen))
      continue;
    if (found)
      return Fail("setRemoteTraffic: inbound {} has ambiguous compatible central aliases",
                  Quoted(reported.Tag));
    found = stored;
  }
  return found;
}

TagOwners ownersOf(const MergeContext& context, const NodeReport& report, const Central& central) {
  std::map<std::string, std::int64_t> there;
  std::map<std::int64_t, std::string> here;
  for (const ReportedInbound& reported : report.Inbounds) there[reported.Inbound.Tag] = reported.Inbound.Id;
  for (const Inbound& inbound : central.Inbounds) here[inbound.Id] = inbound.Tag;
  return FindTagOwners(context.NodeId, central.Seen, there, here);
}

}  // namespace

// Equal tags come first, as a node that has nodes of its own may report both forms of a tag.
Result<InboundMatches> MatchInbounds(const MergeContext& context, const NodeReport& report, bool isHeld,
                                     const Central& central) {
  InboundMatches matches;
  auto& found = matches.Stored;
  auto& missing = matches.Missing;
  found.resize(report.Inbounds.size());
  for (const Inbound& inbound : central.Inbounds) missing[inbound.Tag] = &inbound;
  const TagOwners owners = ownersOf(context, report, central);
  const auto take = [&](std::size_t i, const std::string& tag) {
    const auto stored = found[i] ? missing.end() : missing.find(tag);
    if (stored == missing.end() || IsOthersTag(owners, report.Inbounds[i].Inbound.Tag, stored->second->Id))
      return;
    found[i] = stored->second;
    missing.erase(stored);
  };
  const auto each = [&](const auto& step) {
    for (std::size_t i = 0; i < found.size(); ++i) step(i, report.Inbounds[i].Inbound.Tag);
  };
  each(take);
  const auto takeSeen = [&](const auto& isIt) {
    for (const SeenInbound& seen : central.Seen) {
      const auto stored = std::ranges::find(central.Inbounds, seen.InboundId, &Inbound::Id);
      if (stored == central.Inbounds.end()) continue;
      for (std::size_t i = 0; i < found.size(); ++i)
        if (isIt(seen, report.Inbounds[i].Inbound)) take(i, stored->Tag);
    }
  };
  takeSeen([](const SeenInbound& seen, const Inbound& there) { return there.Tag == seen.Tag; });
  // The node's operator may have moved it to another port, which changes its tag.
  takeSeen(
      [](const SeenInbound& seen, const Inbound& there) { return seen.IdThere && there.Id == seen.IdThere; });
  for (const auto& [tag, tagThere] : report.Rest.ManagedAliases)
    each([&](std::size_t i, const std::string& reported) {
      if (reported == tagThere) take(i, tag);
    });
  each([&](std::size_t i, const std::string& tag) { take(i, OtherTagForm(tag, context.NodeId)); });
  for (std::size_t i = 0; i < found.size(); ++i) {
    if (found[i]) continue;
    const Inbound* moved = TRY(findByPlace(context, report.Inbounds[i].Inbound, isHeld, central, matches));
    if (moved) take(i, moved->Tag);
  }
  return matches;
}

}  // namespace nodes
