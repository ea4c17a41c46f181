// What a panel notes of its nodes, and as a node of its masters, to tell later what has changed since.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

// An inbound as its node had it when this panel last looked. What differs from it has changed since: on the
// node, here, or on both.
struct SeenInbound {
  std::int64_t Id = 0;
  std::int64_t NodeId = 0;
  std::int64_t InboundId = 0;  // here; it may have been deleted since
  std::int64_t IdThere = 0;  // 0: not known
  std::string Tag;  // on the node
  std::string TagHere;  // at that time; "" if the node hasn't reported the inbound yet
  std::string Settings;
  std::string Form;  // the inbound as JSON, without its settings and counters

  static constexpr const char* Table = "node_seen_inbounds";
  static std::span<const Field> Fields();
};

// The reset of an inbound's own counters, which its node has yet to make.
struct PendingInboundReset {
  std::int64_t Id = 0;
  std::int64_t InboundId = 0;
  std::int64_t QueuedAt = 0;  // grows each time that the reset is queued again

  static constexpr const char* Table = "node_pending_inbound_resets";
  static std::span<const Field> Fields();
};

// The marks that a master leaves on its nodes; see store/nodes/sync_marks.h.
struct SyncMark {
  std::int64_t Id = 0;
  std::string MasterGuid;
  std::int64_t NodeId = 0;  // on the master; 0 if this panel is the node
  std::string Marks;  // separated by blanks

  static constexpr const char* Table = "node_sync_marks";
  static std::span<const Field> Fields();
};
