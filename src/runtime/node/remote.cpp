#include "runtime/node/remote.h"

#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "model/protocols/amneziawg.h"
#include "runtime/node/inbound_form.h"

namespace runtime {
namespace {

constexpr std::size_t mostWaiting = 100;  // calls, for the end of a Hold
constexpr std::chrono::seconds holdPatience(4);  // with the calls that are under way when it begins

std::string inboundPath(std::int64_t id, const char* operation) {
  return fmt::format("panel/api/inbounds/{}/{}", id, operation);
}

std::string clientPath(const char* operation, const std::string& email) {
  return fmt::format("panel/api/clients/{}/{}", operation, UrlEncode(email));
}

// The hosts that he is bound to are this panel's.
std::string formOf(Client client) {
  client.ClientHostRuleIds.reset();
  return ToJson(client).Text;
}

// Tells who is meant by an email, which the node may have given to somebody else, and what is known of him.
json::object knownOf(const Client& client) {
  return {{"subId", client.SubID},
          {"created_at", client.CreatedAt},
          {"updated_at", client.UpdatedAt},
          {"dates", client.Dates}};
}

struct ResetAnswer {
  std::int64_t Affected = 0;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&ResetAnswer::Affected>("affected")};
    return fields;
  }
};

Result<void> unlessMissing(Result<void> deleted) {
  return !deleted && deleted.error().Is(MissingOnNode) ? Result<void>() : deleted;
}

}  // namespace

// `pushed_` has the form in which the node has an inbound, or is getting it. It is forgotten after each call
// that has failed, as that may have changed the inbound all the same.

Result<void> Remote::post(const Context& context, const std::string& path, const NodeBody& body) {
  TRY(api_.Post(context, path, body));
  return {};
}

// A call that was given up may still arrive, even minutes later. By then, the node has another mark.
Result<NodeJson> Remote::change(const Context& context, const std::string& path, NodeBody body) {
  body.Marks = TRY(marksThere_());
  return api_.Post(context, path, body);
}

// An operator waits for this. So a node that was silent a moment ago is left to its synchronization, which
// goes on asking.
Result<void> Remote::tell(const Context& context, const std::string& path, const NodeBody& body) {
  if (api_.IsSilent()) return Fail("node {} doesn't answer", Node().Name);
  const std::shared_lock underWay(underWay_);
  {
    const LockGuard lock(mutex_);
    if (holder_ != std::thread::id() && holder_ != std::this_thread::get_id()) {
      if (waiting_.size() == mostWaiting) return leftToSync();
      waiting_.push_back({path, body});
      return {};
    }
  }
  return change(context, path, body);
}

// Waits for those that are under way.
void Remote::awaitChanges() {
  if (underWay_.try_lock_for(holdPatience)) underWay_.unlock();
}

Remote::Hold::Hold(Remote& remote, const Context& context) : remote_(remote), context_(context) {
  {
    const LockGuard lock(remote_.mutex_);
    remote_.holder_ = std::this_thread::get_id();
  }
  remote_.awaitChanges();
}

Remote::Hold::~Hold() {
  for (std::size_t sent = 0; const auto call = remote_.nextWaiting(sent); ++sent)
    if (!remote_.tell(context_, call->Path, call->Body)) remote_.forgetAllPushed();
}

// Ends the hold if none is left.
std::optional<Remote::Call> Remote::nextWaiting(std::size_t sent) {
  const LockGuard lock(mutex_);
  if (sent < waiting_.size()) return waiting_[sent];
  waiting_.clear();
  holder_ = {};
  return std::nullopt;
}

Result<std::int64_t> Remote::idOf(const Inbound& inbound) const {
  const std::int64_t id = TRY(idThere_(inbound.Id));
  if (!id) return FailAs(NodeRefused, "node {} has yet to report inbound {}", Node().Name, inbound.Tag);
  return id;
}

Result<std::string> Remote::toldWith(const Inbound& inbound, const std::string& email) const {
  return ToJson(TRY(clientsToTell_(inbound.Id, email))).Text;
}

// Inbounds --------------------------------------------------------------------------------------------------

Result<void> Remote::DelInbound(const Context& context, const Inbound& inbound) {
  if (Node().InboundSyncMode == "selected") return {};
  const std::int64_t id = TRY(idThere_(inbound.Id));
  return id ? unlessMissing(Delete(context, id)) : Result<void>();
}

