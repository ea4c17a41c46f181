/*
 * Removes clients whose limits are used up for good, from one inbound or from all, and deletes
 * inbounds that are left without clients. The database changes are made in one write under the
 * client and inbound locks. The running servers are told only after that, from the two lists that
 * the write returns.
 */
#include "changes/inbounds/inbounds.h"
#include "model/emails.h"
#include "store/directory/together.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "store/traffic/limits.h"

namespace changes {

Result<void> Inbounds::DelDepletedClients(std::optional<std::int64_t> inboundId) {
  Depletion done;
  {
    // The lock on clients comes before the list of ids and the locks on inbounds, and all are
    // released at the end of this block, before the fallbacks of parents are applied.
    const auto turn = sources_.ClientLocks.LockAllClients();
    const auto ids = inboundId ? std::vector{*inboundId} : TRY(store::AllInboundIds(sources_.Database));
    const auto lock = sources_.Locks.LockInbounds(ids);
    done = TRY(sources_.Writer.Run([&](store::Write& write) { return takeOutDepleted(write, ids); }));
    if (done.Shortened.empty() && done.Deleted.empty()) return {};
    hooks_.InvalidateSubData();
    applySpread(done.Shortened);
    const auto local = sources_.Router.RuntimeFor(std::nullopt);
    // Only local inbounds are stopped here; for those of nodes, the write has marked the node
    // dirty. Without a local runtime, stop() asks for the core to be brought up to date instead.
    for (const Inbound& inbound : done.Deleted)
      if (!inbound.NodeID) stop(inbound, local ? local->get() : nullptr);
  }
  applyFallbacksOf(done.Parents);
  hooks_.CoreMayLack("the end of used-up clients", Haste::Soon);
  hooks_.NotifyPages(Stale::Inbounds);
  return {};
}

Result<Inbounds::Depletion> Inbounds::takeOutDepleted(store::Write& write,
                                                      const std::vector<std::int64_t>& ids) const {
  Depletion done;
  const auto emails = TRY(store::EmailsOverForGood(write, write.Present.Earliest));
  if (emails.empty()) return done;
  const auto people = FoldedEmails(emails);
  const auto leaves = [&](const json::object& client) {
    return people.contains(FoldedEmail(EmailOf(client)));
  };
  for (Inbound& inbound : TRY(store::GetInbounds(write, ids))) {
    SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
    // An inbound that loses nobody is left alone, even if it had no clients before.
    if (!settings.RemoveClients(leaves)) continue;
    if (settings.Entries().empty()) {
      TRY(erase(write, inbound, done.Parents));
      done.Deleted.push_back(std::move(inbound));
      continue;
    }
    TRY(store::SetInboundSettings(write, inbound.Id, settings.Text()));
    TRY(sources_.Tables.SyncInbound(write, inbound.Id, settings));
    TRY(store::MarkNodeDirty(write, inbound.NodeID));
    // The inbound in the list still has its settings text from before the removal; the shortened
    // text went only to the store.
    done.Shortened.push_back(std::move(inbound));
  }
  return done;
}

}  // namespace changes
