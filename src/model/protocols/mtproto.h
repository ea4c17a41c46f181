// The secrets of MTProto clients. A secret is "ee", a key of 32 hex digits, and the hex-encoded fake-TLS
// domain, to which the connection pretends to go.
#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// Returns a secret with a random key.
std::string GenerateFakeTLSSecret(std::string_view domain);

// Rewrites each client's secret in the full form, with the inbound's domain if it has no domain and a new key
// if it has no valid key. A secret for which there is no domain at all is left alone. Returns whether any
// changed.
bool HealMtprotoClientSecrets(json::object& settings);

// Removes the inbound's own "secret", as secrets belong to clients. Returns whether there was one.
bool StripMtprotoInboundSecret(json::object& settings);

// Removes the inbound's own "adTag", as ad tags belong to clients. Returns whether there was one.
bool StripMtprotoInboundAdTag(json::object& settings);
