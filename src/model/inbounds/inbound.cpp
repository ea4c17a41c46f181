/*
 * Describes inbounds, their fallbacks and the parent shown with an inbound: which members have
 * columns, which appear in JSON and which values are accepted. The tables of InboundParent and
 * InboundFallback are compile-time constants, while that of Inbound is built on the first call,
 * because two of its rules come from lists elsewhere in the model. Each method returns a view of a
 * static array, which stays valid after the call.
 */
#include "model/inbounds/inbound.h"

#include "base/text/text.h"
#include "model/meanings.h"
#include "model/protocols.h"
#include "model/traffic/reset_periods.h"

// Has JSON keys but no columns. The id goes by "masterId", the same name that InboundFallback uses
// for its parent.
std::span<const Field> InboundParent::Fields() {
  static constexpr Field fields[] = {
      Key<&InboundParent::Id>("masterId"),
      Key<&InboundParent::Path>("path").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> Inbound::Fields() {
  // The predicate accepts every protocol, so the rule follows the model's list without a change
  // here. The string is static and declared before the fields because Must gets only a bare
  // pointer to its text.
  static const std::string knownProtocol =
      "omitempty,oneof=" + Join(ProtocolsWhere([](const auto&) { return true; }), " ");
  // A space separates the choices in the rule, so no choice may contain one.
  static const std::string knownReset = "omitempty,oneof=" + Join(ResetChoices(), " ");
  // Members with nullptr as the second name have a column but no JSON name, such as the user id.
  // The nested ones at the end are the reverse: they have a JSON name but no column, so reading
  // the row alone doesn't fill them.
  static const Field fields[] = {
      Column<&Inbound::Id>("id", "id"),
      Column<&Inbound::UserId>("user_id", nullptr),
      Column<&Inbound::Up>("up", "up").Means(InBytes),
      Column<&Inbound::Down>("down", "down").Means(InBytes),
      Column<&Inbound::Total>("total", "total").Means(QuotaMeaning),
      Column<&Inbound::Remark>("remark", "remark"),
      Column<&Inbound::SubSortIndex>("sub_sort_index", "subSortIndex")
          .Means("its place in subscriptions; the lowest comes first"),
      Column<&Inbound::ExcludeFromSub>("exclude_from_sub", "excludeFromSub"),
      Column<&Inbound::Enable>("enable", "enable"),
      Column<&Inbound::EndedBy>("ended_by", nullptr),
      Column<&Inbound::ExpiryTime>("expiry_time", "expiryTime").Means(InUnixMsOrNever),
      Column<&Inbound::TrafficReset>("traffic_reset", "trafficReset").Must(knownReset.c_str()),
      Column<&Inbound::TrafficResetDay>("traffic_reset_day", "trafficResetDay")
          .Means("the day of the month, if trafficReset goes by months")
          .Must("omitempty,min=1,max=31"),
      Column<&Inbound::LastTrafficResetTime>("last_traffic_reset_time", "lastTrafficResetTime")
          .Means(InUnixMsOrNever),
      Column<&Inbound::Listen>("listen", "listen").Means("the address to listen on; empty: all"),
      Column<&Inbound::Port>("port", "port").Must("min=0,max=65535"),
      Column<&Inbound::Protocol>("protocol", "protocol").Must(knownProtocol.c_str()),
      Column<&Inbound::Settings>("settings", "settings"),
      Column<&Inbound::StreamSettings>("stream_settings", "streamSettings"),
      Column<&Inbound::Tag>("tag", "tag").Unique(),
      Column<&Inbound::Sniffing>("sniffing", "sniffing"),
      Column<&Inbound::NodeID>("node_id", "nodeId")
          .Means("the node that serves it; missing: this panel")
          .OmitEmpty()
          .Indexes()
          .Must("min=0"),
      Column<&Inbound::ShareAddrStrategy>("share_addr_strategy", "shareAddrStrategy")
          .Must("omitempty,oneof=node listen custom"),
      Column<&Inbound::ShareAddr>("share_addr", "shareAddr"),
      Column<&Inbound::DisableFlow>("disable_flow", "disableFlow"),
      Column<&Inbound::OriginNodeGuid>("origin_node_guid", "originNodeGuid").OmitEmpty(),
      Column<&Inbound::Certificates>("certificates", "certificates").OmitEmpty(),
      Nested<&Inbound::ClientStats>("clientStats"),
      Nested<&Inbound::FallbackParent>("fallbackParent").OmitEmpty(),
  };
  return fields;
}

// Links two inbounds, parent and child, and indexes both ids, so that rows can be looked up from
// either side. The parent's id is called master in both the column and the JSON name.
std::span<const Field> InboundFallback::Fields() {
  static constexpr Field fields[] = {
      Column<&InboundFallback::Id>("id", "id"),
      Column<&InboundFallback::ParentId>("master_id", "masterId").Indexes(),
      Column<&InboundFallback::ChildId>("child_id", "childId").Indexes(),
      Column<&InboundFallback::Name>("name", "name"),
      Column<&InboundFallback::Alpn>("alpn", "alpn"),
      Column<&InboundFallback::Path>("path", "path"),
      Column<&InboundFallback::Dest>("dest", "dest"),
      Column<&InboundFallback::Xver>("xver", "xver").Means("the version of the PROXY protocol; 0: none"),
      Column<&InboundFallback::SortOrder>("sort_order", "sortOrder"),
  };
  return fields;
}
