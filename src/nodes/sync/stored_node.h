// What this panel stores about one node, read at one moment.
#pragma once

#include <unordered_set>

#include "model/node.h"
#include "store/nodes/reports.h"
#include "store/nodes/seen.h"
#include "store/nodes/sync_marks.h"

namespace nodes {

struct StoredNode {
  // Leaves Rows and Elsewhere empty. Fails with db::NotFound if there is no such node.
  static Result<StoredNode> Read(db::Handle& handle, std::int64_t nodeId, const std::string& ownGuid);

  // Also reads the rows of `emails`, wherever these clients are attached.
  Result<void> ReadRows(db::Handle& handle, std::vector<std::string> emails);

  // Whether the client is attached to inbounds of other panels only, and the node's client merely has the
  // same email.
  bool IsForeign(const std::string& email) const {
    return IsShared(email) && !Recognized.contains(email) && !HasClient(email);
  }

  // Whether the client is attached to an inbound of another panel.
  bool IsShared(const std::string& email) const { return Elsewhere.contains(email); }

  // Whether the client is attached to one of the node's inbounds.
  bool HasClient(const std::string& email) const;

  // Whether this panel's own charge doesn't renew the client, so that its nodes do.
  bool IsRenewedByNodes(const std::string& email) const;

  // Returns the GUID of the panel that the node has the inbound from, or the node's key for its own.
  std::string OriginOf(const Inbound& reported) const;

  ::Node Node;
  std::string NodeKey;  // see EffectiveNodeGuid
  std::vector<NodePendingReset> Resets;
  std::vector<Inbound> Inbounds;  // ordered by id
  std::vector<SeenInbound> Seen;
  std::unordered_set<std::string> Origins;  // see store::OriginsOfOtherNodes
  std::unordered_map<std::string, ClientTraffic> Rows;  // by email; disabled also if the directory says so
  std::vector<store::NodeClient> Clients;  // ordered by id

  // Which clients are on the node's inbounds, by inbound id, and which of all are elsewhere, too, by email.
  std::unordered_map<std::int64_t, std::unordered_set<std::string>> Attached;
  std::unordered_map<std::string, store::ClientElsewhere> Elsewhere;

  // Filled for the first merge after this panel has gone back to an older copy.
  store::Heard Heard;

  // Clients of other panels whom the node has, too.
  std::unordered_set<std::string> Recognized;
};

}  // namespace nodes
