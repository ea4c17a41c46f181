/*
 * Strips used-up clients from the stored inbounds in one write, then brings the pages, the runtime
 * and the routing rules in line with the result. remove() works inside the write and returns what
 * it shortened or deleted; the steps after it act on that list alone, so a failed write leaves
 * everything outside the store untouched. The lock on all clients is taken before the write and
 * held to the end.
 */
#include "changes/traffic/depleted.h"

#include "base/logging/logger.h"
#include "core/api/client.h"
#include "model/emails.h"
#include "store/inbounds/rows.h"
#include "store/nodes/marks.h"
#include "store/traffic/limits.h"
#include "store/traffic/rows.h"
#include "store/views/inbound_lists.h"

namespace changes {
namespace {

Result<void> deleteUnlistedRows(store::Write& write, std::vector<std::string> emails) {
  const auto listed = FoldedEmails(TRY(store::GetAllEmails(write)));
  std::erase_if(emails, [&](const std::string& email) { return listed.contains(FoldedEmail(email)); });
  return store::DelClientStats(write, emails);
}

}  // namespace

Result<void> DepletedClients::DelDepletedClients(std::optional<std::int64_t> inboundId) {
  const auto turn = sources_.ClientLocks.LockAllClients();
  const Removal removal =
      TRY(sources_.Writer.Run([&](store::Write& write) { return remove(write, inboundId); }));
  if (removal.Shortened.empty() && removal.Deleted.empty()) return {};
  for (const std::int64_t id : removal.Shortened) hooks_.InvalidateSubClients(id);
  for (const Inbound& inbound : removal.Deleted) forget(inbound);
  // A client that the charge had yet to disable is still in the core.
  hooks_.CoreMayLack("the end of used-up clients", Haste::Soon);
  hooks_.NotifyPages(Stale::Inbounds);
  return {};
}

Result<DepletedClients::Removal> DepletedClients::remove(store::Write& write,
                                                         std::optional<std::int64_t> inboundId) {
  Removal removal;
  // The division cuts the time to a whole thousand: 1700000012345 becomes 1700000012000.
  const auto emails = TRY(store::EmailsOverForGood(write, write.Present.Earliest / 1000 * 1000));
  if (emails.empty()) return removal;
  const auto people = FoldedEmails(emails);
  const auto leaves = [&](const json::object& entry) { return people.contains(FoldedEmail(EmailOf(entry))); };
  for (Inbound& inbound : TRY(store::FindInbounds(write, inboundId))) {
    const std::int64_t id = inbound.Id;
    SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
    // An inbound that lists none of these clients is skipped before its node is marked or its row
    // written.
    if (!settings.RemoveClients(leaves)) continue;
    TRY(store::MarkNodeDirty(write, inbound.NodeID));
    if (settings.Entries().empty()) {
      TRY(store::DeleteInbound(write, id));
      // Keeps the whole row, since forget() needs its node and tag once the store no longer has
      // it.
      removal.Deleted.push_back(std::move(inbound));
      continue;
    }
    TRY(store::SetInboundSettings(write, id, settings.Text()));
    TRY(sources_.Tables.SyncInbound(write, id, settings));
    removal.Shortened.push_back(id);
  }
  // With a single inbound, others may still list the same client, whose traffic row must then
  // survive. This has to follow the loop, which changes who is listed.
  TRY(inboundId ? deleteUnlistedRows(write, emails) : store::DelClientStats(write, emails));
  return removal;
}

void DepletedClients::forget(const Inbound& inbound) {
  hooks_.InvalidateSubData();
  const auto target = sources_.Router.RuntimeFor(inbound.NodeID);
  // Neither failure ends the function, so the routing rules are cleaned up even if the runtime
  // can't be reached. A handler that is already missing counts as deleted.
  if (!target)
    logger::Warning("DelDepletedClients: runtime lookup failed after commit: {}", target.error().Text);
  else if (const auto deleted = (*target)->DelInbound(Context(), inbound);
           !deleted && !core::IsMissingHandlerErr(deleted.error()))
    logger::Warning("DelDepletedClients: runtime cleanup failed after commit: {}", deleted.error().Text);
  if (inbound.Tag.empty()) return;
  if (const auto removed = sources_.Template.RemoveInboundTagReferences(inbound.Tag); !removed)
    logger::Warning("DelDepletedClients: routing cleanup failed after commit: {}", removed.error().Text);
}

}  // namespace changes
