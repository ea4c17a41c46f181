// Stores the edited settings of an inbound without losing concurrent edits, and repairs their entries from
// the directory.
#pragma once

#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Returns whether the inbound still has exactly these settings, and locks its row if it does. Cheaper than
// GetInboundForUpdate, because it doesn't copy the settings, which may be megabytes.
Result<bool> HasSettings(Write& write, std::int64_t inboundId, const std::string& settings);

// Stores `settings`, which were parsed from the inbound and edited before the write began. If another write
// has changed the stored settings since, the edit is rebased onto them. Afterwards `inbound` and `settings`
// hold what is stored. An inbound that no longer exists is not an error here, but for
// ClientTables::SyncInbound it is.
//
// After the write, the caller must invalidate the cached subscriptions.
Result<void> CommitInboundClientSettings(Write& write, Inbound& inbound, SettingsDocument& settings);

// Removes the entries that have no row in the directory. Call it before adding or removing entries. A failure
// is logged and leaves the settings unchanged.
void CompactOrphans(db::Handle& handle, std::int64_t inboundId, SettingsDocument& settings);

// If the inbound supports the Vision flow, gives it back to entries that have no flow although Vision is
// their client's effective flow. Returns whether any entry changed.
bool RestoreVisionFlowForEligibleInbound(db::Handle& handle, const Inbound& inbound,
                                         SettingsDocument& settings);

}  // namespace store
