// Which values of a client are the same everywhere, and which are an inbound's own.
//
// Who a client is, what he may and until when is told in several places: in his entries in all inbounds, in
// the directory, and some of it in his traffic row. These values are shared, and every write that changes one
// changes it in all places. An inbound's own are his presence there, his flow and what concerns a tunnel,
// such as keys and addresses. In Shadowsocks 2022 his password is a key for that inbound alone, and its own
// too.
#pragma once

#include "model/clients/dates.h"
#include "model/clients/record.h"
#include "model/traffic/client.h"

enum class ClientValue {
  Shared,
  Own,
  Time,  // when the entry was made and changed
};

// Takes the key of a field of Client.
ClientValue KindOfValue(std::string_view key);

// What lets a client in, and is the same on all his inbounds. Only those of Shadowsocks 2022 have passwords
// of their own.
struct SharedCredential {
  std::string_view Key;  // in an entry
  std::string Client::*Value;
  std::string ClientRecord::*Stored;
};
inline constexpr SharedCredential SharedCredentials[] = {
    {"id", &Client::ID, &ClientRecord::UUID},
    {"password", &Client::Password, &ClientRecord::Password},
    {"auth", &Client::Auth, &ClientRecord::Auth},
    {"secret", &Client::Secret, &ClientRecord::Secret},
};

// Gives an entry the values that the client has under these keys.
void TakeValues(const Client& client, const std::vector<std::string>& keys, json::object& entry);

// Returns the client with the values that `other` has under these keys.
Client WithValues(Client client, const Client& other, const std::vector<std::string>& keys);

// Like WithValues, for all shared values.
Client WithSharedValues(Client client, const Client& other);

// Returns an entry with the shared values that the directory has. It keeps credentials that the directory
// lacks and, if the inbound has keys of its own, its password.
Client WithSharedValues(const Client& entry, const ClientRecord& row, bool hasOwnKeys);

// Returns the keys of the values that a form changes: those in which it differs from what was `read` for it.
// A value that it only repeats is no change, whatever has become of it since.
std::vector<std::string> ChangedValues(const Client& read, Client form);

// Like ChangedValues, for a form that a master sends: without those shared values of which the client has
// later ones.
std::vector<std::string> LaterValues(const Client& stored, const Client& sent);

// Gives the client the dates that he had `before`, and those of his values that have changed the dates that
// they bring along.
void DateChanges(const Client& before, Client& client, const ValueDates& given);

// Copies to a client's traffic row what that repeats: the email, quota, expiry and renewal, and whether the
// client is enabled.
void CopyLimits(const Client& client, ClientTraffic& row);
