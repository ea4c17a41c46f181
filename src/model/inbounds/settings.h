// What the settings of an inbound say about the inbound itself. For its clients see
// model/inbounds/document.h.
#pragma once

#include <cstdint>

#include "base/json.h"

// Passes over the clients, which are nearly all of the text. Null for a text that is no object.
json::value SettingsWithoutClients(std::string_view text);

// An AmneziaWG inbound that the host's kernel serves has no way into the core.
bool RunsInKernel(std::string_view protocol, const json::value& settings);

// An MTProto inbound may have one, on a port that its settings name. 0 when they name none.
bool MtprotoRoutesThroughXray(std::string_view protocol, const json::value& settings);
std::int64_t RouteXrayPort(const json::value& settings);
