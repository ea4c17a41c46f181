// Secrets of MTProto clients: "ee", the key in 32 hex digits, and the domain that the connection pretends to
// go to, in hex.
#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

std::string GenerateFakeTLSSecret(std::string_view domain);

// These change the settings of an inbound and answer whether there was anything to change.
//
// Gives each client's secret its full form: its own domain or else that of the inbound, and a new key where
// it has none.
bool HealMtprotoClientSecrets(json::object& settings);
bool StripMtprotoInboundSecret(json::object& settings);
bool StripMtprotoInboundAdTag(json::object& settings);
