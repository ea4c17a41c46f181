// What a node reports about its clients, as this panel books it.
//
// A node reports its own counters, which only grow until it resets them. What they have grown by since its
// last report is charged. So the reported counters are stored in the same write that charges them, as the
// client's baseline.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "model/clients/record.h"
#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "model/traffic/rows.h"
#include "store/writer.h"

namespace store {

// A client as a node has him, and what he is called here. The latter is nullopt if he was deleted.
struct NodeClient {
  NodeClientTraffic Row;
  std::optional<std::string> Email;
};

// Returns this panel's clients whom the node has, or may have.
Result<std::vector<NodeClient>> ClientsOfNode(db::Handle& handle, std::int64_t nodeId);

// Stores what the node has reported of these clients. One without a ClientId gets that of the traffic row
// with his email.
Result<void> SaveNodeClients(Write& write, const std::vector<NodeClientTraffic>& clients);

// Call it when the node has gone back to an older copy of its database, which has these clients. Their rows
// have kept their ids, so each is found again whatever he is called there. What the copy has counted was
// charged before, and whoever was reset since then is to be reset there once more.
Result<void> FollowOlderCopy(Write& write, std::int64_t nodeId, const std::vector<ClientTraffic>& there);

// Forgets clients whom the node has no more.
Result<void> ForgetNodeClients(Write& write, const std::vector<NodeClientTraffic>& clients);

// What a push does to a client on an inbound of a node.
struct PushedClient {
  std::string Email;  // here
  std::string Before;  // the email that he had here before; "" for one who is added
  UnixMs CreatedAt = 0;
  bool IsNamed = false;  // he gets his email there with this push
  bool IsMoved = false;  // he is put on the inbound or taken off it
};

// Whether pushing these clients could hit somebody else, as the node calls others by their emails. Say, Ann
// was "ann" and becomes "anna". The call names "ann", so if the node has Bob under that name, he would be
// renamed. And if Carl, whom it knows as "anna", has left it a moment ago, Ann would take over the row with
// his counters.
Result<bool> MayHitOthers(db::Handle& handle, std::int64_t nodeId, const std::vector<PushedClient>& clients);

// Returns the emails, here and there, of those whom the node knows by another than this panel. Until it has
// reported them anew, a call that names one could hit somebody else, or nobody.
Result<std::unordered_set<std::string>> UnclearEmails(db::Handle& handle, std::int64_t nodeId);

// Call it when the node has made these resets, before they leave the queue.
Result<void> NoteMadeResets(Write& write, const std::vector<NodePendingReset>& made);

// Call it before the node is asked for a report. Whom it has reset by then pays for all that it has counted
// since. An earlier report may still have his old counters, and charges him nothing.
Result<void> CountFromMadeResets(db::Database& database, Writer& writer, std::int64_t nodeId);

// Notes who gets an email on the node with a push, and who joins or leaves the inbound. Call it before the
// push, as the answer may get lost.
Result<void> NoteClientsOfNode(Write& write, std::int64_t nodeId, std::int64_t inboundId,
                               const std::vector<PushedClient>& clients);

// Adds Up and Down to the counters of these clients, and raises their LastOnline. Reads nothing else.
Result<void> AddReportedTraffic(Write& write, const std::vector<ClientTraffic>& grown);

// Disables these clients for the reason told in their rows. Whoever is disabled already keeps his.
Result<void> EndReportedClients(Write& write, const std::vector<ClientTraffic>& rows);

// Overwrites the rows of clients that a node has renewed, and deletes what masters reported for them. The
// totals of their groups keep the earlier traffic, and grow by the new counters.
Result<void> TakeReportedRenewals(Write& write, const std::vector<ClientTraffic>& rows);

// Inserts rows for clients that have none, in place of what deleted ones of the same names have left. Others
// stay as they are. Call it before the clients enter the directory.
Result<void> InsertReportedClients(Write& write, const std::vector<ClientTraffic>& rows);

// Overwrites what a node may change of an inbound, its counters included, but not its settings.
Result<void> SaveReportedInbound(Write& write, const Inbound& inbound);

// Inserts an inbound that this panel takes over from the node. It gets its own tag or, if that is taken, the
// same with the node's prefix. Returns nullopt if both are taken.
Result<std::optional<Inbound>> InsertReportedInbound(Write& write, std::int64_t nodeId, Inbound inbound);

// Returns the GUIDs of the panels whose inbounds this panel has from its other nodes.
Result<std::unordered_set<std::string>> OriginsOfOtherNodes(db::Handle& handle, std::int64_t nodeId);

// Returns the emails of the clients on the node's inbounds, by inbound id.
Result<std::unordered_map<std::int64_t, std::unordered_set<std::string>>> AttachmentsOfNode(
    db::Handle& handle, std::int64_t nodeId);

// Whether a node that reports "ann" means the Ann of this row, although she isn't on it here. Then its
// inbound has her keys of today. With `isOlderCopy`, this panel's database is known to be an older copy, and
// she may have got new keys since: then the time at which she was created is enough, although a hacked node
// could guess it.
bool HasSameClient(const SettingsDocument& there, const std::string& email, const ClientRecord& row,
                   bool isOlderCopy);

// Returns those of the clients who are also on inbounds of other panels than the node, by email, and whether
// this panel renews them by itself because of that.
Result<std::unordered_map<std::string, bool>> ClientsElsewhere(db::Handle& handle, std::int64_t nodeId,
                                                               const std::vector<std::string>& emails);

}  // namespace store
