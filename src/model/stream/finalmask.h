// The masks of a stream, its member "finalmask": {"tcp": [...], "udp": [...], "quicParams": {...}}.
//
// Stored streams, hosts and imported links may still hold older forms. The upgrades rewrite them in place and
// answer whether they changed anything. A value that is no object has no masks.
#pragma once

#include "base/json.h"

// The core refuses "salamander" passwords of less than four bytes.
Result<void> CheckSalamanderPasswords(const json::value& finalmask);

// Port hopping is the mask "udphop". It used to be quicParams.udpHop.
bool HasUDPHopMask(const json::value& finalmask);
bool UpgradeLegacyUDPHop(json::value& finalmask);
bool NormalizeUDPHop(json::value& finalmask);  // at most one such mask, and the last of all
json::value WithoutUDPHop(json::value finalmask);

// Domains and resolvers of "xdns" masks used to be texts.
bool UpgradeLegacyXdns(json::value& finalmask);

// The core refuses an empty "packet" beside a "rand". Works on any value; answers how many were removed.
int DropEmptyRandPackets(json::value& value);

// The core refuses "xmc" masks without complete Minecraft profiles. Both take whole stream settings.
int IncompleteXmcMaskCount(const json::value& stream);
int StripIncompleteXmcMasks(json::object& stream);  // answers how many
