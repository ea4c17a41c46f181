/*
 * Lists the tables and indexes of the panel's database and brings a database in line with them.
 * Tables() is the one list that both PrepareSchema and UpdateStatistics go by, while the indexes
 * are known only to PrepareSchema. DropRetiredColumns stands apart and runs inside a write of its
 * caller.
 */
#include "store/schema/tables.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "db/schema.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/earlier.h"
#include "model/inbounds/hosts.h"
#include "model/inbounds/inbound.h"
#include "model/node.h"
#include "model/node_notes.h"
#include "model/outbound_subscription.h"
#include "model/panel/rows.h"
#include "model/panel/users.h"
#include "model/traffic/client.h"
#include "model/traffic/ips.h"
#include "model/traffic/rows.h"

namespace store {
namespace {

// The order of columns counts: an index on node_id and email finds rows by node, but hardly helps
// a search by email alone, so two of these tables have a second index for that. A unique pair
// still allows the same email under nodes 1 and 2, just not twice under node 1.
constexpr db::TableIndex indexes[] = {
    {"idx_client_traffics_inbound", "client_traffics", "inbound_id"},
    {"idx_client_traffics_renew", "client_traffics", "expiry_time, reset"},
    {"idx_clients_email_lower", "clients", "LOWER(email)"},
    {"idx_clients_limit_ip", "clients", "limit_ip"},
    {"idx_client_hwids_sub_hash", "client_hwids", "sub_id, hwid_hash", Index::Unique},
    {"idx_node_email", "node_client_traffics", "node_id, email", Index::Unique},
    {"idx_node_client", "node_client_traffics", "client_id, node_id"},
    {"idx_nodeip_guid_email", "node_client_ips", "node_guid, email", Index::Unique},
    {"idx_client_global_email", "client_global_traffics", "email"},
    {"idx_master_email", "client_global_traffics", "master_guid, email", Index::Unique},
    {"idx_node_pending_reset", "node_pending_resets", "node_id, email", Index::Unique},
    {"idx_pending_reset_email", "node_pending_resets", "email"},
    {"idx_node_seen_inbound", "node_seen_inbounds", "node_id, tag", Index::Unique},
    {"idx_node_sync_mark", "node_sync_marks", "master_guid, node_id", Index::Unique},
};

template <class... Records>
std::span<const db::Table* const> tablesOf() {
  // Static, because the span that is returned only points into this array.
  static const db::Table* const tables[] = {&db::TableOf<Records>()...};
  return tables;
}

}  // namespace

// A record that is missing here gets neither its table from PrepareSchema nor fresh statistics.
std::span<const db::Table* const> Tables() {
  return tablesOf<User, Setting, Inbound, ClientRecord, ClientInbound, ClientTraffic, ClientGroup, ClientHwid,
                  ClientExternalLink, InboundClientIps, InboundFallback, Host, HostTombstone, SubBalancer,
                  OutboundTraffics, OutboundSubscription, Node, NodeClientTraffic, NodeClientIp,
                  ClientGlobalTraffic, NodePendingReset, PendingInboundReset, SeenInbound, SyncMark, ApiToken,
                  HistoryOfSeeders, TrafficReceipt, MadeChange, EarlierInbound>();
}

Result<void> PrepareSchema(db::Database& database) {
  // An error at a late table also undoes what was done to the earlier ones.
  return database.Transaction([](db::Handle& transaction) -> Result<void> {
    // Panels that start at the same time take turns.
    TRY(db::AdvisoryLock(transaction, "panel schema"));
    return db::PrepareTables(transaction, Tables(), indexes);
  });
}

void UpdateStatistics(db::Handle& handle) {
  if (!handle.IsPostgres()) return;
  std::vector<std::string> names;
  for (const db::Table* table : Tables()) names.push_back(table->Name);
  // A failure is only logged, as old statistics can make a query slow but not its answer wrong.
  logger::WarnIfFailed(handle.Execute("ANALYZE " + Join(names, ", ")), "queries may be slow for a while");
}

// PrepareSchema doesn't do this, so a caller has to ask for it.
Result<void> DropRetiredColumns(Write& write) {
  for (const char* table : {"inbounds", "client_traffics"}) TRY(db::DropColumn(write, table, "all_time"));
  return {};
}

}  // namespace store
