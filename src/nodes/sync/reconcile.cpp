#include "nodes/sync/reconcile.h"

#include "base/logger.h"
#include "base/text.h"
#include "db/record.h"
#include "model/inbounds/document.h"
#include "model/inbounds/tags.h"
#include "nodes/selection.h"
#include "nodes/sync/entries.h"
#include "nodes/sync/tag_owners.h"
#include "runtime/forms.h"
#include "store/inbounds/rows.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/marks.h"
#include "store/nodes/seen.h"

namespace nodes {
namespace {

using runtime::RemoteInboundOption;
using store::NodeInbound;

class Reconcile {
 public:
  Reconcile(db::Database& database, store::Writer& writer, runtime::Remote& remote, const Node& node)
      : database_(database), writer_(writer), remote_(remote), node_(node) {}

  Result<Reconciled> Run(const Context& context) {
    // The node is asked first, so that whatever it has from this panel is among the inbounds read after that.
    there_ = TRY(remote_.ListInboundOptions(context));
    inbounds_ = TRY(store::GetInboundsOfNode(database_, node_.Id));
    TRY(readSeen());
    const auto adopted = remote_.AdoptedInboundAliases();
    for (const NodeInbound& inbound : inbounds_) {
      for (const std::string& tag : {inbound.Tag, OtherTagForm(inbound.Tag, node_.Id)})
        if (!IsOthersTag(owners_, tag, inbound.Id)) keep_.insert(tag);
      if (const auto alias = adopted.find(inbound.Tag); alias != adopted.end()) keep_.insert(alias->second);
    }

    for (const NodeInbound& inbound : inbounds_)
      if (!isThere(inbound)) note(findMoved(inbound), "reconcile inbound", inbound.Tag);
    findRetagged();
    // Deletions come before pushes, as a new inbound may take the port of a deleted one.
    deleteOthers(context);
    std::ranges::stable_partition(inbounds_, [this](const auto& inbound) { return !waits(inbound); });
    for (const NodeInbound& inbound : inbounds_)
      if (!unclear_.contains(inbound.Id)) note(push(context, inbound), "reconcile inbound", inbound.Tag);
    forgetOvertaken();
    done_.HasPushed = !pushed_.empty();
    return std::move(done_);
  }

 private:
  Result<void> readSeen() {
    const auto seen = TRY(store::SeenInbounds(database_, node_.Id));
    std::map<std::string, std::int64_t> there;
    std::map<std::int64_t, std::string> here;
    for (const RemoteInboundOption& other : there_) there[other.Tag] = other.Id;
    for (const NodeInbound& inbound : inbounds_) here[inbound.Id] = inbound.Tag;
    owners_ = FindTagOwners(node_.Id, seen, there, here);
    for (const SeenInbound& inbound : seen) seen_[inbound.Tag] = inbound;
    return {};
  }

  void note(const Result<void>& done, const char* what, const std::string& tag) {
    if (done) return;
    done_.Refusals.push_back(Wrap(done.error(), "{} {}", what, Quoted(tag)).value());
    done_.Pending.insert({tag, OtherTagForm(tag, node_.Id)});
  }

  // A change that was made and pushed meanwhile may have reached the node before something older from here.
  // So these inbounds are pushed once more, with the next reconcile.
  void forgetOvertaken() {
    const auto state = store::GetNodeSyncState(database_, node_.Id);
    if (!state || state->DirtyAt == node_.ConfigDirtyAt) return;
    for (const std::string& tag : pushed_) remote_.ForgetPushedInbound(tag);
  }

  // Whether an inbound that the node lacks was deleted there. A node without any inbound has lost them all,
  // and one that is disabled here may be missing there.
  bool wasDeletedThere(const NodeInbound& inbound) const {
    const auto isIt = [&](const auto& seen) { return seen.second.InboundId == inbound.Id; };
    return !there_.empty() && inbound.Enable && !inbound.OriginNodeGuid.empty() &&
           std::ranges::any_of(seen_, isIt);
  }

  bool isThere(const NodeInbound& inbound) const {
    const auto adopted = remote_.AdoptedInboundAliases();
    return adopted.contains(inbound.Tag) ||
           std::ranges::any_of(there_, [&](const RemoteInboundOption& other) {
             return (other.Tag == inbound.Tag || other.Tag == OtherTagForm(inbound.Tag, node_.Id)) &&
                    !IsOthersTag(owners_, other.Tag, inbound.Id);
           });
  }

  // Whether the node still has another inbound under the tag that this one is to get.
  bool waits(const NodeInbound& inbound) const {
    return IsOthersTag(owners_, TagOnNode(inbound.Tag, node_.Id), inbound.Id);
  }

