// Builds the copies of a stored inbound or client that are handed to a runtime. The database is only read.
#pragma once

#include "db/handle.h"
#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"

namespace runtime {

// Returns the inbound as it is pushed to a node: its fallbacks, which have a table of their own, are merged
// into its settings.
Result<Inbound> BuildInboundForNodePush(db::Handle& handle, const Inbound& inbound);

enum class Admitted {
  Active,  // clients that are neither disabled nor depleted
  Enabled,  // clients whose entries are enabled, even if their traffic rows aren't
};

// Returns the inbound for this panel's core: with its fallbacks and those of its clients that are admitted,
// and without flows that it doesn't support.
Result<Inbound> BuildInboundForLocalRuntime(db::Handle& handle, const Inbound& inbound,
                                            Admitted clients = Admitted::Active);

// Returns a client of the inbound as Runtime::AddUser takes it.
json::object AccountOf(const Inbound& inbound, const SettingsDocument& settings, const Client& client);

}  // namespace runtime
