/*
 * Names the record types that the panel stores and creates a table for each of them. Tables turns
 * the list of types into table descriptions, and PrepareSchema walks through these within one
 * transaction, stopping at the first that fails. A record type missing from the list gets no table
 * here.
 */
#include "store/schema.h"

#include "model/api_token.h"
#include "model/client_external_link.h"
#include "model/client_global_traffic.h"
#include "model/client_group.h"
#include "model/client_hwid.h"
#include "model/client_inbound.h"
#include "model/client_record.h"
#include "model/client_traffic.h"
#include "model/history_of_seeders.h"
#include "model/host.h"
#include "model/host_tombstone.h"
#include "model/inbound.h"
#include "model/inbound_client_ips.h"
#include "model/inbound_fallback.h"
#include "model/node.h"
#include "model/node_client_ip.h"
#include "model/node_client_traffic.h"
#include "model/node_pending_reset.h"
#include "model/outbound_subscription.h"
#include "model/outbound_traffics.h"
#include "model/setting.h"
#include "model/sub_balancer.h"
#include "model/tuic_traffic_receipt.h"
#include "model/user.h"

namespace store {
namespace {

// The pack expands in the order of its arguments, so the tables come, and are created, in the
// order listed below.
template <class... Records>
std::vector<db::Table> tablesOf() {
  return {db::TableOf<Records>()...};
}

}  // namespace

std::vector<db::Table> Tables() {
  return tablesOf<User, Setting, Inbound, ClientRecord, ClientInbound, ClientTraffic, ClientGroup, ClientHwid,
                  ClientExternalLink, InboundClientIps, InboundFallback, Host, HostTombstone, SubBalancer,
                  OutboundTraffics, OutboundSubscription, Node, NodeClientTraffic, NodeClientIp,
                  ClientGlobalTraffic, NodePendingReset, ApiToken, HistoryOfSeeders, TuicTrafficReceipt>();
}

Result<void> PrepareSchema(db::Database& database) {
  return database.Transaction([](db::Handle& transaction) -> Result<void> {
    // The table's name is added to the error, since the database's own message may not tell which
    // one failed.
    for (const db::Table& table : Tables())
      if (auto created = db::CreateTable(transaction, table); !created)
        return Wrap(std::move(created).error(), "table {}", table.Name);
    return {};
  });
}

}  // namespace store
