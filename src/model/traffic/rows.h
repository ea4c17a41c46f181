// Rows of traffic accounting other than a client's own traffic row: what masters and nodes exchange, the
// counters of outbounds, and TUIC receipts. Counters are in bytes.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

// A client's traffic as a master pushed it to this node.
struct ClientGlobalTraffic {
  std::int64_t Id = 0;
  std::string MasterGuid;
  std::string Email;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  UnixMs UpdatedAt = 0;  // when it was pushed

  static constexpr const char* Table = "client_global_traffics";
  static std::span<const Field> Fields();
};

// A client's counters as they were last read from a node.
struct NodeClientTraffic {
  std::int64_t Id = 0;
  std::int64_t NodeId = 0;
  std::string Email;
  std::int64_t Up = 0;
  std::int64_t Down = 0;

  // Of the node's traffic row, see ClientTraffic. nullopt: stored by an earlier version.
  std::optional<std::int64_t> ResetCount;
  std::optional<std::int64_t> RowId;  // nullopt also while the node may lack a reset

  static constexpr const char* Table = "node_client_traffics";
  static std::span<const Field> Fields();
};

// A traffic reset that has yet to be sent to a node.
struct NodePendingReset {
  std::int64_t Id = 0;
  std::int64_t NodeId = 0;
  std::string Email;
  std::int64_t QueuedAt = 0;  // nanoseconds

  static constexpr const char* Table = "node_pending_resets";
  static std::span<const Field> Fields();
};

// The counters of one outbound.
struct OutboundTraffics {
  std::int64_t Id = 0;
  std::string Tag;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  std::int64_t Total = 0;

  static constexpr const char* Table = "outbound_traffics";
  static std::span<const Field> Fields();
};

// Marks a batch of traffic as charged, so that it isn't charged twice.
struct TrafficReceipt {
  std::string ID;

  static constexpr const char* Table = "tuic_traffic_receipts";
  static constexpr int GivenKey = 1;  // the first column is the key
  static std::span<const Field> Fields();
};