Result<void> Remote::Delete(const Context& context, std::int64_t idThere) {
  return post(context, fmt::format("panel/api/inbounds/del/{}", idThere));
}

Result<void> Remote::UpdateInbound(const Context& context, const Inbound&, const Inbound& inbound) {
  const std::int64_t id = TRY(idOf(inbound));
  return setField(context, inbound, fmt::format("panel/api/inbounds/setEnable/{}", id),
                  JsonBody(json::object{{"enable", inbound.Enable}}));
}

Result<void> Remote::SetInboundSubSortIndex(const Context& context, const Inbound& inbound,
                                            std::int64_t index) {
  const std::int64_t id = TRY(idOf(inbound));
  return setField(context, inbound, inboundPath(id, "subSortIndex"),
                  FormBody({{"subSortIndex", std::to_string(index)}}));
}

// The node doesn't have the inbound in the form any more in which it was pushed.
Result<void> Remote::setField(const Context& context, const Inbound& inbound, const std::string& path,
                              const NodeBody& body) {
  const auto done = tell(context, path, body);
  ForgetPushed(inbound.Id);
  return done;
}

Result<void> Remote::PushNew(const Context& context, const Inbound& inbound, const std::string& tag) {
  TRY(checkAmneziaWGKernel(context, inbound));
  ForgetPushed(inbound.Id);
  NodeForm form = InboundForm(inbound, tag);
  form["told"] = TRY(toldWith(inbound));
  const RawJson answer = TRY(change(context, "panel/api/inbounds/add", FormBody(form)));
  const auto added = FromJson<RemoteInboundOption>(answer.Text);
  NotePushed(inbound, added && !added->Tag.empty() ? added->Tag : tag);
  return {};
}

// A state that is refused although the node goes on reporting it means that the panels don't understand each
// other. Then the push is made without.
Result<bool> Remote::Push(const Context& context, std::int64_t idThere, const Inbound& inbound,
                          const std::string& tag, const std::string& seen) {
  NodeForm form = InboundForm(inbound, tag);
  const Pushed wanted{FingerprintOf(form), tag};
  std::string state;
  {
    const LockGuard lock(mutex_);
    if (const auto last = pushed_.find(inbound.Id); last != pushed_.end() && last->second == wanted)
      return false;
    if (refusedStates_[inbound.Id] != seen) state = seen;
  }
  TRY(checkAmneziaWGKernel(context, inbound));
  form["told"] = TRY(toldWith(inbound));
  NodeBody body = FormBody(form);
  body.State = state;
  {
    const LockGuard lock(mutex_);
    pushed_[inbound.Id] = wanted;  // so that it advances with the changes that wait
  }
  const auto done = change(context, fmt::format("panel/api/inbounds/update/{}", idThere), std::move(body));
  const LockGuard lock(mutex_);
  refusedStates_[inbound.Id] = !done && done.error().Is(ChangedOnNode) ? seen : "";
  if (done) return true;
  pushed_.erase(inbound.Id);  // the node may have changed it although its answer got lost
  return tl::unexpected(done.error());
}

void Remote::NotePushed(const Inbound& inbound, const std::string& tag) {
  Pushed pushed{FingerprintOf(InboundForm(inbound, tag)), tag};
  const LockGuard lock(mutex_);
  pushed_[inbound.Id] = std::move(pushed);
}

void Remote::AdvancePushedInbound(const Inbound& old, const Inbound& inbound) {
  const std::string before = FingerprintOf(InboundForm(old, ""));
  std::string after = FingerprintOf(InboundForm(inbound, ""));
  const LockGuard lock(mutex_);
  if (const auto last = pushed_.find(inbound.Id); last != pushed_.end() && last->second.Fingerprint == before)
    last->second.Fingerprint = std::move(after);
}

void Remote::ForgetPushed(std::int64_t inboundId) {
  const LockGuard lock(mutex_);
  pushed_.erase(inboundId);
}

void Remote::forgetAllPushed() {
  const LockGuard lock(mutex_);
  pushed_.clear();
}

