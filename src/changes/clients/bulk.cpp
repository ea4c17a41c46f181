#include "changes/clients/bulk.h"

#include "changes/clients/fanout.h"
#include "changes/clients/selection.h"
#include "store/clients/deletion.h"
#include "store/directory/entries.h"
#include "store/directory/rows.h"
#include "store/traffic/limits.h"

namespace changes {

BulkClients::BulkClients(db::Database& database, store::Writer& writer, InboundClients& inbounds,
                         ClientLocks& locks, store::ClientTombstones& tombstones, Hooks hooks, Clock clock)
    : database_(database),
      writer_(writer),
      inbounds_(inbounds),
      locks_(locks),
      tombstones_(tombstones),
      hooks_(std::move(hooks)),
      clock_(std::move(clock)) {}

Result<BulkSetEnableResult> BulkClients::BulkSetEnable(const Emails& emails, bool enable) {
  return BulkSetEnable(locks_.LockClients(emails), emails, enable);
}

Result<BulkSetEnableResult> BulkClients::BulkSetEnable(const ClientLocks::Turn&, const Emails& emails,
                                                       bool enable, const store::Writer::Work& last) {
  return ChangingClients(hooks_, [&]() -> Result<BulkSetEnableResult> {
    Selection selection = TRY(Selection::Of(database_, emails));
    const auto onInbound = [&](ClientsEdit&) -> Selection::Change {
      return [enable, now = clock_()](const std::string&, json::object& client) {
        if (IsEnabled(client) == enable) return false;
        client["enable"] = enable;
        client["updated_at"] = now;
        return true;
      };
    };
    const auto finish = [&](store::Write& write) -> Result<void> {
      if (const Emails affected = EmailsOf(selection.Affected()); !affected.empty())
        TRY(store::SetClientsEnabled(write, affected, enable));
      return last ? last(write) : Result<void>();
    };
    TRY(selection.ChangeOnInbounds(database_, inbounds_, selection.Clients(), onInbound, finish));
    return BulkSetEnableResult{.Changed = std::ssize(selection.Remaining()), .Skipped = selection.Skipped()};
  });
}

Result<BulkDeleteResult> BulkClients::BulkDelete(const Emails& emails, bool keepsTraffic) {
  return bulkDelete(locks_.LockClients(emails), emails, keepsTraffic);
}

Result<BulkDeleteResult> BulkClients::bulkDelete(const ClientLocks::Turn&, const Emails& emails,
                                                 bool keepsTraffic) {
  return ChangingClients(hooks_, [&]() -> Result<BulkDeleteResult> {
    Selection selection = TRY(Selection::Of(database_, emails));
    const Emails found = EmailsOf(selection.Clients());
    tombstones_.Add(found);
    // The traffic rows stay until the directory rows go, in case the deletion gets no further.
    const auto leave = [&](std::int64_t id, const Emails& named) {
      return inbounds_.DelInboundClients(id, named, {.KeepsTraffic = true, .DeletesClients = true});
    };
    const auto deleted = [&]() -> Result<std::int64_t> {
      TRY(selection.OnTheirInbounds(database_, leave));
      const std::vector<ClientRecord> leaving = selection.Remaining();
      if (!leaving.empty())
        TRY(Partly(writer_.Run([&](store::Write& write) {
          return store::DeleteClientRecords(
              write, leaving, keepsTraffic ? store::TrafficData::Kept : store::TrafficData::Deleted);
        })));
      return std::ssize(leaving);
    }();
    Emails staying = found;
    if (deleted)
      std::erase_if(staying, [&](const std::string& email) { return !selection.IsLeftOut(email); });
    tombstones_.Withdraw(staying);
    return BulkDeleteResult{.Deleted = TRY(deleted), .Skipped = selection.Skipped()};
  });
}

// Asks again under the locks: the operation that it waited for may have given a client more time or traffic.
Result<BulkDeleteResult> BulkClients::deleteFound(const std::function<Result<Emails>()>& find) {
  const Emails first = TRY(find());
  if (first.empty()) return BulkDeleteResult();
  const auto turn = locks_.LockClients(first);
  const std::unordered_set<std::string> locked(first.begin(), first.end());
  Emails emails = TRY(find());
  std::erase_if(emails, [&](const std::string& email) { return !locked.contains(email); });
  return bulkDelete(turn, emails, false);
}

Result<BulkDeleteResult> BulkClients::DelAllClients(std::int64_t inboundId) {
  BulkDeleteResult result = TRY(deleteFound([&] { return store::EmailsByInbound(database_, inboundId); }));
  if (result.Deleted || !result.Skipped.empty()) hooks_.NotifyPages(Stale::Inbounds);
  return result;
}

Result<std::int64_t> BulkClients::DelDepleted() {
  const auto find = [&] {
    return writer_.Run(
        [](store::Write& write) { return store::EmailsOverForGood(write, write.Present.Earliest); });
  };
  return TRY(deleteFound(find)).Deleted;
}

// Their JSON ----------------------------------------------------------------------------------------------

std::span<const Field> SkippedClient::Fields() {
  static constexpr Field fields[] = {Key<&SkippedClient::Email>("email"),
                                     Key<&SkippedClient::Reason>("reason")};
  return fields;
}

std::span<const Field> BulkAttachResult::Fields() {
  static constexpr Field fields[] = {Key<&BulkAttachResult::Attached>("attached"),
                                     Key<&BulkAttachResult::Skipped>("skipped"),
                                     Key<&BulkAttachResult::Errors>("errors")};
  return fields;
}

std::span<const Field> BulkDetachResult::Fields() {
  static constexpr Field fields[] = {Key<&BulkDetachResult::Detached>("detached"),
                                     Key<&BulkDetachResult::Skipped>("skipped"),
                                     Key<&BulkDetachResult::Errors>("errors")};
  return fields;
}

std::span<const Field> BulkAdjustResult::Fields() {
  static constexpr Field fields[] = {Key<&BulkAdjustResult::Adjusted>("adjusted"),
                                     Nested<&BulkAdjustResult::Skipped>("skipped").OmitEmpty()};
  return fields;
}

std::span<const Field> BulkSetEnableResult::Fields() {
  static constexpr Field fields[] = {Key<&BulkSetEnableResult::Changed>("changed"),
                                     Nested<&BulkSetEnableResult::Skipped>("skipped").OmitEmpty()};
  return fields;
}

std::span<const Field> BulkDeleteResult::Fields() {
  static constexpr Field fields[] = {Key<&BulkDeleteResult::Deleted>("deleted"),
                                     Nested<&BulkDeleteResult::Skipped>("skipped").OmitEmpty()};
  return fields;
}

std::span<const Field> BulkCreateResult::Fields() {
  static constexpr Field fields[] = {Key<&BulkCreateResult::Created>("created"),
                                     Nested<&BulkCreateResult::Skipped>("skipped").OmitEmpty()};
  return fields;
}

}  // namespace changes
