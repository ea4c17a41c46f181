// The credentials of clients, which depend on the inbound's protocol: generating them, validating them, and
// writing a client into its entry.
#pragma once

#include "model/clients/client.h"

// Generates the credentials that the protocol needs and the client lacks. `domain` is the fake-TLS domain for
// an MTProto secret. Doesn't generate Shadowsocks 2022 keys (model/protocols/shadowsocks.h), nor the keys and
// addresses of tunnel clients (model/protocols/tunnel_clients.h).
void FillCredentials(std::string_view protocol, std::string_view domain, Client& client);

// What a client logs in with: his name to the server, if there is also a password.
struct Identity {
  std::string_view Key;  // in a client's entry
  std::string Client::*Value;
};

// Returns null if the protocol has no clients.
const Identity* LogsInWith(std::string_view protocol);

// Like LogsInWith, if a server tells its clients apart by it: no two clients of an inbound may have the same.
// Returns null if they are told apart by their emails.
const Identity* ToldApartBy(std::string_view protocol);

// Whether the clients of this protocol have a password.
bool NeedsPassword(std::string_view protocol);

// Returns the fake-TLS domain in an MTProto inbound's settings, or a default if they have none.
std::string FakeTlsDomain(const json::value& settings);

// Accepts an MTProto ad tag of 32 hex digits, or "" for none.
Result<void> CheckAdTag(std::string_view adTag);

// Validates a client that is added to an inbound: it needs an email and the credentials of the protocol.
Result<void> CheckCredentials(std::string_view protocol, const Client& client);

// Like CheckCredentials, for a client that is updated. Doesn't require a TUIC password or an MTProto secret,
// because earlier versions stored clients without them.
Result<void> CheckChangedCredentials(std::string_view protocol, const Client& client);

// Like CheckCredentials, for a client that arrives inside the settings of an inbound. Only Shadowsocks and
// TUIC clients need an email, and a tunnel client needs a public key.
Result<void> CheckBroughtCredentials(std::string_view protocol, const Client& client);

// Replaces all fields of the entry that Client knows with the client's values, and preserves the unknown
// ones. `settings` are those of the inbound.
Result<void> WriteClientEntry(std::string_view protocol, const json::value& settings, const Client& client,
                              json::object& entry);
