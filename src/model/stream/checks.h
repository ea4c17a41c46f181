// Validates and normalizes an inbound's stream settings before they are stored. See also
// model/stream/rules.h.
#pragma once

#include "base/json/json.h"

// Replaces legacy and alternative names and forms with those that the panel uses, and tells the public key.
// Returns whether anything changed.
bool NormalizeStreamSettings(json::value& stream);

// REALITY's public key follows from the private one, whatever was typed beside it. Returns whether it was
// another.
bool TellPublicKey(json::object& stream);

// Rejects masks and XDRIVE settings that the core refuses or that would crash it.
Result<void> ValidateStreamSettings(const json::value& stream);

// Fails if the stream uses TLS and lacks a certificate or its key. Doesn't check that the named files exist.
// Malformed JSON fails too, since it might have asked for TLS.
Result<void> ValidateInboundTLSCertificates(std::string_view stream);
