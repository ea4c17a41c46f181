// The traffic of a client as a master panel told it to this node.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct ClientGlobalTraffic {
  std::int64_t Id = 0;
  std::string MasterGuid;
  std::string Email;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  UnixMs UpdatedAt = 0;  // written by the caller, never stamped

  static constexpr const char* Table = "client_global_traffics";
  static std::span<const Field> Fields();
};

// The counters of a client that were last taken over from a node.
struct NodeClientTraffic {
  std::int64_t Id = 0;
  std::int64_t NodeId = 0;
  std::string Email;
  std::int64_t Up = 0;
  std::int64_t Down = 0;

  static constexpr const char* Table = "node_client_traffics";
  static std::span<const Field> Fields();
};

// A traffic reset that a node has yet to be told.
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

// A batch of TUIC traffic that has been booked.
struct TuicTrafficReceipt {
  std::string ID;

  static constexpr const char* Table = "tuic_traffic_receipts";
  static constexpr int GivenKey = 1;
  static std::span<const Field> Fields();
};
