// Reads the parts of an inbound's settings that concern the inbound itself. For its clients, see
// model/inbounds/document.h.
#pragma once

#include <cstdint>

#include "base/json/json.h"

// Parses everything except "clients", which is nearly all of the text. Returns null if the text is not a JSON
// object.
json::value SettingsWithoutClients(std::string_view text);

// Whether this is an AmneziaWG inbound served by the host's kernel. Such an inbound has no relay.
bool RunsInKernel(std::string_view protocol, const json::value& settings);

// Whether this is an MTProto inbound that sends its connections through the core.
bool MtprotoRoutesThroughXray(std::string_view protocol, const json::value& settings);

// Returns the loopback port on which the core accepts the connections of an MTProto inbound, or 0 if the
// settings have no valid one.
std::int64_t RouteXrayPort(const json::value& settings);

// Whether a "mixed" or "socks" inbound asks for a password but has no account. The core then refuses SOCKS,
// and serves HTTP to anybody.
bool LacksSocksAccounts(std::string_view protocol, const json::value& settings);
