// The clients that an inbound brings along when it is stored as a whole.
#pragma once

#include "changes/inbounds/draft.h"
#include "store/writer.h"

namespace changes {

// Checks the clients of a new inbound and brings them into the form that is stored. Answers them.
Result<std::vector<Client>> PrepareNewClients(Draft& draft, UnixMs now);

// An inbound as it was before an edit.
struct Earlier {
  const std::string& Protocol;
  const SettingsDocument& Settings;
};

// Gives the draft the earlier clients in place of its own. Where it asks for other credentials they get what
// the directory knows of them, or else something new.
Result<void> KeepEarlierClients(db::Handle& handle, const Earlier& earlier, Draft& draft);

Result<void> CheckReplacedClients(const Earlier& earlier, const Draft& draft);

// After the inbound is stored, as its own ports count too.
Result<void> CheckAmneziaWGClients(store::Write& write, const Draft& draft, std::int64_t webPort);

}  // namespace changes
