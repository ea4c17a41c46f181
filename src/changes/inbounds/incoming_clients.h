// The clients that an inbound brings along when it is stored as a whole.
#pragma once

#include "changes/inbounds/draft.h"
#include "store/writer.h"

namespace changes {

// Checks the clients of a new inbound and brings them into the form that is stored.
Result<void> PrepareNewClients(Draft& draft, UnixMs now);

// The same for those of an inbound that takes the place of another.
Result<void> CheckReplacedClients(const Draft& draft, const Inbound& old, const SettingsDocument& before);
void KeepTimestamps(SettingsDocument& settings, const SettingsDocument& before, UnixMs now);

// Gives clients that stay over a change of the protocol what the new one asks for: what the directory knows
// of them, or else something new.
Result<void> FitToProtocol(db::Handle& handle, Draft& draft);

// After the inbound is stored, as its own ports count too.
Result<void> CheckForwardedPorts(store::Write& write, const Draft& draft, std::int64_t webPort);

}  // namespace changes
