#include "changes/clients/resets.h"

#include "base/logger.h"
#include "base/text.h"
#include "model/emails.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"
#include "store/nodes/marks.h"
#include "store/traffic/lifecycle.h"
#include "store/traffic/resets.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

using Emails = std::vector<std::string>;

constexpr ErrorKind Overtaken;

// An inbound that refuses its clients does so every time, and must not prevent the reset.
constexpr int mostAttempts = 4;

// Records the reset in the clients' inbounds, and has their nodes take it over.
Result<void> stampInbounds(store::Write& write, const InboundIds& inboundIds) {
  for (const auto& [id, place] : TRY(store::FindInboundPlaces(write, inboundIds)))
    TRY(store::MarkNodeDirty(write, place.NodeID));
  return store::StampTrafficReset(write, inboundIds, write.Now);
}

Result<InboundIds> inboundsOf(db::Handle& handle, const Emails& emails) {
  InboundIds ids;
  for (const store::Attachment& attachment : TRY(store::AttachmentsOf(handle, emails)))
    ids.push_back(attachment.InboundId);
  return EachOnce(ids);
}

// The nodes and the MTProto servers hear of the reset before the clients are admitted again.
Result<void> resetElsewhere(store::Write& write, const Hooks& hooks, const Emails& emails) {
  const auto nodeIds = TRY(store::QueueNodeResets(write, emails));
  write.AfterCommit([&hooks, emails, nodeIds] {
    hooks.ResetMtprotoQuotas(emails);
    hooks.DeliverNodeResets(nodeIds);
  });
  return {};
}

}  // namespace

ClientResets::ClientResets(db::Database& database, store::Writer& writer, InboundClients& inbounds,
                           BulkClients& bulk, ClientLocks& locks, Hooks hooks)
    : database_(database),
      writer_(writer),
      inbounds_(inbounds),
      bulk_(bulk),
      locks_(locks),
      hooks_(std::move(hooks)) {}

