// What clients prove themselves with, by the protocol of their inbound.
#pragma once

#include "model/clients/client.h"

// Draws what a client lacks. The connections of an MTProto client pretend to go to the domain. A Shadowsocks
// 2022 inbound needs a key of its own length besides (model/protocols/shadowsocks.h), a tunnel keys
// and addresses (model/protocols/tunnel_clients.h).
void FillCredentials(std::string_view protocol, std::string_view domain, Client& client);

// The domain of an MTProto inbound's settings, or a usual one.
std::string FakeTlsDomain(const json::value& settings);

Result<void> CheckAdTag(std::string_view adTag);  // of an MTProto client, "" for none

// What every new client of an inbound must have.
Result<void> CheckCredentials(std::string_view protocol, const Client& client);

// What a changed one must have. Earlier versions let in clients without the rest.
Result<void> CheckChangedCredentials(std::string_view protocol, const Client& client);

// What one must have that comes with its inbound. It may lack an email where it is known by something else.
Result<void> CheckBroughtCredentials(std::string_view protocol, const Client& client);

// A client as an object in the settings of an inbound, where it may have members that nobody here knows.
// Lets the entry say what the client says, and nothing else about what clients have. Its other members stay.
// `settings` are those of the inbound.
Result<void> WriteClientEntry(std::string_view protocol, const json::value& settings, const Client& client,
                              json::object& entry);
