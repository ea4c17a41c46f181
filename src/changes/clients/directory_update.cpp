// The way of an update: planUpdate checks the new values and finds the inbounds that get them. One write
// changes the client's entries there, has the directory follow them (store/directory/sync.h), and clears in
// its row what a missing value in an entry doesn't (saveRecord). It first takes over what the charge has done
// since (followCharge). After the commit, the core, the panel's own servers and the nodes get the client as
// it is now. What they can't take at once is owed to them.
#include <mutex>

#include "base/logger.h"
#include "base/random.h"
#include "changes/clients/admission.h"
#include "changes/clients/directory.h"
#include "changes/clients/fanout.h"
#include "changes/clients/targets.h"
#include "db/record.h"
#include "model/protocols/readable.h"
#include "store/clients/devices.h"
#include "store/clients/renames.h"
#include "store/directory/attachments.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"
#include "store/nodes/marks.h"
#include "store/traffic/group_totals.h"

namespace changes {
namespace {

// What was found out before anything changes.
struct Plan {
  ClientRecord Stored;
  Client Form;
  InboundIds Named;  // the inbounds that get the new values
  InboundIds Others;
  InboundIds Gone;  // deleted, while the client is still attached to them
  InboundIds WithOwnKey;  // of Shadowsocks 2022
  bool HasSeveralTunnels = false;
  std::vector<std::int64_t> NodeIds;

  bool IsRenamed() const { return Form.Email != Stored.Email; }
};

Result<void> completeNames(db::Handle& handle, const ClientRecord& stored, Client& client) {
  if (client.SubID.empty()) client.SubID = stored.SubID;
  if (client.SubID.empty()) client.SubID = NewUuid();
  if (client.Email == stored.Email && client.SubID == stored.SubID) return {};
  const auto names = TRY(store::ClientNames::Find(handle, {client.Email}, {client.SubID}));
  const ClientRecord* holder = names.HolderOf(client.Email);
  if (holder && holder->Id != stored.Id) return Fail("Duplicate email: {}\n", client.Email);
  if (client.SubID != stored.SubID && names.IsSubIdOfOthers(client.SubID, stored.Email))
    return Fail("Duplicate subId: {}\n", client.SubID);
  return {};
}

Result<Plan> planUpdate(db::Database& database, const ClientRecord& stored, const Directory::Update& update) {
  const InboundIds attached = TRY(store::GetInboundIdsForRecord(database, stored.Id));
  Targets targets = TRY(Targets::Find(database, attached));
  const InboundIds existing = targets.Existing(attached);
  auto withOwnKey = TRY(store::InboundsWithOwnKey(database, stored.Id));
  Plan plan{.Stored = stored,
            .Form = update.Client,
            .Named = update.InboundIds.empty() ? existing : Among(existing, update.InboundIds),
            .Gone = Without(attached, existing),
            .WithOwnKey = std::move(withOwnKey)};
  plan.Others = Without(existing, plan.Named);
  plan.HasSeveralTunnels = targets.CountTunnels(plan.Named) > 1;
  for (const auto& [id, place] : targets.Places())
    if (place.NodeID) plan.NodeIds.push_back(*place.NodeID);

  const Client before = ToClient(stored);
  TRY(CheckAndNormalise(plan.Form, before));
  KeepCredentials(plan.Form, stored);
  TRY(targets.CheckGiven(plan.Named, plan.Form, before));
  TRY(targets.CheckSharedFields(existing, plan.Form, before));
  TRY(completeNames(database, stored, plan.Form));
  TRY(targets.PrepareAll(plan.Named, plan.Form, before));
  for (const std::int64_t id : plan.Others) TRY(targets.CheckIdentity(id, plan.Form, before));
  if (plan.Named.empty()) TRY(CheckReadable("", plan.Form, before));
  return plan;
}

// The charge may have started, renewed or disabled the client since it was read. A form that only repeats the
// older values must not undo that, unless it lifts the limits that the client ran into.
Result<bool> followCharge(db::Handle& handle, Plan& plan) {
  const ClientRecord& old = plan.Stored;
  const ClientRecord now = TRY(store::GetRecordByID(handle, old.Id));
  if (now.Enable == old.Enable && now.ExpiryTime == old.ExpiryTime) return false;
  Client& form = plan.Form;
  const bool keepsLimits = form.TotalGB == old.TotalGB && form.ExpiryTime == old.ExpiryTime;
  if (form.Enable == old.Enable && (now.Enable || keepsLimits)) form.Enable = now.Enable;
  if (form.ExpiryTime == old.ExpiryTime) form.ExpiryTime = now.ExpiryTime;
  return true;
}

bool repeatsTunnelKeys(const Client& form, const ClientRecord& stored) {
  const auto repeats = [](const std::string& key, const std::string& old) {
    return key.empty() || key == old;
  };
  return repeats(form.PrivateKey, stored.PrivateKey) && repeats(form.PublicKey, stored.PublicKey) &&
         repeats(form.PreSharedKey, stored.PreSharedKey);
}

// Returns the new values for one inbound. The directory row holds one password and the keys of one tunnel,
// and the edit form is filled from it. Values that only repeat that row must not overwrite the inbound's own.
Client formOn(const Plan& plan, std::int64_t inboundId, const Client& current) {
  Client form = plan.Form;
  if (IsAmong(inboundId, plan.WithOwnKey) && form.Password == plan.Stored.Password)
    form.Password = current.Password;
  if (!plan.HasSeveralTunnels) return form;
  // UpdateInboundClient keeps the stored keys and addresses where these are empty.
  form.AllowedIPs.clear();
  if (!form.AllowedIPsByInbound.contains(inboundId) || repeatsTunnelKeys(form, plan.Stored))
    form.PrivateKey = form.PublicKey = form.PreSharedKey = "";
  return form;
}

// Returns the client's next entry on any of its inbounds.
Client nextOn(const Plan& plan, std::int64_t inboundId, Client current) {
  if (IsAmong(inboundId, plan.Named)) return formOn(plan, inboundId, current);
  current.Email = plan.Form.Email;
  current.SubID = plan.Form.SubID;
  return current;
}

// The directory row follows the inbound that changed last, so the inbounds that get the new values come last.
InboundIds inboundsToChange(const Plan& plan) {
  InboundIds ids = plan.IsRenamed() ? plan.Others : InboundIds();
  ids.insert(ids.end(), plan.Named.begin(), plan.Named.end());
  return ids;
}

// What became of the update on the inbounds that get the new values. They are edited in parallel.
struct Outcome {
  std::mutex Mutex;
  bool IsOnAnyEntry = false;  // false too if those inbounds have been deleted meanwhile
  InboundClients::Refusals Lacking;  // they have an attachment but no entry
};

// An inbound that lacks the entry is reported, but must not block the client's updates for good.
Result<void> note(const Plan& plan, std::int64_t inboundId, const Result<void>& updated, Outcome& outcome) {
  if (!updated && !updated.error().Is(UnknownClient)) return updated;
  if (!IsAmong(inboundId, plan.Named)) return {};
  const std::lock_guard lock(outcome.Mutex);
  if (updated) outcome.IsOnAnyEntry = true;
  else outcome.Lacking.emplace(inboundId, updated.error());
  return {};
}

// An entry that lacks a value doesn't clear it in the directory row (ApplyClientRecordMerge), so what may
// become empty is written here.
Result<void> saveRecord(store::Write& write, const Plan& plan, const Outcome& outcome) {
  ClientRecord record = TRY(store::GetRecordByID(write, plan.Stored.Id));
  const ClientRecord form = ToRecord(plan.Form);
  if (!outcome.IsOnAnyEntry) {
    TRY(NoneRefused(outcome.Lacking));
    TRY(store::RenameClientRows(write, 0, record.Email, plan.Form));
    store::ApplyClientRecordMerge(record, form);
    if (plan.Form.ForwardedPorts) record.ForwardedPorts = form.ForwardedPorts;
  }
  const auto take = [&](auto... members) { ((record.*members = form.*members), ...); };
  using C = ClientRecord;
  take(&C::Email, &C::Security, &C::Reverse, &C::AdTag, &C::Group, &C::Enable);
  if (form.ClientHostRuleIds) record.ClientHostRuleIds = form.ClientHostRuleIds;
  record.UpdatedAt = write.Now;
  TRY(store::SaveClientRecord(write, record));
  if (record.Group == plan.Stored.Group) return {};
  return store::AdjustGroupBaselinesForLeftMembers(write, {plan.Stored.Group});
}

}  // namespace

Result<void> Directory::UpdateByEmail(const std::string& email, const Update& update) {
  return this->update(locks_.LockClients({email, update.Client.Email}), email, update);
}

Result<void> Directory::RenameByEmail(const std::string& email, const std::string& next) {
  constexpr std::int64_t none = 0;  // no inbound gets other values than the email
  const auto turn = locks_.LockClients({email, next});
  Client client = ToClient(TRY(getRecord(email)));
  client.Email = next;
  return update(turn, email, {.Client = std::move(client), .InboundIds = {none}});
}

Result<void> Directory::update(const ClientLocks::Turn&, const std::string& email, const Update& update) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    Plan plan = TRY(planUpdate(database_, TRY(getRecord(email)), update));

