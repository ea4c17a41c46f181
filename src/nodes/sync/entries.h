// Compares and merges the clients that a panel and its node list in the settings of one inbound.
#pragma once

#include <map>

#include "model/inbounds/document.h"

namespace nodes {

// A missing member equals null, 0 and "".
bool HasSameMember(const json::object& a, const json::object& b, const char* key);

// Gives the entry the member as `from` has it. Returns whether that has changed anything.
bool TakeMember(const json::object& from, const char* key, json::object& entry);

// Whether the entry was updated later than the other.
bool IsNewer(const json::object& entry, const json::object& other);

// Returns `theirs` with the changes that lead from `base` to `ours`. Where both sides have changed the same
// value, ours counts. A client that one side has deleted is gone, even if the other has changed it meanwhile.
// Of one that is new on both sides, the later form counts.
Result<SettingsDocument> MergeSettings(const std::string& base, const std::string& ours,
                                       const std::string& theirs);

// Returns the clients that `theirs` has renamed since `base`, with emails that count here, too: the new ones
// by those in `ours`. None if the settings can't be read.
std::map<std::string, std::string> FindRenamedThere(const std::string& base, const std::string& ours,
                                                    const std::string& theirs);

// Gives those clients of `base` who have been renamed since the emails that they have now.
void TakeEmails(const SettingsDocument& now, SettingsDocument& base);

// A client that has given up its email.
struct FormerHolder {
  json::object Entry;  // under that email
  std::optional<Client> Renamed;  // nullopt if it was deleted, and another client has the email
};

// Returns the clients that have been renamed since `base`, and those whose emails others have got after their
// deletion. None if the settings can't be read.
std::vector<FormerHolder> FindFormerHolders(const std::string& base, const std::string& ours);

// Whether the settings list this client under this email, and not another one.
bool HasClient(const SettingsDocument& settings, const json::object& entry);

// Ignores when the clients were created and updated, which each panel notes for itself.
bool HaveSameClients(const SettingsDocument& a, const SettingsDocument& b);

}  // namespace nodes
