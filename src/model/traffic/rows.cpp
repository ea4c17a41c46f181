/*
 * Ties the rows of traffic accounting to their columns and JSON names. Each Fields() returns a
 * span over its own static table, which therefore outlives the call. Column entries have both
 * names, Key entries just the JSON one, and Means() attaches an explanation or a unit to a field.
 */
#include "model/traffic/rows.h"

#include "model/meanings.h"

std::span<const Field> ClientGlobalTraffic::Fields() {
  // BesideUp and BesideDown are parts of Up and Down, so adding them on top would count that
  // traffic twice. LastSubFetch is a Key: it travels in the JSON but has no column in this table.
  static constexpr Field fields[] = {
      Column<&ClientGlobalTraffic::Id>("id", "id"),
      Column<&ClientGlobalTraffic::MasterGuid>("master_guid", "masterGuid"),
      Column<&ClientGlobalTraffic::Email>("email", "email"),
      Column<&ClientGlobalTraffic::Up>("up", "up"),
      Column<&ClientGlobalTraffic::Down>("down", "down"),
      Column<&ClientGlobalTraffic::UpdatedAt>("updated_at", "updatedAt"),
      Column<&ClientGlobalTraffic::BesideUp>("beside_up", "besideUp")
          .Means("of it, what none of the master's nodes counts"),
      Column<&ClientGlobalTraffic::BesideDown>("beside_down", "besideDown"),
      Column<&ClientGlobalTraffic::Since>("since", "since"),
      Column<&ClientGlobalTraffic::IsLastPeriod>("is_last_period", "isLastPeriod")
          .Means("whether the client has no renewals left"),
      Key<&ClientGlobalTraffic::LastSubFetch>("lastSubFetch").Means(InUnixMsOrNever).OmitEmpty(),
  };
  return fields;
}

std::span<const Field> NodeClientTraffic::Fields() {
  // Three ids must be kept apart: Id is this row's own, ClientId that of the client's traffic row
  // here, and RowId that of his traffic row on the node. Up and Down mean something only together
  // with IsBaseline.
  static constexpr Field fields[] = {
      Column<&NodeClientTraffic::Id>("id", "id"),
      Column<&NodeClientTraffic::NodeId>("node_id", "nodeId"),
      Column<&NodeClientTraffic::Email>("email", "email"),
      Column<&NodeClientTraffic::ClientId>("client_id", "clientId"),
      Column<&NodeClientTraffic::CreatedAt>("created_at", "createdAt"),
      Column<&NodeClientTraffic::RowId>("row_id", "rowId"),
      Column<&NodeClientTraffic::Up>("up", "up"),
      Column<&NodeClientTraffic::Down>("down", "down"),
      Column<&NodeClientTraffic::ResetCount>("reset_count", "resetCount"),
      Column<&NodeClientTraffic::IsBaseline>("is_baseline", "isBaseline"),
      Column<&NodeClientTraffic::MayLackReset>("may_lack_reset", "mayLackReset"),
      Column<&NodeClientTraffic::Moved>("moved", "moved"),
  };
  return fields;
}

std::span<const Field> NodePendingReset::Fields() {
  // QueuedAt is in nanoseconds, while the times in the two tables above are in milliseconds, so
  // they can't be compared directly.
  static constexpr Field fields[] = {
      Column<&NodePendingReset::Id>("id", "id"),
      Column<&NodePendingReset::NodeId>("node_id", "nodeId"),
      Column<&NodePendingReset::Email>("email", "email"),
      Column<&NodePendingReset::QueuedAt>("queued_at", "queuedAt"),
  };
  return fields;
}

std::span<const Field> OutboundTraffics::Fields() {
  // Being unique, Tag identifies the outbound whose counters these are.
  static constexpr Field fields[] = {
      Column<&OutboundTraffics::Id>("id", "id"),
      Column<&OutboundTraffics::Tag>("tag", "tag").Unique(),
      Column<&OutboundTraffics::Up>("up", "up").Means(InBytes),
      Column<&OutboundTraffics::Down>("down", "down").Means(InBytes),
      Column<&OutboundTraffics::Total>("total", "total").Means(InBytes),
  };
  return fields;
}

std::span<const Field> TrafficReceipt::Fields() {
  // The ID is the whole row: its presence alone says that the batch has been charged.
  static constexpr Field fields[] = {
      Column<&TrafficReceipt::ID>("id", "id"),
  };
  return fields;
}
