#include "nodes/sync/reconcile.h"

#include "base/logger.h"
#include "base/text.h"
#include "db/record.h"
#include "model/inbounds/tags.h"
#include "nodes/selection.h"
#include "runtime/forms.h"
#include "store/inbounds/rows.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/marks.h"

namespace nodes {
namespace {

using runtime::RemoteInboundOption;
using store::NodeInbound;

class Reconcile {
 public:
  Reconcile(db::Handle& handle, runtime::Remote& remote, const Node& node)
      : handle_(handle), remote_(remote), node_(node) {}

  Result<Reconciled> Run(const Context& context) {
    // The node is asked first, so that whatever it has from this panel is among the inbounds read after that.
    there_ = TRY(remote_.ListInboundOptions(context));
    const auto inbounds = TRY(store::GetInboundsOfNode(handle_, node_.Id));
    const auto adopted = remote_.AdoptedInboundAliases();
    for (const NodeInbound& inbound : inbounds) {
      keep_.insert({inbound.Tag, OtherTagForm(inbound.Tag, node_.Id)});
      if (const auto alias = adopted.find(inbound.Tag); alias != adopted.end()) keep_.insert(alias->second);
    }

    for (const NodeInbound& inbound : inbounds)
      if (!isThere(inbound)) note(findMoved(inbound), "reconcile inbound", inbound.Tag);
    // Deletions come before pushes, as a new inbound may take the port of a deleted one.
    if (node_.InboundsAdoptedAt) deleteOthers(context);
    for (const NodeInbound& inbound : inbounds)
      if (!unclear_.contains(inbound.Id)) note(push(context, inbound), "reconcile inbound", inbound.Tag);
    forgetOvertaken();
    done_.HasPushed = !pushed_.empty();
    return std::move(done_);
  }

 private:
  void note(const Result<void>& done, const char* what, const std::string& tag) {
    if (done) return;
    done_.Refusals.push_back(Wrap(done.error(), "{} {}", what, Quoted(tag)).value());
    done_.Pending.insert({tag, OtherTagForm(tag, node_.Id)});
  }

  // A change that was made and pushed meanwhile may have reached the node before something older from here.
  // So these inbounds are pushed once more, with the next reconcile.
  void forgetOvertaken() {
    const auto state = store::GetNodeSyncState(handle_, node_.Id);
    if (!state || state->DirtyAt == node_.ConfigDirtyAt) return;
    for (const std::string& tag : pushed_) remote_.ForgetPushedInbound(tag);
  }

  bool isThere(const NodeInbound& inbound) const {
    const auto adopted = remote_.AdoptedInboundAliases();
    return adopted.contains(inbound.Tag) ||
           std::ranges::any_of(there_, [&](const RemoteInboundOption& other) {
             return other.Tag == inbound.Tag || other.Tag == OtherTagForm(inbound.Tag, node_.Id);
           });
  }

  // An inbound that came from the node may have got another tag there since. Then it is the one that listens
  // in the same place and belongs to no other inbound of this panel.
  Result<void> findMoved(const NodeInbound& inbound) {
    if (node_.Guid.empty() || inbound.OriginNodeGuid != node_.Guid) return {};
    std::vector<const RemoteInboundOption*> found;
    for (const RemoteInboundOption& other : there_)
      if (!keep_.contains(other.Tag) && other.Port == inbound.Port && other.Protocol == inbound.Protocol &&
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

  void deleteOthers(const Context& context) {
    const Selection selection(node_);
    for (const RemoteInboundOption& other : there_)
      if (!other.Tag.empty() && !keep_.contains(other.Tag) && selection.Manages(other.Tag))
        note(remove(context, other.Tag), "reconcile delete", other.Tag);
  }

  Result<void> remove(const Context& context, const std::string& tag) {
    TRY(remote_.DelInbound(context, {.Tag = tag}));
    pushed_.push_back(tag);
    return {};
  }

  Result<void> push(const Context& context, const NodeInbound& place) {
    const auto inbound = store::GetInbound(handle_, place.Id);
    if (!inbound && inbound.error().Is(db::NotFound)) return {};  // deleted meanwhile
    if (!inbound) return tl::unexpected(inbound.error());
    const auto form = runtime::BuildInboundForNodePush(handle_, *inbound);
    if (TRY(remote_.ReconcileInbound(context, form.value_or(*inbound), isThere(place))))
      pushed_.push_back(place.Tag);
    return {};
  }

  db::Handle& handle_;
  runtime::Remote& remote_;
  const Node& node_;

  std::vector<RemoteInboundOption> there_;
  std::unordered_set<std::string> keep_;  // tags on the node that are not to be deleted
  std::unordered_set<std::int64_t> unclear_;
  std::vector<std::string> pushed_;  // tags of what was changed on the node
  Reconciled done_;
};

}  // namespace

Result<Reconciled> ReconcileNode(const Context& context, db::Handle& handle, runtime::Remote& remote,
                                 const Node& node) {
  return Reconcile(handle, remote, node).Run(context);
}

}  // namespace nodes