  bool wasThere(const NodeInbound& inbound) const {
    const std::string& origin = inbound.OriginNodeGuid;
    return !origin.empty() && (origin == node_.Guid || origin == NodeKey(node_.Id));
  }

  // An inbound that the node has had may have got another tag there since. Then it is the one that listens
  // in the same place and belongs to no other inbound of this panel.
  Result<void> findMoved(const NodeInbound& inbound) {
    if (!wasThere(inbound)) return {};
    std::vector<const RemoteInboundOption*> found;
    for (const RemoteInboundOption& other : there_)
      if (!keep_.contains(other.Tag) && !IsOthersTag(owners_, other.Tag, inbound.Id) &&
          other.Port == inbound.Port && other.Protocol == inbound.Protocol &&
          Trim(other.Listen) == Trim(inbound.Listen))
        found.push_back(&other);
    for (const RemoteInboundOption* other : found) keep_.insert(other->Tag);
    if (found.empty()) return {};
    if (found.size() > 1) {
      unclear_.insert(inbound.Id);
      return Fail("ambiguous compatible remote inbounds");
    }
    remote_.AdoptInboundAlias(inbound.Tag, *found.front());
    logger::Info("adopted compatible inbound {} on node {} as {}", Quoted(found.front()->Tag), node_.Name,
                 Quoted(inbound.Tag));
    return {};
  }

  // A new port gives an inbound a new tag here. It takes the place of the old one: should the node refuse the
  // new port, its clients are still served.
  void findRetagged() {
    for (const NodeInbound& inbound : inbounds_) {
      if (isThere(inbound)) continue;
      for (const RemoteInboundOption& other : there_) {
        const auto seen = seen_.find(other.Tag);
        if (seen == seen_.end() || seen->second.InboundId != inbound.Id || !keep_.insert(other.Tag).second)
          continue;
        retagged_[inbound.Id] = other.Tag;
        break;
      }
    }
  }

  Result<void> pushRetagged(const Context& context, const std::string& oldTag, const Inbound& inbound) {
    const auto done = remote_.UpdateInbound(context, {.Tag = oldTag}, inbound);
    if (!done) {
      done_.Pending.insert(oldTag);
      return done;
    }
    owners_.erase(oldTag);
    pushed_.push_back(inbound.Tag);
    return {};
  }

  // Otherwise what clients have used would be lost with their old emails, or count for those who have these
  // now.
  void freeEmails(const Context& context, const std::string& tagThere, const Inbound& inbound) {
    const auto seen =
        std::ranges::find_if(seen_, [&](const auto& known) { return known.second.InboundId == inbound.Id; });
    if (seen == seen_.end() || seen->second.Settings == inbound.Settings.Text) return;
    for (const FormerHolder& holder : FindFormerHolders(seen->second.Settings, inbound.Settings.Text)) {
      const std::string email(EmailOf(holder.Entry));
      const auto done = holder.Renamed
                            ? remote_.UpdateUser(context, {.Tag = tagThere}, email, *holder.Renamed)
                            : deleteClient(context, tagThere, holder.Entry);
      if (!done)
        logger::Debug("reconcile: freeing the email {} on node {} failed: {}", email, node_.Name,
                      done.error().Text);
    }
  }

  // An earlier reconcile may have deleted it, and pushed the client that has its email now.
  Result<void> deleteClient(const Context& context, const std::string& tagThere, const json::object& entry) {
    if (!inboundsThere_) inboundsThere_ = TRY(remote_.ListInbounds(context));
    const auto hasIt = [&](const Inbound& other) {
      if (other.Tag != tagThere && other.Tag != OtherTagForm(tagThere, node_.Id)) return false;
      const auto settings = SettingsDocument::Parse(other.Settings.Text);
      return settings && HasClient(*settings, entry);
    };
    if (std::ranges::none_of(*inboundsThere_, hasIt)) return {};
    const std::string email(EmailOf(entry));
    // The node may have the client on inbounds of its own, too.
    if (node_.InboundSyncMode == "selected") return remote_.DeleteUser(context, {.Tag = tagThere}, email);
    return deleted_.insert(email).second ? remote_.DeleteClient(context, email) : Result<void>();
  }

  // Whether this panel had the inbound and has it no more.
  bool isToBeDeleted(const RemoteInboundOption& other) const {
    const auto seen = seen_.find(other.Tag);
    return seen != seen_.end() &&
           std::ranges::find(inbounds_, seen->second.InboundId, &NodeInbound::Id) == inbounds_.end() &&
           !keep_.contains(other.Tag) && selection_.Manages(other.Tag);
  }

