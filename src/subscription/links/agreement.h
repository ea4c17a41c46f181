// What an app must have in common with its inbound to connect. Links and profiles tell it, so a change of it
// makes those void that were handed out.
#pragma once

#include "model/inbounds/earlier.h"
#include "model/inbounds/inbound.h"

namespace subscription {

ToldParts ToldOf(const Inbound& inbound);

// Returns what the apps of an inbound's clients no longer have in common with it after the change:
// "protocol", "port", "transport", "security", "keys", "disguise", "alpn", "serverNames" or "shortIds".
std::vector<std::string> DisagreementsAfter(const Inbound& stored, const Inbound& edited);

}  // namespace subscription
