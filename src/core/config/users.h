// The users in a configuration: the clients of its inbounds, their accounts, and those whom rules name.
#pragma once

#include <functional>

#include "core/config/document.h"

namespace core {

// Returns the member of an inbound's settings that lists its clients: "clients" or "peers".
std::string_view UsersKey(const InboundConfig& inbound);

// Whether the inbound has accounts in place of clients, which log in with a name and a password.
bool HasAccounts(const InboundConfig& inbound);

// Returns a client's "email", or "" if it has none.
std::string EmailIn(std::string_view client);

// Calls `visit` with the name and the JSON of each client or account that has a name.
void VisitUsers(const InboundConfig& inbound,
                const std::function<void(const std::string& name, std::string_view user)>& visit);

// Returns the inbound's settings with its clients and accounts called as `nameOf` tells.
RawJson RenameUsers(const InboundConfig& inbound,
                    const std::function<std::string(const std::string& name)>& nameOf);

// Takes a client's reverse proxy away if its outbound would be called like one that the configuration has
// already: the core removes that one along with the client.
void DropTakenReverse(const Config& config, json::object& client);
void DropTakenReverses(const Config& config, InboundConfig& inbound);

// Returns the users whom the rules name, also those with "regexp:" in front.
std::vector<std::string> UsersInRules(const RawJson& routing);

// Returns the routing with what `next` returns in place of each text in this condition of the rules: "user"
// or "inboundTag".
RawJson RenameInRules(const RawJson& routing, std::string_view condition,
                      const std::function<std::vector<std::string>(const std::string& text)>& next);

}  // namespace core
