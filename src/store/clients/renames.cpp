/*
 * Carries a client's counters, addresses and directory row over to a new email, or merges him into
 * the row that already has it. RenameClientRows first settles the traffic side, then the
 * directory, and each side checks for itself whether the new email is taken. The baselines of
 * groups are adjusted before the rows they concern are deleted or renamed.
 */
#include "store/clients/renames.h"

#include "db/handle.h"
#include "model/emails.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"

namespace store {
namespace {

// The table name can't be a bound value and becomes part of the statement, so it has to be a
// constant of the code.
Result<bool> hasRow(Write& write, const char* table, const std::string& email) {
  const auto rows = TRY(write.Query<int>(fmt::format("SELECT 1 FROM {} WHERE email = ?", table), email));
  return !rows.empty();
}

// The resets that nodes have yet to make, and what masters have counted.
Result<void> renameRowsOfOtherPanels(Write& write, const std::string& old, const std::string& email) {
  for (const auto& [table, panel] :
       {std::pair("node_pending_resets", "node_id"), {"client_global_traffics", "master_guid"}}) {
    // Clears the way for the update below, which would otherwise leave two rows for one panel and
    // email. If the new email has rows for nodes 1 and 2 and the old one for 2 and 3, the new
    // one's row for 2 goes, and it ends up with 1, 2 and 3.
    TRY(db::Send(write,
                 fmt::format("DELETE FROM {0} WHERE email = ? AND {1} IN "
                             "(SELECT {1} FROM {0} WHERE email = ?)",
                             table, panel),
                 email, old));
    TRY(db::Send(write, fmt::format("UPDATE {} SET email = ? WHERE email = ?", table), email, old));
  }
  return {};
}

}  // namespace

Result<void> RenameClientRows(Write& write, std::int64_t inboundId, const std::string& old,
                              const Client& client) {
  // If SamePerson accepts both spellings, a row found under the new one is no reason to merge, and
  // the renaming branch is taken.
  if (!SamePerson(old, client.Email) && TRY(hasRow(write, "client_traffics", client.Email))) {
    TRY(AdjustGroupBaselinesForKeptTraffic(write, {client}));
    TRY(DelUnusedClientStats(write, inboundId, {old}));
    TRY(UpdateClientStat(write, client.Email, client));
  } else {
    // With an unchanged email this just writes the limits, and the function ends at the check
    // below.
    TRY(UpdateClientStat(write, old, client));
    TRY(UpdateClientIPs(write, old, client.Email));
    if (old != client.Email) TRY(renameRowsOfOtherPanels(write, old, client.Email));
  }
  if (old == client.Email || TRY(hasRow(write, "clients", client.Email))) return {};
  // What is still counted under the old name, for its other inbounds, leaves the group with that name.
  TRY(AdjustGroupBaselinesForRemovedTraffic(write, {old}));
  return db::Send(write, "UPDATE clients SET email = ?, sub_id = ? WHERE email = ?", client.Email,
                  client.SubID, old);
}

}  // namespace store
