#include "changes/clients/resets.h"

#include "base/text/text.h"
#include "model/emails.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "store/traffic/lifecycle.h"
#include "store/traffic/resets.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

using Emails = std::vector<std::string>;

constexpr ErrorKind OthersNow;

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

// The nodes and the MTProto servers hear of the reset before clients who had used up their quota go on.
Result<void> resetElsewhere(store::Write& write, const Hooks& hooks, const Emails& emails,
                            std::optional<UnixMs> dueAt = {}) {
  const auto nodeIds = TRY(store::QueueNodeResets(write, emails, dueAt));
  write.AfterCommit([&hooks, emails, nodeIds] {
    hooks.ResetMtprotoQuotas(emails);
    hooks.DeliverNodeResets(nodeIds);
  });
  return {};
}

}  // namespace

ClientResets::ClientResets(db::Database& database, store::Writer& writer, ClientLocks& locks, Hooks hooks)
    : database_(database), writer_(writer), locks_(locks), hooks_(std::move(hooks)) {}

Result<void> ClientResets::ResetTrafficByEmail(const std::string& email) {
  if (email.empty()) return Fail("client email is required\n");
  return change({email}, [&](store::Write& write) -> Result<void> {
    const ClientRecord client = TRY(store::GetRecordByEmail(write, email));
    const auto inboundIds = TRY(store::GetInboundIdsForRecord(write, client.Id));
    const std::int64_t rows = TRY(store::ResetClientTraffics(write, {email}));
    if (!rows && !inboundIds.empty()) return Fail("client {} has no traffic", Quoted(email));
    TRY(stampInbounds(write, inboundIds));
    return resetElsewhere(write, hooks_, {email});
  });
}

Result<std::int64_t> ClientResets::BulkResetTraffic(const Emails& emails, std::optional<UnixMs> dueAt) {
  const Emails names = TrimmedUniqueEmails(emails);
  if (names.empty()) return 0;
  std::int64_t rows = 0;
  TRY(change(names, [&](store::Write& write) -> Result<void> {
    TRY(resetElsewhere(write, hooks_, names, dueAt));
    rows = TRY(store::ResetClientTraffics(write, names));
    return stampInbounds(write, TRY(inboundsOf(write, names)));
  }));
  return rows;
}

// Locking all clients would be simpler, but then a long operation on others would hold up every change.
Result<void> ClientResets::ResetAllClientTraffics(std::optional<std::int64_t> inboundId,
                                                  std::optional<UnixMs> dueAt) {
  const auto find = [&](db::Handle& handle) {
    return inboundId ? store::AttachedEmails(handle, *inboundId) : store::EmailsWithTraffic(handle);
  };
  while (true) {
    const Emails emails = TRY(find(database_));
    if (emails.empty()) return {};
    const auto done = change(emails, [&](store::Write& write) -> Result<void> {
      // The operation that it waited for may have renamed one.
      if (TRY(find(write)) != emails) return FailAs(OthersNow, "other clients have traffic now");
      TRY(store::ResetClientTraffics(write, emails));
      TRY(resetElsewhere(write, hooks_, emails, dueAt));
      const UnixMs moment = write.Now / 1000 * 1000;
      return inboundId ? store::StampTrafficReset(write, {*inboundId}, moment)
                       : store::StampTrafficResetOfAll(write, moment);
    });
    if (done || !done.error().Is(OthersNow)) return done;
  }
}

Result<void> ClientResets::ResetAllTraffics() {
  hooks_.BookTraffic();
  return finish(writer_.Run([&](store::Write& write) -> Result<bool> {
    const bool isAnyOff = TRY(store::HasEndedClients(write));
    const auto nodeIds = TRY(store::QueueAllNodeResets(write));
    write.AfterCommit([this, nodeIds] {
      hooks_.ResetAllMtprotoQuotas();
      hooks_.DeliverNodeResets(nodeIds);
    });
    TRY(store::ResetAllClientTraffics(write));
    return isAnyOff;
  }));
}

Result<void> ClientResets::UpdateClientTrafficByEmail(const std::string& email,
                                                      std::optional<std::int64_t> up,
                                                      std::optional<std::int64_t> down) {
  const auto update = [&](store::Write& write) -> Result<void> {
    TRY(store::UpdateClientTrafficByEmail(write, email, up, down));
    return resetElsewhere(write, hooks_, {email});  // the others know only their own counts
  };
  return Wrap(change({email}, update), "Error updating ClientTraffic with email {}", email);
}

// Changes the counters of these clients in one write.
Result<void> ClientResets::change(const Emails& emails, const store::Writer::Work& work) {
  hooks_.BookTraffic();
  return finish([&] {
    const auto turn = locks_.LockClients(emails);
    return writer_.Run([&](store::Write& write) -> Result<bool> {
      const bool isAnyOff = TRY(store::HasEndedClients(write, emails));
      TRY(work(write));
      return isAnyOff;
    });
  }());
}

// Takes whether the charge had switched off any of the clients: they may go on now.
Result<void> ClientResets::finish(const Result<bool>& done) {
  if (!done) return tl::unexpected(done.error());
  if (*done) hooks_.EnforceLimits();
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

}  // namespace changes
