// The values of a client that several places repeat: its entries in all inbounds, and its traffic row.
#pragma once

#include "model/clients/client.h"
#include "model/traffic/client.h"

// Returns the fields of Client that have the same value in all its entries. The others name it and let it in.
std::span<const Field> SharedClientFields();

// The keys of the credentials that a client has in common on its inbounds. Only inbounds of Shadowsocks 2022
// have passwords of their own.
inline constexpr const char* SharedCredentials[] = {"id", "password", "auth"};

// Copies to a client's traffic row what that repeats: the email, quota, expiry and renewal, and whether the
// client is enabled.
void CopyLimits(const Client& client, ClientTraffic& row);
