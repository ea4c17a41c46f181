// A client as an object in the settings of an inbound, where it may have members that nobody here knows.
#pragma once

#include "model/clients/client.h"

// Lets the entry say what the client says, and nothing else about what clients have. Its other members stay.
// `settings` are those of the inbound.
Result<void> WriteClientEntry(std::string_view protocol, const json::value& settings, const Client& client,
                              json::object& entry);
