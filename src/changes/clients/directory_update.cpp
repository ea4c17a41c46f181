// A form is compared once with what is stored: the values in which it differs are the update. Each plan puts
// them on top of what is stored then, so whatever a charge or a node does meanwhile stays, unless the form
// changes that, too. The shared values go to all entries of the client, his own ones to the inbounds that the
// update names. The directory follows the entries (store/directory/sync.h), except for what a missing value
// in an entry doesn't clear (store::StoreEmptiedValues).

#include "base/random.h"
#include "base/text/text.h"
#include "base/threads/guarded.h"
#include "changes/clients/admission.h"
#include "changes/clients/directory.h"
#include "changes/clients/targets.h"
#include "db/record.h"
#include "model/clients/dates.h"
#include "model/clients/rules.h"
#include "model/clients/shared.h"
#include "model/protocols/readable.h"
#include "model/protocols/shadowsocks.h"
#include "store/clients/devices.h"
#include "store/clients/renames.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "store/traffic/charge.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/limits.h"

namespace changes {
namespace {

using Keys = std::vector<std::string>;

bool has(const Keys& keys, std::string_view key) { return std::ranges::count(keys, key) > 0; }

// Fills in what an update can't take away. A form without such a value repeats what is stored.
void complete(const Client& stored, Client& form) {
  const auto keep = [&](auto member) {
    if (form.*member == std::remove_cvref_t<decltype(form.*member)>()) form.*member = stored.*member;
  };
  const auto keepAll = [&](auto... members) { (keep(members), ...); };
  using C = Client;
  for (const SharedCredential& credential : SharedCredentials) keep(credential.Value);
  keepAll(&C::SubID, &C::PrivateKey, &C::PublicKey, &C::PreSharedKey, &C::AllowedIPs, &C::KeepAlive,
          &C::ForwardedPorts, &C::ClientHostRuleIds);
  if (form.SubID.empty()) form.SubID = NewUuid();
  // Answers show an unset keep-alive as 0.
  if (!stored.KeepAlive && KeepAliveText(form) == "0") form.KeepAlive.reset();
}

Result<void> checkNames(db::Handle& handle, const ClientRecord& stored, const Client& client) {
  if (client.Email == stored.Email && client.SubID == stored.SubID) return {};
  const auto names = TRY(store::ClientNames::Find(handle, {client.Email}, {client.SubID}));
  const ClientRecord* holder = names.HolderOf(client.Email);
  if (holder && holder->Id != stored.Id)
    return FailAt({"email", "taken", client.Email}, "Duplicate email: {}\n", client.Email);
  if (client.SubID != stored.SubID && names.IsSubIdOfOthers(client.SubID, stored.Email))
    return FailAt({"subId", "taken"}, "Duplicate subId: {}\n", client.SubID);
  return {};
}

// One update, from the first look at the client to the end of the write.
class Updating {
 public:
  // Compares the form with the client's row as it is when the operation begins.
  static Result<std::unique_ptr<Updating>> Begin(Directory::Update update, const ClientRecord& read,
                                                 UnixMs now);

  // See ClientsOperation.
  Result<InboundIds> Plan(db::Handle& handle, const ClientRecord& stored, const InboundIds& attached);
  Result<void> Edit(ClientsEdit& edit);
  Result<void> CheckPorts(store::Write& write) const;
  Result<void> Finish(store::Write& write) const;

  // Whether the client was off and has new values, which may let him go on.
  bool MayGoOn() const { return isEdit_ && !stored_.Enable; }

  // The inbounds that were to get own values, but have no entry for the client.
  InboundClients::Refusals Lacking() const { return lacking_.Get(); }

 private:
  Result<bool> bringsOwnKey(Targets& targets) const;
  Result<void> check(db::Handle& handle, Targets& targets);
  bool takes(const std::string& key, std::int64_t inboundId) const;
  Client nextOn(const ClientsEdit& edit, const Client& current) const;
  Result<void> saveRow(store::Write& write) const;

  Directory::Update update_;
  Client form_;  // the update's, completed; its dates are those of the change
  Keys changed_;  // by the form

  ClientRecord stored_;
  Client next_;  // what is stored, with the changes and the form's own values
  InboundIds attached_;
  InboundIds gone_;  // deleted, while the client is still attached to them
  InboundIds named_;  // those that get own values
  bool hasSeveralTunnels_ = false;  // among them
  std::vector<std::int64_t> nodeIds_;
  store::PortClaims ports_;  // that are new to the client