Result<void> ClientResets::ResetTrafficByEmail(const std::string& email) {
  if (email.empty()) return Fail("client email is required\n");
  const auto turn = locks_.LockClients({email});
  const ClientRecord client = TRY(store::GetRecordByEmail(database_, email));
  const auto inboundIds = TRY(store::GetInboundIdsForRecord(database_, client.Id));
  bool wasOff = false;
  const auto reset = [&](store::Write& write) -> Result<void> {
    wasOff = !TRY(store::TrafficDisabledEmails(write, {email})).empty();
    const std::int64_t rows = TRY(store::ResetClientTraffics(write, {email}));
    if (!rows && !inboundIds.empty()) return Fail("client {} has no traffic", Quoted(email));
    TRY(stampInbounds(write, inboundIds));
    return resetElsewhere(write, hooks_, {email});
  };
  const auto find = [&](db::Handle& handle) { return store::QuotaDisabledEmails(handle, {email}); };
  TRY(resetAndEnable(turn, find, "auto-enable client during traffic reset", reset));
  if (wasOff && client.Enable)
    for (const std::int64_t id : inboundIds) inbounds_.Readmit(id, email);
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

Result<std::int64_t> ClientResets::BulkResetTraffic(const Emails& emails) {
  const Emails names = TrimmedUniqueEmails(emails);
  if (names.empty()) return 0;
  const auto turn = locks_.LockClients(names);
  std::int64_t rows = 0;
  const auto reset = [&](store::Write& write) -> Result<void> {
    TRY(resetElsewhere(write, hooks_, names));
    rows = TRY(store::ResetClientTraffics(write, names));
    return stampInbounds(write, TRY(inboundsOf(write, names)));
  };
  const auto find = [&](db::Handle& handle) { return store::QuotaDisabledEmails(handle, names); };
  TRY(resetAndEnable(turn, find, "auto-enable client during bulk traffic reset", reset));
  hooks_.CoreMayLack("clients whose traffic was reset", Haste::Soon);
  hooks_.NotifyPages(Stale::Clients);
  return rows;
}

// Locking all clients would be simpler, but then a long operation on others would hold up every change.
Result<void> ClientResets::ResetAllClientTraffics(std::optional<std::int64_t> inboundId) {
  const auto find = [&] {
    return inboundId ? store::AttachedEmails(database_, *inboundId) : store::EmailsWithTraffic(database_);
  };
  while (true) {
    const Emails emails = TRY(find());
    if (emails.empty()) return {};
    const auto turn = locks_.LockClients(emails);
    // The operation that it waited for may have renamed one.
    if (TRY(find()) == emails) return resetFound(turn, emails, inboundId);
  }
}

Result<void> ClientResets::resetFound(const ClientLocks::Turn& turn, const Emails& emails,
                                      std::optional<std::int64_t> inboundId) {
  const auto reset = [&](store::Write& write) -> Result<void> {
    TRY(store::ResetClientTraffics(write, emails));
    TRY(resetElsewhere(write, hooks_, emails));
    const UnixMs moment = write.Now / 1000 * 1000;
    return inboundId ? store::StampTrafficReset(write, {*inboundId}, moment)
                     : store::StampTrafficResetOfAll(write, moment);
  };
  const auto find = [&](db::Handle& handle) { return store::QuotaDisabledEmails(handle, emails); };
  TRY(resetAndEnable(turn, find, "re-enable depleted clients after resetting inbound traffic", reset));
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

Result<void> ClientResets::ResetAllTraffics() {
  const auto turn = locks_.LockAllClients();
  std::int64_t rows = 0;
  const auto reset = [&](store::Write& write) -> Result<void> {
    const auto nodeIds = TRY(store::QueueAllNodeResets(write));
    write.AfterCommit([this, nodeIds] {
      hooks_.ResetAllMtprotoQuotas();
      hooks_.DeliverNodeResets(nodeIds);
    });
    rows = TRY(store::ResetAllClientTraffics(write));
    return {};
  };
  const auto find = [](db::Handle& handle) { return store::QuotaDisabledEmails(handle); };
  TRY(resetAndEnable(turn, find, "re-enable depleted clients after resetting all traffic", reset));
  if (rows > 0) hooks_.CoreMayLack("clients whose traffic was reset", Haste::Soon);
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

Result<void> ClientResets::UpdateClientTrafficByEmail(const std::string& email, std::int64_t up,
                                                      std::int64_t down) {
  const auto updated = writer_.Run(
      [&](store::Write& write) { return store::UpdateClientTrafficByEmail(write, email, up, down); });
  if (!updated) return Wrap(updated.error(), "Error updating ClientTraffic with email {}", email);
  hooks_.ResetMtprotoQuotas({email});  // the proxies know only their own count; the charge knows this one
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

// Enables the clients that `find` returns, and runs `reset` in the same write: once their counters are zero,
// nothing tells any more why they were disabled. Starts again if the charge has disabled a client
// meanwhile, or if its inbound was deleted.
Result<void> ClientResets::resetAndEnable(const ClientLocks::Turn& turn, const FindDisabled& find,
                                          const char* action, const store::Writer::Work& reset) {
  Emails left;  // still disabled in the write
  int attempts = 0;
  const auto last = [&](store::Write& write) -> Result<void> {
    left = TRY(find(write));
    if (!left.empty() && attempts < mostAttempts) return FailAs(Overtaken, "clients are still disabled");
    return reset(write);
  };
  const auto attempt = [&]() -> Result<void> {
    ++attempts;
    const Emails disabled = TRY(find(database_));
    if (disabled.empty()) return writer_.Run(last);
    TRY(bulk_.BulkSetEnable(turn, disabled, true, last));
    return {};
  };
  Result<void> done = attempt();
  while (!done && done.error().Is(Overtaken)) done = attempt();
  TRY(done);
  enableAgain(turn, left, action);
  return {};
}

// The reset is already committed, so a failure is only logged.
void ClientResets::enableAgain(const ClientLocks::Turn& turn, const Emails& emails, const char* action) {
  if (emails.empty()) return;
  const auto enabled = bulk_.BulkSetEnable(turn, emails, true);
  if (!enabled) return logger::Warning("Failed to {}: {}", action, enabled.error().Text);
  if (enabled->Skipped.empty()) return;
  const SkippedClient& first = enabled->Skipped.front();
  logger::Warning("Failed to {}: {} of {} stay off, such as {}: {}", action, enabled->Skipped.size(),
                  emails.size(), first.Email, first.Reason);
}

}  // namespace changes
