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

// Returns the inbound for this panel's core: with its fallbacks and those of its clients that are admitted.
Result<Inbound> BuildInboundForLocalRuntime(db::Handle& handle, const Inbound& inbound,
                                            Admitted clients = Admitted::Active);

// Makes the accounts of single clients, as Runtime::ChangeAccounts takes them. They are taken from the form
// of the whole inbound, so that a client gets the same one whichever way he comes to the core. The arguments
// must outlive it.
class Accounts {
 public:
  Accounts(const Inbound& inbound, const SettingsDocument& settings);

  // Returns nullopt, after a warning, for a client whom the core can't take: the inbound as a whole leaves
  // him out too.
  std::optional<json::object> Of(const Client& client) const;

 private:
  const Inbound& inbound_;
  const json::value stream_;
  json::object settings_;  // without the clients
};

}  // namespace runtime
