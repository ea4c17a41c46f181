// How changed settings of an inbound get into its row, together with those that others changed meanwhile.
#pragma once

#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Stores the settings, which were parsed from the inbound's before the write: when another write has changed
// the stored ones since, the edit is rebased onto them. Afterwards both arguments hold what is stored. An
// inbound that is gone is no failure here, but one of the sync that follows
// (store/directory/sync.h).
//
// After the write the caller drops what subscriptions have cached.
Result<void> CommitInboundClientSettings(Write& write, Inbound& inbound, SettingsDocument& settings);

// Takes out clients that the directory doesn't know, before any other join or leave. A failure is logged and
// leaves them in.
void CompactOrphans(db::Handle& handle, std::int64_t inboundId, SettingsDocument& settings);

// Gives VLESS clients the Vision flow that they lost while their inbound could not carry it. Answers whether
// any did.
bool RestoreVisionFlowForEligibleInbound(db::Handle& handle, const Inbound& inbound,
                                         SettingsDocument& settings);

}  // namespace store
