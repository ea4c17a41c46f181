// What the charge does after its commit.
#include <set>

#include "base/logging/logger.h"
#include "changes/clients/inbound_clients.h"
#include "changes/clients/inbound_ids.h"
#include "changes/traffic/batch.h"
#include "changes/traffic/charge.h"
#include "model/clients/dates.h"
#include "model/clients/emails_of.h"
#include "model/protocols.h"
#include "model/protocols/readable.h"
#include "model/protocols/shadowsocks.h"
#include "runtime/forms.h"
#include "runtime/node/api.h"
#include "store/nodes/reports.h"

namespace changes {
namespace {

using namespace std::chrono_literals;

constexpr auto pushPatience = 4s;

bool isInCore(const Inbound& inbound) {
  return !inbound.NodeID && inbound.Enable && IsServedByCore(inbound.Protocol);
}

bool isOnOwnServer(const Inbound& inbound) { return !inbound.NodeID && !IsServedByCore(inbound.Protocol); }

// Whether so many clients are switched that a call to the core for each would keep all other writes waiting
// for minutes.
bool isLeftToRebuild(const TrafficBatch::Edited& edited) {
  return isInCore(edited.Inbound) && edited.Settings &&
         IsCheaperToReplace(edited.Inbound.Protocol, edited.Settings->Root(),
                            edited.Enabled.size() + edited.Disabled.size());
}

// Which of several clients with one identity is let in, only the configuration knows.
Result<void> checkNotShared(const std::unordered_set<std::string>& namesakes, const std::string& email) {
  if (namesakes.contains(email)) return Fail("{} has its identity in common with another client", email);
  return {};
}

// Returns the calls that failed. A core that has stopped answering fails the remaining ones at once.
std::vector<Error> applyToCore(runtime::Runtime& core, const TrafficBatch& batch) {
  std::vector<Error> failures;
  const auto note = [&](const Result<void>& done) {
    if (!done) failures.push_back(done.error());
  };
  const auto noteRemoval = [&](const Result<void>& done) {
    if (!done && !core::IsMissingHandlerErr(done.error())) note(done);
  };
  for (const auto& [id, edited] : batch.Inbounds) {
    const Inbound& inbound = edited.Inbound;
    if (!isInCore(inbound) || isLeftToRebuild(edited)) continue;
    if (!edited.Settings || !edited.SwitchesClients()) continue;
    const auto namesakes = EmailsOfNamesakes(inbound.Protocol, *edited.Settings);
    const runtime::Accounts accounts(inbound, *edited.Settings);
    std::vector<core::AccountChange> changes;
    for (const Client& client : edited.Enabled)
      if (const auto free = checkNotShared(namesakes, client.Email); !free) note(free);
      else if (auto account = accounts.Of(client)) changes.push_back({.Next = std::move(account)});
    for (const std::string& email : edited.Disabled) {
      changes.push_back({.Gone = email});
      note(checkNotShared(namesakes, email));
    }
    const std::vector<Result<void>> done = core.ChangeAccounts(Context(), inbound, changes);
    for (std::size_t i = 0; i < changes.size(); ++i) changes[i].Next ? note(done[i]) : noteRemoval(done[i]);
  }
  for (const Inbound& inbound : batch.DisabledInbounds)
    if (isInCore(inbound)) noteRemoval(core.DelInbound(Context(), inbound));
  return failures;
}

// Returns the clients whose entries the batch has changed.
Result<std::vector<Client>> changedIn(const SettingsDocument& settings, const SettingsDocument& before) {
  std::vector<Client> changed;
  for (const json::value& entry : settings.Entries()) {
    const json::object* old = before.FindClient(EmailOf(entry));
    if (entry.is_object() && !(old && EqualJson(*old, entry)))
      changed.push_back(TRY(FromJson<Client>(entry.get_object())));
  }
  return changed;
}

// The node is dirty, so what isn't pushed now is synchronized later.
Result<void> pushToNode(db::Handle& handle, runtime::Router& router, const TrafficBatch::Edited& edited) {
  if (!edited.Settings) return {};
  const runtime::PushPlan plan = TRY(router.NodePushPlan(edited.Inbound));
  if (!plan.Target) return {};
  const SettingsDocument stored = TRY(SettingsDocument::Parse(edited.Settings->Base()));
  const std::vector<Client> changed = TRY(changedIn(*edited.Settings, stored));
  if (changed.size() > runtime::MostPushes) return {};
  const auto unclear = TRY(store::UnclearEmails(handle, *edited.Inbound.NodeID));
  if (std::ranges::any_of(changed, [&](const Client& client) { return unclear.contains(client.Email); }))
    return {};
  const Context patience = Context().WithTimeout(pushPatience);
  for (const Client& client : changed) {
    const json::object* before = stored.FindClient(client.Email);
    TRY(plan.Target->UpdateClient(patience, edited.Inbound, before ? TRY(FromJson<Client>(*before)) : client,
                                  client));
  }
  Inbound before = edited.Inbound;
  Inbound after = edited.Inbound;
  before.Settings.Text = edited.Settings->Base();
  after.Settings.Text = edited.Settings->Text();
  plan.Target->AdvancePushedInbound(before, after);
  return {};
}

}  // namespace

// Runs before the next write begins, so that the core sees the changes in the order of their commits.
void Charge::tellCore(const TrafficBatch& batch) {
  const auto overtake = [&](const Inbound& inbound) {
    const auto catchUp = [this, tag = inbound.Tag] {
      hooks_.CoreMayLack("the clients of inbound " + tag, Haste::Soon);
    };
    if (isInCore(inbound)) sources_.Locks.Overtake(inbound.Id, catchUp);
  };
  for (const auto& [id, edited] : batch.Inbounds) {
    if (edited.SwitchesClients()) overtake(edited.Inbound);
    if (isLeftToRebuild(edited)) hooks_.CoreMayLack("more clients than it takes one by one", Haste::AtOnce);
  }
  std::ranges::for_each(batch.DisabledInbounds, overtake);
  for (const Inbound& inbound : batch.ResumedInbounds)
    hooks_.CoreMayLack("inbound " + inbound.Tag, Haste::AtOnce);

  const auto core = sources_.Router.RuntimeFor(std::nullopt);
  const std::vector<Error> failures = core ? applyToCore(**core, batch) : std::vector{core.error()};
  if (failures.empty()) return;
  logger::Debug("traffic post-commit runtime apply failed: {} ({} in all)", failures[0].Text,
                failures.size());
  hooks_.CoreMayLack("clients whose limits were enforced", Haste::AtOnce);
}

void Charge::tellReaders(const TrafficBatch& batch) const {
  for (const auto& [id, edited] : batch.Inbounds) hooks_.InvalidateSubClients(id);
  const bool switchesInbounds = !batch.DisabledInbounds.empty() || !batch.ResumedInbounds.empty();
  if (switchesInbounds) hooks_.InvalidateSubData();
  if (batch.DisabledClients || switchesInbounds) hooks_.NotifyPages(Stale::InboundFields);
  if (batch.DisabledClients || !batch.Inbounds.empty()) hooks_.NotifyPages(Stale::Clients);
}

void Charge::tellProtocolServers(const TrafficBatch& batch) const {
  std::set<std::int64_t> ids;
  for (const auto& [id, edited] : batch.Inbounds)
    if (isOnOwnServer(edited.Inbound) && edited.SwitchesClients()) ids.insert(id);
  for (const auto* inbounds : {&batch.DisabledInbounds, &batch.ResumedInbounds})
    for (const Inbound& inbound : *inbounds)
      if (isOnOwnServer(inbound)) ids.insert(inbound.Id);
  for (const std::int64_t id : ids) sources_.Router.ApplyLocalServer(id);
  if (!batch.RenewedEmails.empty()) hooks_.ResetMtprotoQuotas(batch.RenewedEmails);
}

// Whoever has ended is cut off at once, and whoever has paid goes on. What else has changed reaches a node
// with its next synchronization.
void Charge::tellNodes(const TrafficBatch& batch) {
  InboundIds ids;
  for (const auto& [id, edited] : batch.Inbounds)
    if (edited.Inbound.NodeID && edited.SwitchesClients()) ids.push_back(id);
  if (ids.empty()) return;
  const auto push = [&](std::int64_t id) {
    return pushToNode(sources_.Database, sources_.Router, batch.Inbounds.at(id));
  };
  for (const Result<void>& pushed : OnInbounds(ids, push))
    if (!pushed) logger::Debug("traffic post-commit remote apply failed: {}", pushed.error().Text);
}

}  // namespace changes
