// Compares and merges the clients that a panel and its node list in the settings of one inbound.
#pragma once

#include "model/inbounds/document.h"

namespace nodes {

// A missing member equals null, 0 and "".
bool HasSameMember(const json::object& a, const json::object& b, const char* key);

// Gives the entry the member as `from` has it. Returns whether that has changed anything.
bool TakeMember(const json::object& from, const char* key, json::object& entry);

// Returns when the client was created, or 0. Panels tell each other.
UnixMs CreationIn(const json::object& entry);

// Whether the entry was updated later than the other.
bool IsNewer(const json::object& entry, const json::object& other);

// Whether the node's form counts of a client that is new on both sides.
bool CountsMore(const json::object& there, const json::object& here);

// Returns `theirs` with the changes that lead from `base` to `ours`. A client has the same email in all of
// them. Where both sides have changed the same value, ours counts. A client that one side has deleted is
// gone, even if the other has changed it meanwhile. Of one that is new on both sides, the later form counts.
Result<SettingsDocument> MergeSettings(const std::string& base, const std::string& ours,
                                       const std::string& theirs);

// Returns settings without clients if these can't be read.
SettingsDocument ParseOrNone(const std::string& settings);

// Ignores when the clients were created and updated, which each panel notes for itself.
bool HaveSameClients(const SettingsDocument& a, const SettingsDocument& b);

}  // namespace nodes
