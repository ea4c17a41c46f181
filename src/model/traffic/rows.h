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

  // Of it, what none of the master's nodes counts, see TrafficBesideNodes in store/traffic/masters.h.
  std::int64_t BesideUp = 0;
  std::int64_t BesideDown = 0;

  // The time of the master's mark (store/nodes/sync_marks.h) when it first told of the client, or first after
  // his latest reset.
  UnixMs Since = 0;

  bool IsLastPeriod = false;  // he has no renewals left, however few of them this panel has counted
  UnixMs LastSubFetch = 0;  // see ClientTraffic, which keeps it; apps fetch from the master

  static constexpr const char* Table = "client_global_traffics";
  static std::span<const Field> Fields();
};

// A client of this panel as a node has him: who he is there, and his counters as they were last read.
// Whatever becomes of his name and his keys, his traffic rows keep their ids, here and there.
struct NodeClientTraffic {
  std::int64_t Id = 0;
  std::int64_t NodeId = 0;
  std::string Email;  // there; a blank and his ClientId if somebody else may have it there
  std::int64_t ClientId = 0;  // of his traffic row here, which may be gone; 0: stored by an earlier version
  UnixMs CreatedAt = 0;  // by his entries on all panels; tells who he is until the node has reported him
  std::optional<std::int64_t> RowId;  // of his traffic row there; nullopt: the node hasn't reported it yet

  std::int64_t Up = 0;
  std::int64_t Down = 0;
  std::optional<std::int64_t> ResetCount;  // see ClientTraffic; nullopt: stored by an earlier version
  bool IsBaseline = true;  // false: the counters say nothing, as after a reset here
  bool MayLackReset = false;  // the counters, or a report on its way, may be from before a reset there

  // The inbounds that he was put on or taken off, while the node hasn't been seen to agree yet: their ids
  // here, each with a slash and when that was, separated by commas.
  std::string Moved;

  bool operator==(const NodeClientTraffic&) const = default;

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
