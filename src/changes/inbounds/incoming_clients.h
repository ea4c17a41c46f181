// Validates and prepares the clients in the settings of an inbound that is added or updated as a whole.
#pragma once

#include "changes/inbounds/draft.h"
#include "changes/sender.h"
#include "store/inbounds/ports.h"
#include "store/writer.h"

namespace changes {

// Validates the clients of a new inbound, normalizes their entries in the draft, and returns them. Those who
// come without a subscription id get one: the one that they have, if the panel knows them already.
Result<std::vector<Client>> PrepareNewClients(db::Handle& handle, Draft& draft, Sender sender, UnixMs now);

// Fails if the core can't read a client of a new inbound or tell two apart, and unless every enabled client
// of an AmneziaWG inbound has an address, and none has another's. Clients that a master sends aren't checked:
// it has stored them already, and one refusal would keep out all the others.
Result<void> CheckNewClients(const Draft& draft, const std::vector<Client>& clients);

// Replaces the values of clients whom the panel has already by the stored ones, as an inbound may bring old
// values. Only later values that a master sends are kept, and the caller spreads them to the client's other
// inbounds. `clients` are those of the draft, in their order.
Result<void> KeepKnownClients(db::Handle& handle, Draft& draft, Sender sender, std::vector<Client>& clients);

// An inbound as it was before an edit.
struct Earlier {
  const std::string& Protocol;
  const SettingsDocument& Settings;
};

// Replaces the draft's clients with the earlier ones. If the draft needs another kind of credentials, they
// are taken from the directory, or generated where it has none.
Result<void> KeepEarlierClients(db::Handle& handle, const Earlier& earlier, Draft& draft);

// Validates the clients of an updated inbound, and normalizes their addresses in the draft.
Result<void> CheckReplacedClients(const Earlier& earlier, Draft& draft);

// Validates the ids, flows and keys that a master's update changes, but not whether two clients have the
// same.
Result<void> CheckSentClients(const Earlier& earlier, const Draft& draft);

// Gives the clients' other inbounds what a master has changed of them. Call it when the draft is stored,
// whose entries were `before`. Returns the other inbounds that have changed.
Result<std::vector<Inbound>> SpreadSentValues(store::Write& write, const SettingsDocument& before,
                                              const Draft& draft);

// Validates the clients of an AmneziaWG inbound, including conflicts of their forwarded ports. Call it after
// the inbound is saved, so that its own ports count too. Does nothing for other protocols. For
// `kernelModeLacks`, see ValidateAmneziaWGClientWrite.
Result<void> CheckAmneziaWGClients(store::Write& write, const Draft& draft, const store::BuiltInPorts& ports,
                                   const std::vector<std::string>& kernelModeLacks);

}  // namespace changes
