// What this panel stores about one node, read at one moment. A plan is made by comparing it with the node's
// report:
//
//   StoredNode here = TRY(StoredNode::Read(handle, nodeId, ownGuid));
//   TRY(here.ReadRows(handle, emailsInTheReport));
//
// The node's clients may also be on inbounds of this panel or of other nodes. Here that is called
// "elsewhere".
#pragma once

#include <unordered_set>

#include "base/text/text.h"
#include "model/node.h"
#include "store/nodes/reports.h"
#include "store/nodes/seen.h"

namespace nodes {

struct StoredNode {
  // Reads all but what ReadRows adds. Fails with db::NotFound if there is no such node.
  static Result<StoredNode> Read(db::Handle& handle, std::int64_t nodeId, const std::string& ownGuid);

  // Reads Elsewhere for the clients whom the node reports, and Rows also for those whom it should have.
  Result<void> ReadRows(db::Handle& handle, std::vector<std::string> emails);

  // Whether the client is on this inbound of the node.
  bool IsOn(std::int64_t inboundId, const std::string& email) const;

  // Whether the client is on one of the node's inbounds.
  bool HasClient(const std::string& email) const;

  // Whether the client is elsewhere.
  bool IsShared(const std::string& email) const { return Elsewhere.contains(email); }

  // Whether the client isn't on the node, and somebody else there merely has the same email.
  bool IsForeign(const std::string& email) const { return !Foreign.empty() && Foreign.contains(Trim(email)); }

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

  std::vector<store::NodeClient> Clients;  // ordered by id
  std::unordered_map<std::int64_t, std::unordered_set<std::string>> Attached;  // emails by inbound id
  std::unordered_map<std::string, bool> Elsewhere;  // see store::ClientsElsewhere
  std::unordered_map<std::string, ClientTraffic> Rows;  // by email; disabled also if the directory says so

  // The clients whom the node has on inbounds where they aren't here, as entries made from the directory, by
  // email. The plan reads them.
  std::unordered_map<std::string, json::object> Others;

  // The plan finds them.
  std::unordered_set<std::string> Foreign;

  // The Telegram accounts that the node gives to its clients, although only others here have them.
  std::set<std::int64_t> StrangersAccounts;

  // Whether the node has proved that it has somebody who isn't there according to this panel.
  bool HasProof = false;
};

}  // namespace nodes