  void deleteOthers(const Context& context) {
    for (const RemoteInboundOption& other : there_)
      if (isToBeDeleted(other)) note(remove(context, other.Tag), "reconcile delete", other.Tag);
  }

  Result<void> remove(const Context& context, const std::string& tag) {
    TRY(remote_.DelInbound(context, {.Tag = tag}));
    owners_.erase(tag);
    pushed_.push_back(tag);
    return {};
  }

  Result<void> push(const Context& context, const NodeInbound& place) {
    const auto inbound = store::GetInbound(database_, place.Id);
    if (!inbound && inbound.error().Is(db::NotFound)) return {};  // deleted meanwhile
    if (!inbound) return tl::unexpected(inbound.error());
    if (waits(place)) return Fail("the node still has another inbound with this tag");
    const auto form = runtime::BuildInboundForNodePush(database_, *inbound);
    const auto old = retagged_.find(place.Id);
    if (old != retagged_.end() || isThere(place))
      freeEmails(context, old == retagged_.end() ? place.Tag : old->second, *inbound);
    if (old != retagged_.end()) return pushRetagged(context, old->second, form.value_or(*inbound));
    if (!isThere(place) && wasDeletedThere(place)) return {};
    if (!isThere(place)) TRY(noteAddition(*inbound));
    else if (place.OriginNodeGuid.empty() && !hasSeen(place.Tag)) TRY(checkOwner(context, *inbound));
    if (TRY(remote_.ReconcileInbound(context, form.value_or(*inbound), isThere(place))))
      pushed_.push_back(place.Tag);
    return {};
  }

  bool hasSeen(const std::string& tag) const {
    return seen_.contains(tag) || seen_.contains(OtherTagForm(tag, node_.Id));
  }

  // Before the push, whose answer may get lost.
  Result<void> noteAddition(const Inbound& inbound) {
    const auto known = seen_.find(TagOnNode(inbound.Tag, node_.Id));
    if (known != seen_.end() && known->second.InboundId == inbound.Id && inbound.OriginNodeGuid.empty())
      return {};
    const SeenInbound seen{.NodeId = node_.Id,
                           .Tag = TagOnNode(inbound.Tag, node_.Id),
                           .InboundId = inbound.Id,
                           .Settings = inbound.Settings.Text};
    return writer_.Run([&](store::Write& write) { return store::NoteAddedInbound(write, seen); });
  }

  // An inbound that was created here may have the tag of one that the node had already. An update would
  // delete that one's clients.
  Result<void> checkOwner(const Context& context, const Inbound& inbound) {
    if (!inboundsThere_) inboundsThere_ = TRY(remote_.ListInbounds(context));
    const auto settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
    for (const Inbound& other : *inboundsThere_) {
      if (other.Tag != inbound.Tag && other.Tag != OtherTagForm(inbound.Tag, node_.Id)) continue;
      const bool isAlike = other.Remark == inbound.Remark && other.Port == inbound.Port &&
                           other.Protocol == inbound.Protocol && Trim(other.Listen) == Trim(inbound.Listen) &&
                           EqualJson(ParseJson(other.StreamSettings.Text).value_or(nullptr),
                                     ParseJson(inbound.StreamSettings.Text).value_or(nullptr));
      const auto clients = SettingsDocument::Parse(other.Settings.Text);
      const auto isOurs = [&](const json::value& entry) { return settings.FindClient(EmailOf(entry)); };
      if (isAlike || !clients || std::ranges::all_of(clients->Entries(), isOurs)) continue;
      return Fail("the node has an inbound of its own with this tag");
    }
    return {};
  }

  db::Database& database_;
  store::Writer& writer_;
  runtime::Remote& remote_;
  const Node& node_;
  const Selection selection_{node_};

  std::vector<NodeInbound> inbounds_;
  std::vector<RemoteInboundOption> there_;
  std::optional<std::vector<Inbound>> inboundsThere_;  // the same with their settings, if needed
  std::unordered_set<std::string> keep_;  // tags on the node that are not to be deleted
  std::unordered_set<std::int64_t> unclear_;
  std::unordered_set<std::string> deleted_;  // emails of clients that were deleted on the node
  std::map<std::string, SeenInbound> seen_;  // by tag on the node
  TagOwners owners_;  // without those that were moved or deleted by now
  std::map<std::int64_t, std::string> retagged_;  // inbounds that the node has under an old tag, by id
  std::vector<std::string> pushed_;  // tags of what was changed on the node
  Reconciled done_;
};

}  // namespace

Result<Reconciled> ReconcileNode(const Context& context, db::Database& database, store::Writer& writer,
                                 runtime::Remote& remote, const Node& node) {
  return Reconcile(database, writer, remote, node).Run(context);
}

}  // namespace nodes
