// Stream settings that somebody wants an inbound to have. See also model/stream/rules.h.
#pragma once

#include "base/json.h"

// Replaces earlier names and forms by the present ones; answers whether there were any.
bool NormalizeStreamSettings(json::value& stream);

// What the core refuses, or can't serve without a crash.
Result<void> ValidateStreamSettings(const json::value& stream);

// TLS needs a certificate with its key. Whether the named files exist is not looked at. A text that
// doesn't read may have asked for TLS, and fails as well.
Result<void> ValidateInboundTLSCertificates(std::string_view stream);
