// What may be told to clients about an inbound's stream.
#pragma once

#include "base/json/json.h"

namespace subscription {

// Returns the stream settings without private keys and server-only masks, at any depth, and with the repairs
// that the core's configuration gets too. It has the public key of REALITY, and rates are told as clients see
// them. The result still has settings that only concern the server.
json::object ShareableStream(json::object stream);

}  // namespace subscription