// Any answer of the node tells what it supports.
Result<void> Remote::checkAmneziaWGKernel(const Context& context, const Inbound& inbound) {
  if (inbound.Protocol != "amneziawg") return {};
  const auto settings = ParseJson(inbound.Settings.Text);
  const auto server = settings ? AmneziaWGServerOf(*settings) : std::nullopt;
  if (!server || !*server || !(*server)->KernelMode) return {};
  if (!api_.HasAnswered()) TRY(ListInboundOptions(context));
  if (api_.SupportsAmneziaWGKernel()) return {};
  return Fail(
      "node {} does not support AmneziaWG kernel mode; upgrade its panel or switch the inbound to the "
      "embedded datapath",
      Node().Name);
}

// Clients ---------------------------------------------------------------------------------------------------

// A call that failed may have changed the node all the same. So the next reconcile pushes the whole inbound,
// even if it then is what it was before.
Result<void> Remote::changeClient(const Context& context, const Inbound& inbound, const std::string& path,
                                  const NodeBody& body) {
  const auto done = tell(context, path, body);
  if (!done) ForgetPushed(inbound.Id);
  return done;
}

Result<void> Remote::AddClient(const Context& context, const Inbound& inbound, const Client& client) {
  const std::int64_t id = TRY(idOf(inbound));
  const std::string told = TRY(toldWith(inbound, client.Email));
  return changeClient(context, inbound, "panel/api/clients/add",
                      JsonBody(RawJson{fmt::format(R"({{"client":{},"inboundIds":[{}],"told":{}}})",
                                                   formOf(client), id, told)}));
}

// A node that has changed the client after the date in `State` refuses. An earlier version, which has one
// date for all his values, would otherwise lose that change.
Result<void> Remote::UpdateClient(const Context& context, const Inbound& inbound, const Client& before,
                                  const Client& client) {
  const std::int64_t id = TRY(idOf(inbound));
  NodeBody body = JsonBody(RawJson{formOf(client)});
  if (before.UpdatedAt) body.State = std::to_string(before.UpdatedAt);
  const std::string path = fmt::format("{}?inboundIds={}", clientPath("update", before.Email), id);
  return changeClient(context, inbound, path, body);
}

Result<void> Remote::DetachClient(const Context& context, const Inbound& inbound, const Client& client) {
  if (client.Email.empty()) return {};
  const std::int64_t id = TRY(idOf(inbound));
  const std::string path = fmt::format("panel/api/clients/{}/detach", UrlEncode(client.Email));
  NodeBody body = JsonBody(json::object{{"inboundIds", {id}}, {"client", knownOf(client)}});
  if (client.UpdatedAt) body.State = std::to_string(client.UpdatedAt);  // for an earlier version
  return unlessMissing(changeClient(context, inbound, path, body));
}

Result<void> Remote::DeleteClient(const Context& context, const Client& client) {
  if (client.Email.empty()) return {};
  const json::object body{{"client", knownOf(client)}};
  const auto deleted = unlessMissing(tell(context, clientPath("del", client.Email), JsonBody(body)));
  if (!deleted) forgetAllPushed();
  return deleted;
}

// Traffic ---------------------------------------------------------------------------------------------------

// The node only tells how many it has reset. Who they are is seen from the list of all whom it counts.
Result<std::vector<std::string>> Remote::ResetClientTraffics(const Context& context,
                                                             const std::vector<std::string>& emails,
                                                             const std::string& key) {
  NodeBody body = JsonBody(json::object{{"emails", json::value_from(emails)}});
  body.Key = key;
  const RawJson answer = TRY(api_.Post(context, "panel/api/clients/bulkResetTraffic", body));
  const auto done = FromJson<ResetAnswer>(answer.Text);
  if (!done || done->Affected >= std::ssize(emails)) return std::vector<std::string>();
  if (!done->Affected) return emails;
  const RawJson counted = TRY(api_.Post(context, "panel/api/clients/lastOnline"));
  const json::object known = TRY(ParseJsonObject(counted.Text));
  std::vector<std::string> unknown;
  for (const std::string& email : emails)
    if (!known.contains(email)) unknown.push_back(email);
  return unknown;
}

Result<void> Remote::ResetInboundTraffic(const Context& context, const Inbound& inbound) {
  return post(context, inboundPath(TRY(idOf(inbound)), "resetTraffic"));
}

Result<void> Remote::ResetAllTraffics(const Context& context) {
  return post(context, "panel/api/inbounds/resetAllTraffics");
}

}  // namespace runtime
