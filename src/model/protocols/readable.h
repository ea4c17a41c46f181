// The ids, flows and keys that a core can read. One client with any other keeps the whole core from starting.
//
// Only what a request changes is judged, so that a client stored by an earlier version blocks no other edit.
// No error repeats a credential, because errors are logged.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "model/clients/client.h"
#include "model/inbounds/document.h"
#include "model/protocols/credentials.h"

// Validates the id, flow and keys that the protocol uses, unless they are empty or equal those of `before`.
// The protocol "" stands for a client without an inbound, of which all are validated.
Result<void> CheckReadable(std::string_view protocol, const Client& client, const Client& before = {});

// Like CheckReadable, for a client's entry or account.
Result<void> CheckReadable(std::string_view protocol, const json::object& entry);

// Who has which identity (see ToldApartBy) on one inbound. Of two clients with the same, a server
// gives one all the traffic, and may lock out both when that one is removed. Different spellings of a UUID or
// a key are the same identity.
class IdentityHolders {
 public:
  explicit IdentityHolders(std::string_view protocol);

  // Gives the identity to `email`, or fails if another client has it. Always succeeds for an empty identity,
  // and for protocols that tell their clients apart by their emails.
  Result<void> Claim(std::string_view identity, std::string_view email);

  // Like Claim, for a client's entry.
  Result<void> Claim(const json::value& entry);

  // Returns the emails of all whose identity somebody else has claimed, too.
  const std::unordered_set<std::string>& Namesakes() const& { return namesakes_; }
  const std::unordered_set<std::string>& Namesakes() const&& = delete;

 private:
  std::string protocol_;
  const Identity* toldApartBy_;
  std::unordered_map<std::string, std::string> emails_;  // by the identity's canonical form
  std::unordered_set<std::string> namesakes_;
};

// Returns what the client is told apart by on inbounds of the protocol, or "" if that is the email.
std::string_view IdentityOf(std::string_view protocol, const Client& client);

// Returns the emails of the inbound's clients who have their identity in common with another, as earlier
// versions allowed it.
std::unordered_set<std::string> EmailsOfNamesakes(std::string_view protocol,
                                                  const SettingsDocument& settings);

// Validates clients that are about to join an inbound's entries: CheckReadable, and that their
// identities are free.
Result<void> CheckJoiningClients(std::string_view protocol, const SettingsDocument& settings,
                                 std::span<const Client> clients);

// Like CheckJoiningClients, for a client that replaces the entry `before`.
Result<void> CheckReplacingClient(std::string_view protocol, const SettingsDocument& settings,
                                  const Client& client, const Client& before);

// Like CheckJoiningClients, for all clients of a new inbound.
Result<void> CheckListedClients(std::string_view protocol, std::span<const Client> clients);

// Validates the ids, flows and keys that differ in `earlier`, but not the identities: clients who share one
// may have been stored long ago.
Result<void> CheckChangedClients(std::string_view protocol, std::span<const Client> clients,
                                 std::span<const Client> earlier);
