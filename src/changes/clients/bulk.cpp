/*
 * Switches many clients on or off, and describes the results of the bulk operations as JSON.
 * BulkSetEnable takes the clients' turn and gives a Selection two steps: one changes the entries
 * of an inbound, the other updates the clients' own rows within the write. The result is put
 * together from what the Selection holds afterwards.
 */
#include "changes/clients/bulk.h"

#include "changes/clients/selection.h"
#include "model/clients/dates.h"
#include "model/clients/emails_of.h"
#include "store/directory/rows.h"
#include "store/traffic/limits.h"

namespace changes {

// Apart from the hooks and the clock, the arguments are kept as references and must outlive this
// object.
BulkClients::BulkClients(db::Database& database, store::Writer& writer, InboundClients& inbounds,
                         ClientLocks& locks, store::ClientTombstones& tombstones,
                         const store::Settings& settings, Hooks hooks, Clock clock)
    : database_(database),
      writer_(writer),
      inbounds_(inbounds),
      locks_(locks),
      tombstones_(tombstones),
      settings_(settings),
      hooks_(std::move(hooks)),
      clock_(std::move(clock)) {}

Result<BulkSetEnableResult> BulkClients::BulkSetEnable(const Emails& emails, bool enable) {
  return ChangingClients(hooks_, [&]() -> Result<BulkSetEnableResult> {
    // Held until the lambda returns, so also while the result is put together.
    const auto turn = locks_.LockClients(emails);
    Selection selection(emails);
    const auto edit = [&](ClientsEdit& inbound,
                          const Selection::People& people) -> Result<Selection::People> {
      return ChangeEntries(inbound, people, [&](const std::string&, json::object& client) {
        // An entry that is already in the wanted state is left alone and gets no new decision
        // date.
        if (IsEnabled(client) == enable) return false;
        client["enable"] = enable;
        DateDecision(client, {"enable"}, inbound.Now);
        return true;
      });
    };
    const auto finish = [&](store::Write& write) -> Result<void> {
      const std::vector<ClientRecord> affected = selection.Affected();
      // With nobody affected the step succeeds and writes nothing.
      if (affected.empty()) return {};
      std::vector<store::ClientLimits> dates;
      // A date is written here only for a client whose stored state really changes and for whom
      // the selection has a date. When switching on, someone who is stored as on is passed over,
      // but he is still in the list for SetClientsEnabled below.
      for (const ClientRecord& client : affected)
        if (const UnixMs date = selection.DateWithoutEntry(client, write.Now);
            date && client.Enable != enable)
          dates.push_back({.Email = client.Email, .DecidedAt = date, .IsSwitched = true});
      TRY(store::SetClientLimits(write, dates));
      TRY(store::SetClientsEnabled(write, EmailsOf(affected), enable));
      // Only switching off is noted, and in the same write, so the note can't exist without the
      // change.
      return enable ? Result<void>() : store::NoteSwitchedOff(write, EmailsOf(affected));
    };
    TRY(selection.Change(turn, inbounds_, {.Edit = edit, .Finish = finish}));
    const Emails changed = EmailsOf(selection.Remaining());
    // Reached only if the change succeeded, as TRY returns before it otherwise.
    if (enable) hooks_.EnforceLimits();
    // After switching off, FindStillOff is asked about nobody, since being off is then what was
    // wanted.
    return BulkSetEnableResult{.Changed = std::ssize(changed),
                               .Skipped = selection.Skipped(),
                               .StillOff = FindStillOff(database_, enable ? changed : Emails(), clock_())};
  });
}

// The JSON of the results -----------------------------------------------------------------------------------

std::span<const Field> BulkAttachResult::Fields() {
  // The table must be static, because the returned span only points to it. The same holds for the
  // functions below.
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
  // Both lists are marked OmitEmpty, the count is not.
  static constexpr Field fields[] = {
      Key<&BulkAdjustResult::Adjusted>("adjusted"),
      Nested<&BulkAdjustResult::Skipped>("skipped")
          .Means("also those who got only a part of it, with an entry for each part that they didn't get")
          .OmitEmpty(),
      Nested<&BulkAdjustResult::StillOff>("stillOff").Means(StillOffClient::Meaning).OmitEmpty()};
  return fields;
}

std::span<const Field> BulkSetEnableResult::Fields() {
  static constexpr Field fields[] = {
      Key<&BulkSetEnableResult::Changed>("changed"),
      Nested<&BulkSetEnableResult::Skipped>("skipped").OmitEmpty(),
      Nested<&BulkSetEnableResult::StillOff>("stillOff").Means(StillOffClient::Meaning).OmitEmpty()};
  return fields;
}

std::span<const Field> BulkDeleteResult::Fields() {
  static constexpr Field fields[] = {Key<&BulkDeleteResult::Deleted>("deleted"),
                                     Nested<&BulkDeleteResult::Skipped>("skipped").OmitEmpty()};
  return fields;
}

std::span<const Field> BulkCreateResult::Fields() {
  // Of three clients in a request, one refused and one there already, this counts two.
  static constexpr Field fields[] = {Key<&BulkCreateResult::Created>("created").Means(
                                         "how many were not refused, those included who were there"),
                                     Nested<&BulkCreateResult::Skipped>("skipped").OmitEmpty(),
                                     Nested<&BulkCreateResult::Clients>("clients").OmitEmpty()};
  return fields;
}

}  // namespace changes