  // Edits run in parallel.
  std::atomic<bool> isEdit_ = false;
  std::atomic<bool> hasEntry_ = false;  // on any inbound
  Guarded<InboundClients::Refusals> lacking_;
};

Result<std::unique_ptr<Updating>> Updating::Begin(Directory::Update update, const ClientRecord& read,
                                                  UnixMs now) {
  auto updating = std::make_unique<Updating>();
  Client before = ToClient(read);
  Client form = update.Client;
  TRY(CheckAndNormalise(form, before));
  if (update.Sender == Sender::Panel) TRY(CheckGivenLimits(form, before));
  NormalizeClientTrafficReset(before);
  if (update.Sender == Sender::Master) {
    form.ClientHostRuleIds.reset();  // they name the master's hosts
    TRY(CheckIsMeant(read, update.Client));
    // An earlier version of the master's panel dates all values anew, also those that it only repeats.
    if (update.Since && read.UpdatedAt > update.Since && read.UpdatedAt != update.Client.UpdatedAt)
      return FailAs(ChangedSince, "client {} has been changed meanwhile", read.Email);
  }
  complete(before, form);
  if (update.Sender == Sender::Panel || !form.UpdatedAt) SetDates(form, ValueDates(now));
  updating->changed_ =
      update.Sender == Sender::Panel ? ChangedValues(before, form) : LaterValues(before, form);
  updating->form_ = std::move(form);
  updating->update_ = std::move(update);
  return updating;
}

Result<InboundIds> Updating::Plan(db::Handle& handle, const ClientRecord& stored,
                                  const InboundIds& attached) {
  stored_ = stored;
  lacking_.Set({});
  hasEntry_ = false;
  Targets targets = TRY(Targets::Find(handle, attached));
  attached_ = targets.Existing(attached);
  gone_ = Without(attached, attached_);
  named_ = update_.InboundIds.empty() ? attached_ : Among(attached_, update_.InboundIds);
  hasSeveralTunnels_ = targets.CountTunnels(named_) > 1;
  nodeIds_.clear();
  for (const auto& [id, place] : targets.Places())
    if (place.NodeID) nodeIds_.push_back(*place.NodeID);

  const Client before = ToClient(stored_);
  const bool keepsPassword = TRY(bringsOwnKey(targets));
  Keys shared = changed_;
  std::erase_if(shared, [&](const std::string& key) {
    return KindOfValue(key) != ClientValue::Shared || (keepsPassword && key == "password");
  });
  next_ = WithValues(before, form_, shared);
  isEdit_ = !shared.empty() || (attached_.empty() && !changed_.empty());
  next_ = WithSharedValues(form_, next_);
  next_.CreatedAt = stored_.CreatedAt;
  if (update_.Sender == Sender::Panel)
    SetDates(next_, ValueDates(DateDecision(stored_.UpdatedAt, form_.UpdatedAt)));
  TRY(check(handle, targets));
  return attached_;
}

// A key for Shadowsocks 2022 is not the client's password elsewhere.
Result<bool> Updating::bringsOwnKey(Targets& targets) const {
  if (update_.InboundIds.empty() || named_.empty() || !has(changed_, "password")) return false;
  for (const std::int64_t id : named_)
    if (!TRY(targets.HasOwnKeys(id))) return false;
  return true;
}

Result<void> Updating::check(db::Handle& handle, Targets& targets) {
  const Client before = ToClient(stored_);
  TRY(targets.CheckGiven(named_, form_, before));
  for (const std::int64_t id : attached_) TRY(targets.CheckName(id, next_));
  TRY(checkNames(handle, stored_, next_));
  TRY(targets.PrepareAll(named_, next_, before));
  for (const std::int64_t id : named_)
    if (update_.Sender == Sender::Panel && takes("forwardedPorts", id))
      TRY(targets.ClaimPorts(id, stored_.Email, update_.Client));
  ports_ = targets.Ports();
  for (const std::int64_t id : Without(attached_, named_)) TRY(targets.CheckIdentity(id, next_, before));
  if (named_.empty()) TRY(CheckReadable("", next_, before));
  return {};
}

// Whether the inbound gets the form's value of this kind. The directory row holds the keys and addresses of
// one tunnel, and forms are filled from it, so a value that only repeats that row must not replace another
// tunnel's.
bool Updating::takes(const std::string& key, std::int64_t inboundId) const {
  if (KindOfValue(key) != ClientValue::Own || !IsAmong(inboundId, named_)) return false;
  const bool isOfOneTunnel =
      key == "privateKey" || key == "publicKey" || key == "preSharedKey" || key == "allowedIPs";
  if (!hasSeveralTunnels_ || !isOfOneTunnel) return !update_.InboundIds.empty() || has(changed_, key);
  return key != "allowedIPs" && has(changed_, key) && form_.AllowedIPsByInbound.contains(inboundId);
}

// Returns the client's next entry on an inbound.
Client Updating::nextOn(const ClientsEdit& edit, const Client& current) const {
  Keys own;
  for (const Field& field : Client::Fields())
    if (takes(field.Json, edit.Inbound.Id)) own.emplace_back(field.Json);
  Client next = WithSharedValues(WithValues(current, update_.Client, own), next_);
  SetDates(next, DatesOf(next_));
  const bool hasOwnKey = edit.Inbound.Protocol == "shadowsocks" &&
                         Shadowsocks2022KeyBytes(FindText(edit.Settings.Root(), "method"));
  const bool getsKey = IsAmong(edit.Inbound.Id, named_) && has(changed_, "password");
  if (hasOwnKey) next.Password = getsKey ? form_.Password : current.Password;
  return next;
}

// An inbound that lacks the entry is reported, but must not block the client's updates for good.
Result<void> Updating::Edit(ClientsEdit& edit) {
  const auto updated =
      UpdateClient(edit, stored_.Email, [&](const Client& current) { return nextOn(edit, current); });
  if (!updated && !updated.error().Is(UnknownClient)) return updated;
  if (!edit.Clients.empty()) isEdit_ = true;
  if (updated) hasEntry_ = true;
  if (updated || !IsAmong(edit.Inbound.Id, named_)) return {};
  const auto lacking = lacking_.Lock();
  lacking->emplace(edit.Inbound.Id, updated.error());
  return {};
}

// Another request may have been faster.
Result<void> Updating::CheckPorts(store::Write& write) const {
  const auto free = ports_.Repeat(write);
  return free ? free : FailAs(Overtaken, "{}", free.error().Text);
}

Result<void> Updating::Finish(store::Write& write) const {
  if (const auto lacking = Lacking(); !named_.empty() && lacking.size() == named_.size())
    return NoneRefused(lacking);
  for (const std::int64_t id : gone_) TRY(store::DetachInbound(write, id));
  if (isEdit_) {
    // All the client's nodes, so that no node's report can restore the old values.
    for (const std::int64_t id : nodeIds_) TRY(store::MarkNodeDirty(write, id));
    TRY(saveRow(write));
  }
  if (update_.Sender == Sender::Panel && has(changed_, "enable") && !next_.Enable)
    TRY(store::NoteSwitchedOff(write, {next_.Email}));
  if (!update_.LimitHwid || *update_.LimitHwid == stored_.LimitHwid) return {};
  return store::SetDeviceLimits(write, {{next_.Email, *update_.LimitHwid}});
}

Result<void> Updating::saveRow(store::Write& write) const {
  if (hasEntry_) {
    TRY(store::StoreEmptiedValues(write, next_));
  } else {
    TRY(store::RenameClientRows(write, 0, stored_.Email, next_));
    Client next = next_;
    DateChanges(ToClient(stored_), next, DatesOf(next_));
    ClientRecord row = ToRecord(next);
    row.Id = stored_.Id;
    row.LimitHwid = stored_.LimitHwid;
    row.SyncOrphanedAt = stored_.SyncOrphanedAt;
    TRY(store::SaveClientRecord(write, row));
  }
  if (next_.SubID != stored_.SubID) TRY(store::DeleteLostDevices(write, {stored_.SubID}));
  if (Trim(next_.Group) == stored_.Group) return {};
  return store::AdjustGroupBaselinesForLeftMembers(write, {stored_.Group});
}

}  // namespace

Result<void> Directory::UpdateByEmail(const std::string& email, const Update& update) {
  // What he has used until now doesn't begin a term that begins with his first use.
  if (update.Client.ExpiryTime < 0) hooks_.BookTraffic();
  const auto turn = locks_.LockClients({email, update.Client.Email});
  return this->update(turn, email, update.Client.Email, [&](const Client&) { return update; });
}

Result<void> Directory::RenameByEmail(const std::string& email, const std::string& next, UnixMs decidedAt) {
  const auto turn = locks_.LockClients({email, next});
  return update(turn, email, next, [&](Client client) {
    client.Email = next;
    ValueDates dates = DatesOf(client);
    dates.Set("email", std::max(decidedAt, dates.Of("email")));
    SetDates(client, dates);
    return Update{.Client = std::move(client), .Sender = Sender::Master};
  });
}

Result<void> Directory::update(const ClientLocks::Turn& turn, const std::string& email,
                               const std::string& next, const MakeUpdate& make) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    if (email.empty()) return Fail("client email is required\n");
    bool areRulesChanged = false;