    Outcome outcome;
    const auto updating = TRY(inbounds_.Updating(email, std::bind_front(nextOn, std::cref(plan))));
    const auto edit = [&](ClientsEdit& inbound) {
      const Result<void> updated = updating(inbound);
      return note(plan, inbound.Inbound.Id, updated, outcome);
    };
    bool areRulesChanged = false;
    const auto finish = [&](store::Write& write) -> Result<void> {
      // All the client's nodes, so that no node's report can restore the old values.
      for (const std::int64_t id : plan.NodeIds) TRY(store::MarkNodeDirty(write, id));
      for (const std::int64_t id : plan.Gone) TRY(store::DetachInbound(write, id));
      TRY(saveRecord(write, plan, outcome));
      if (plan.IsRenamed()) {
        areRulesChanged = TRY(template_.PropagateClientRename(write, plan.Stored.Email, plan.Form.Email));
        write.OnCommit([&] { tombstones_.Withdraw({plan.Form.Email}); });
      }
      if (!update.LimitHwid) return {};
      return store::SetClientLimitHwids(write, {{plan.Form.Email, *update.LimitHwid}});
    };
    const auto replan = [&](db::Handle& handle) { return followCharge(handle, plan); };
    TRY(NoneRefused(TRY(inbounds_.ChangeTogether(inboundsToChange(plan), edit, finish, replan))));
    if (areRulesChanged) hooks_.CoreMayLack("the rules that name a client", Haste::Soon);
    return Partly(NoneRefused(outcome.Lacking));
  });
}

}  // namespace changes
