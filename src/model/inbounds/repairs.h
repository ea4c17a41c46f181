// Repairs the entries in inbound settings that come from a request, a node or an earlier version. Every
// function that returns a bool returns whether it changed the settings.
#pragma once

#include "model/inbounds/document.h"
#include "model/traffic/client.h"

// Converts the numbers that earlier versions stored as strings.
bool NormalizeLegacyClientSettings(SettingsDocument& settings);

// Removes the members whose keys are those of a client in another letter case. Readers take them for his
// values, too, in place of those that have been checked.
bool DropMisspelledValues(SettingsDocument& settings);

// Keeps only the first of several entries with the same case-folded email.
bool DedupeSettingsClients(SettingsDocument& settings);

// Copies "enable" and the expiry from each client's traffic row to its entry. Entries without a numeric
// "expiryTime" are skipped.
bool LiftClientLifecycleInSettings(SettingsDocument& settings,
                                   const std::unordered_map<std::string, ClientTraffic>& byEmail);

// Fills in a missing "created_at" or "updated_at" from the same client's entry in `earlier`. If that has no
// "created_at", it becomes `now`.
bool KeepClientTimestamps(SettingsDocument& settings, const SettingsDocument& earlier, UnixMs now);

// Removes "testseed", the padding seed of the Vision flow, if no entry uses that flow.
bool DropUnusedVisionSeed(SettingsDocument& settings);

// Clears the flow of every entry, for an inbound that doesn't support flows.
bool StripClientFlows(SettingsDocument& settings);

// Returns the emails of the entries that have no flow: the candidates for RestoreVisionFlow.
std::vector<std::string> EmailsWithoutFlow(const SettingsDocument& settings);

// Sets the Vision flow in each entry that has no flow and whose email `flows` maps to Vision.
bool RestoreVisionFlow(SettingsDocument& settings, const std::unordered_map<std::string, std::string>& flows);
