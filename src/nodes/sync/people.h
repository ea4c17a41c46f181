// Tells which client of a node is which of this panel's.
//
// Each client has a traffic row here and one there, whose ids stay his whatever becomes of his name and his
// keys. Each pair of ids is stored with what was last seen of him (NodeClientTraffic in
// model/traffic/rows.h). Names and credentials are compared only where no pair is known: for new clients, and
// after either side has restored a backup.
#pragma once

#include <map>

#include "nodes/sync/report.h"
#include "nodes/sync/stored_node.h"

namespace nodes {

// Emails by those that the same clients have in other settings, where they differ. "" stands for a client
// whom this panel has deleted.
using Names = std::unordered_map<std::string, std::string>;

// Gives the clients the emails that they have here, and removes those who were deleted here.
void TakeNames(const Names& names, SettingsDocument& settings);

// Returns the emails here by those that the clients had on the node when last seen.
Names NamesSince(const std::vector<store::NodeClient>& clients);

struct NameThere {
  std::string Email;
  UnixMs DecidedAt = 0;
};

struct People {
  Names Seen;  // by the emails that the clients had on the node when last seen

  // The clients whom the node calls otherwise, by their emails here. Which name counts is left to the plan.
  std::map<std::string, NameThere> Renamed;
};

// Finds the report's clients among those whom the node is known to have, and gives them the emails that they
// have here, also in the settings of its inbounds. The inbounds must have been paired already.
People FindPeople(const StoredNode& here, NodeReport& report);

}  // namespace nodes