    std::unique_ptr<Updating> updating;
    const auto plan = [&](db::Handle& handle, const store::StoredClients& stored) -> Result<InboundIds> {
      const ClientRecord* client = stored.Find(email);
      if (!client) return FailAs(db::NotFound, "record not found");
      if (!updating) updating = TRY(Updating::Begin(make(ToClient(*client)), *client, clock_()));
      return updating->Plan(handle, *client, stored.InboundsOf(*client));
    };
    const auto edit = [&](ClientsEdit& inbound) { return updating->Edit(inbound); };
    const auto begin = [&](store::Write& write) { return updating->CheckPorts(write); };
    const auto finish = [&](store::Write& write) -> Result<void> {
      TRY(updating->Finish(write));
      if (next == email) return {};
      areRulesChanged = TRY(template_.PropagateClientRename(write, email, next));
      write.OnCommit([&] { tombstones_.Withdraw({next}); });
      return {};
    };
    TRY(NoneRefused(TRY(inbounds_.Change(
        turn, {.Emails = {email}, .Plan = plan, .Edit = edit, .Begin = begin, .Finish = finish}))));
    if (areRulesChanged) hooks_.CoreMayLack("the rules that name a client", Haste::Soon);
    if (updating->MayGoOn()) hooks_.EnforceLimits();
    return Partly(NoneRefused(updating->Lacking()));
  });
}

