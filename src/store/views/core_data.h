// The stored data from which the core's configuration is built, read with a fixed number of queries however
// many clients there are.
#pragma once

#include <unordered_map>

#include "model/inbounds/inbound.h"
#include "store/panel/settings.h"

namespace store {

// A client on one inbound: its directory row, with the flow and password of that attachment.
struct CoreClient {
  std::string Email;
  std::string UUID;
  std::string Password;
  std::string Flow;
  std::string Reverse;  // JSON
  std::string Auth;
  std::string PublicKey;
  std::string AllowedIPs;  // joined with commas
  std::string PreSharedKey;
  std::int64_t KeepAlive = 0;  // seconds
  bool Enable = false;
  bool UsedUp = false;  // its traffic row is disabled: the quota or the time ran out
};

struct NodeEgress {
  std::int64_t NodeId = 0;
  std::string OutboundTag;
};

struct CoreData {
  std::string Template;
  std::vector<Inbound> Inbounds;  // the enabled ones of this panel, by id
  std::unordered_map<std::int64_t, std::vector<CoreClient>> Clients;  // by inbound id, if they reach the core
  std::unordered_map<std::string, std::int64_t> TrafficRows;  // ids by email, of all clients
  std::unordered_map<std::int64_t, json::array> Fallbacks;  // by inbound id, see store/inbounds/fallbacks.h

  // The tag of the outbound or balancer for the panel's own requests, or "".
  std::string PanelOutbound;

  // The enabled nodes that are reached through an outbound, ordered by id.
  std::vector<NodeEgress> Nodes;
};

// The template, inbounds, clients and fallbacks come from one consistent snapshot.
Result<CoreData> ReadCoreData(db::Database& database, const Settings& settings);

// What the panel's own protocol servers need of a traffic row.
struct ServedTraffic {
  std::int64_t Id = 0;  // under which they count the client's bytes
  bool Enable = true;
};
using ServedTraffics = std::unordered_map<std::string, ServedTraffic>;  // by email
Result<ServedTraffics> GetServedTraffics(db::Handle& handle, const std::vector<std::string>& emails);

}  // namespace store
