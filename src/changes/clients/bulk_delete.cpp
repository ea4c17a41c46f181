#include "changes/clients/bulk.h"
#include "store/clients/deletion.h"
#include "store/directory/attachments.h"
#include "store/traffic/limits.h"

namespace changes {

Result<BulkDeleteResult> BulkClients::BulkDelete(const Emails& emails, bool keepsTraffic) {
  return bulkDelete(locks_.LockClients(emails), emails, keepsTraffic);
}

Result<BulkDeleteResult> BulkClients::bulkDelete(const ClientLocks::Turn& turn, const Emails& emails,
                                                 bool keepsTraffic) {
  return ChangingClients(hooks_, [&]() -> Result<BulkDeleteResult> {
    Selection selection(emails);
    const auto edit = [](ClientsEdit& inbound, const Selection::People& people) -> Result<Selection::People> {
      inbound.DeletesClients = true;
      TRY(RemoveClients(inbound, {people.begin(), people.end()}));
      return people;
    };
    const auto finish = [&](store::Write& write) -> Result<void> {
      const std::vector<ClientRecord> leaving = selection.Remaining();
      if (leaving.empty()) return {};
      write.OnCommit([this, leaving] { tombstones_.Add(leaving); });
      return store::DeleteClientRecords(
          write, leaving, keepsTraffic ? store::TrafficData::Kept : store::TrafficData::Deleted);
    };
    TRY(selection.Change(turn, inbounds_, {.Edit = edit, .Finish = finish}));
    return BulkDeleteResult{.Deleted = std::ssize(selection.Remaining()), .Skipped = selection.Skipped()};
  });
}

// Deletes the clients whom `find` returns before they are locked and still afterwards: an operation that held
// the locks may have given one of them more time or traffic.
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

}  // namespace changes
