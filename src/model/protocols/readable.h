// The ids, flows and keys that a core can read. One client with any other keeps the whole core from starting.
//
// Only what a request changes is judged, so that a client stored by an earlier version blocks no other edit.
// No error repeats a credential, because errors are logged.
#pragma once

#include <unordered_map>

#include "model/clients/client.h"
#include "model/inbounds/document.h"

// Validates the id, flow and keys that the protocol uses, unless they are empty or equal those of `before`.
// The protocol "" stands for a client without an inbound, of which all are validated.
Result<void> CheckReadable(std::string_view protocol, const Client& client, const Client& before = {});

// Like CheckReadable, for a client's entry or account.
Result<void> CheckReadable(std::string_view protocol, const json::object& entry);

// Whether the core tells the protocol's clients apart by their ids.
bool IdentifiesById(std::string_view protocol);

// Who has which id on one inbound. Of two clients with the same id, the core gives one all the traffic, and
// locks out both when that one is removed. Different spellings of a UUID are the same id.
class IdHolders {
 public:
  explicit IdHolders(std::string_view protocol) : protocol_(protocol) {}

  // Gives the id to `email`, or fails if another client has it. Always succeeds for an empty id, and unless
  // IdentifiesById.
  Result<void> Claim(std::string_view id, std::string_view email);

 private:
  std::string protocol_;
  std::unordered_map<std::string, std::string> emails_;  // by the id's canonical form
};

// Validates clients that are about to join an inbound's entries: CheckReadable, and that their ids are free.
Result<void> CheckJoiningClients(std::string_view protocol, const SettingsDocument& settings,
                                 std::span<const Client> clients);

// Like CheckJoiningClients, for a client that replaces the entry `before`.
Result<void> CheckReplacingClient(std::string_view protocol, const SettingsDocument& settings,
                                  const Client& client, const Client& before);

// Like CheckJoiningClients, for all clients of an inbound. `earlier` are those that it had before.
Result<void> CheckListedClients(std::string_view protocol, std::span<const Client> clients,
                                std::span<const Client> earlier);
