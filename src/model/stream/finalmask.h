// The masks of a stream, which are its field "finalmask": {"tcp": [...], "udp": [...], "quicParams": {...}}.
//
// Stored streams, hosts and imported links may still hold legacy forms, which the Upgrade functions rewrite
// in place. A value that is not an object has no masks.
#pragma once

#include "base/json/json.h"

// Fails if a "salamander" mask has a password shorter than four bytes, which the core refuses.
Result<void> CheckSalamanderPasswords(const json::value& finalmask);

// Whether the list, "tcp" or "udp", has a mask that works only if the other end has it too. Masks of the type
// `besides` don't count.
bool HasTwoSidedMask(const json::value& finalmask, std::string_view list, std::string_view besides = "");

// Removes the legacy quicParams.udpHop, and adds an equivalent "udphop" mask, which enables port hopping,
// unless there is one. Returns whether anything changed.
bool UpgradeLegacyUDPHop(json::value& finalmask);

// Keeps only the last "udphop" mask and moves it to the end of the list. Returns whether anything changed.
bool NormalizeUDPHop(json::value& finalmask);

// Rewrites the last "udphop" mask as the legacy parameter, the only form that published cores know. Removes
// the others.
void DowngradeUDPHop(json::value& finalmask);

json::value WithoutUDPHop(json::value finalmask);

// Rewrites legacy domains and resolvers of "xdns" masks, such as plain strings, as the current objects.
// Returns whether anything changed.
bool UpgradeLegacyXdns(json::value& finalmask);

// Removes, at any depth, an empty "packet" next to a "rand", which the core refuses. Returns how many were
// removed.
int DropEmptyRandPackets(json::value& value);

// Counts the "xmc" masks that lack complete Minecraft profiles, which the core refuses. Takes the whole
// stream settings.
int IncompleteXmcMaskCount(const json::value& stream);

// Removes the masks that IncompleteXmcMaskCount counts, and returns their number.
int StripIncompleteXmcMasks(json::object& stream);
