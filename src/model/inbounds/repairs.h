// Repairs of the clients in inbound settings that come from elsewhere. Each answers whether it changed any.
#pragma once

#include "model/inbounds/document.h"
#include "model/traffic/client.h"

// Numbers that earlier versions stored as texts.
bool NormalizeLegacyClientSettings(SettingsDocument& settings);

// Of clients whose emails differ in nothing but letter case the first stays.
bool DedupeSettingsClients(SettingsDocument& settings);

// A client that began to run by its traffic row, or was switched off there, does so in the settings too.
bool LiftClientLifecycleInSettings(SettingsDocument& settings,
                                   const std::unordered_map<std::string, ClientTraffic>& byEmail);

// When the clients end whose end is a moment, by email.
std::unordered_map<std::string, UnixMs> SettingsClientAbsoluteExpiries(const SettingsDocument& settings);

// Clients without their times get those of the same client in earlier settings; new ones were created now.
bool KeepClientTimestamps(SettingsDocument& settings, const SettingsDocument& earlier, UnixMs now);

// The seed of the padding that the core adds for VLESS clients with the Vision flow, when there are none.
bool DropUnusedVisionSeed(SettingsDocument& settings);

// Takes the flow from every client, for an inbound that can't carry any.
bool StripClientFlows(SettingsDocument& settings);

// Gives the Vision flow back to clients that have none, where `flows` says that it is theirs.
std::vector<std::string> EmailsWithoutFlow(const SettingsDocument& settings);
bool RestoreVisionFlow(SettingsDocument& settings, const std::unordered_map<std::string, std::string>& flows);