// Single values ---------------------------------------------------------------------------------------------

Result<void> Directory::change(const std::string& email, const std::function<void(Client&)>& change) {
  const auto turn = locks_.LockClients({email});
  return update(turn, email, email, [&](Client client) {
    change(client);
    return Update{.Client = std::move(client)};
  });
}

Result<void> Directory::SetClientEnableByEmail(const std::string& email, bool isEnabled) {
  TRY(change(email, [&](Client& client) { client.Enable = isEnabled; }));
  if (isEnabled) return {};
  // His limits may have ended him before.
  return writer_.Run([&](store::Write& write) { return store::NoteSwitchedOff(write, {email}); });
}

Result<void> Directory::SetClientIpLimitByEmail(const std::string& email, std::int64_t limit) {
  return change(email, [&](Client& client) { client.LimitIP = limit; });
}

Result<void> Directory::ChangeClientExpiryByEmail(const std::string& email,
                                                  const std::function<UnixMs(UnixMs current)>& next) {
  return change(email, [&](Client& client) { client.ExpiryTime = next(client.ExpiryTime); });
}

Result<void> Directory::SetClientQuotaByEmail(const std::string& email, std::int64_t gigabytes) {
  if (gigabytes < 0) return Fail("totalGB must be >= 0\n");
  std::int64_t bytes = 0;
  if (__builtin_mul_overflow(gigabytes, std::int64_t{1} << 30, &bytes)) return Fail("totalGB is too large\n");
  return change(email, [&](Client& client) { client.TotalGB = bytes; });
}

Result<void> Directory::SetClientTelegramUserID(std::int64_t trafficId, std::int64_t tgId) {
  const auto emails = TRY(store::EmailsOfTrafficRows(database_, {trafficId}));
  if (!emails.contains(trafficId)) return Fail("Inbound Not Found For Traffic ID: {}\n", trafficId);
  return change(emails.at(trafficId), [&](Client& client) { client.TgID = tgId; });
}

}  // namespace changes
