// Everything stored that the core's configuration is built of, read with few queries however many clients
// there are.
#pragma once

#include <unordered_map>

#include "model/inbounds/inbound.h"
#include "store/panel/settings.h"

namespace store {

// A client in one inbound: its row, with the flow and the password that it has there.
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
  bool UsedUp = false;  // its traffic or its time ran out
};

struct NodeEgress {
  std::int64_t NodeId = 0;
  std::string OutboundTag;
};

struct CoreData {
  std::string Template;
  std::vector<Inbound> Inbounds;  // the enabled ones of this panel, by id
  std::unordered_map<std::int64_t, std::vector<CoreClient>> Clients;  // by inbound that the core serves
  std::unordered_map<std::int64_t, json::array> Fallbacks;  // by inbound, see store/inbounds/fallbacks.h

  // Through which outbound or balancer the panel itself and its enabled nodes are reached. Unreadable ones
  // count as none, with a warning.
  std::string PanelOutbound;
  std::vector<NodeEgress> Nodes;  // by id
};

Result<CoreData> ReadCoreData(db::Database& database, const Settings& settings);

// The panel's own protocol servers count a client's bytes under the id of its traffic row.
using TrafficIds = std::unordered_map<std::string, std::int64_t>;  // by email
Result<TrafficIds> TrafficIdsOf(db::Handle& handle, const std::vector<std::string>& emails);

}  // namespace store
