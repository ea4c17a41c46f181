/*
 * Maps nodes, their probes and their summaries to database columns and JSON keys, and chooses the
 * name under which a node's data is filed. In the tables, Column ties a member to a column and a
 * JSON key, or to nullptr where the JSON leaves it out, while Key and Nested give a JSON key
 * alone. Node and NodeHeartbeat share the table `nodes`, so their column names have to agree. For
 * filing, AmbiguousNodeGuids finds the GUIDs that don't identify a single node, and
 * EffectiveNodeGuid takes that list and falls back to NodeKey for their holders.
 */
#include "model/node.h"

#include "model/meanings.h"

std::span<const Field> NodeRefusal::Fields() {
  // The array is static because the returned span only points to it and would dangle if it ended
  // with the call.
  static constexpr Field fields[] = {Key<&NodeRefusal::InboundId>("inboundId"),
                                     Key<&NodeRefusal::Reason>("reason")};
  return fields;
}

std::span<const Field> Node::Fields() {
  // The token, the data id, the calendar flag, the adoption time and the notification flag have a
  // column but no JSON key; of the token, the JSON tells only through hasApiToken. The counts, the
  // parent, the silence and the refusals have a key but no column, so they must be filled in for
  // each request. last_heartbeat is in seconds, whereas created_at, updated_at and config_dirty_at
  // are in milliseconds.
  static constexpr Field fields[] = {
      Column<&Node::Id>("id", "id"),
      Column<&Node::Name>("name", "name").Unique(),
      Column<&Node::Remark>("remark", "remark"),
      Column<&Node::Scheme>("scheme", "scheme"),
      Column<&Node::Address>("address", "address"),
      Column<&Node::Port>("port", "port"),
      Column<&Node::BasePath>("base_path", "basePath"),
      Column<&Node::ApiToken>("api_token", nullptr),
      Key<&Node::HasApiToken>("hasApiToken"),
      Column<&Node::Enable>("enable", "enable"),
      Column<&Node::AllowPrivateAddress>("allow_private_address", "allowPrivateAddress"),
      Column<&Node::TlsVerifyMode>("tls_verify_mode", "tlsVerifyMode"),
      Column<&Node::PinnedCertSha256>("pinned_cert_sha256", "pinnedCertSha256"),
      Column<&Node::InboundSyncMode>("inbound_sync_mode", "inboundSyncMode"),
      Column<&Node::InboundTags>("inbound_tags", "inboundTags"),
      Column<&Node::OutboundTag>("outbound_tag", "outboundTag"),
      Column<&Node::Guid>("guid", "guid").Indexes(),
      Column<&Node::DataId>("data_id", nullptr),
      Column<&Node::HasOtherCalendar>("has_other_calendar", nullptr),
      Column<&Node::Status>("status", "status"),
      Column<&Node::LastHeartbeat>("last_heartbeat", "lastHeartbeat").Means(InUnixSeconds),
      Column<&Node::LatencyMs>("latency_ms", "latencyMs"),
      Column<&Node::XrayVersion>("xray_version", "xrayVersion"),
      Column<&Node::PanelVersion>("panel_version", "panelVersion"),
      Column<&Node::CpuPct>("cpu_pct", "cpuPct").Means(InPercent),
      Column<&Node::MemPct>("mem_pct", "memPct").Means(InPercent),
      Column<&Node::UptimeSecs>("uptime_secs", "uptimeSecs"),
      Column<&Node::UnavailableMetrics>("unavailable_metrics", "unavailableMetrics").OmitEmpty(),
      Column<&Node::NetUp>("net_up", "netUp").Means("in bytes per second"),
      Column<&Node::NetDown>("net_down", "netDown").Means("in bytes per second"),
      Column<&Node::LastError>("last_error", "lastError"),
      Column<&Node::XrayState>("xray_state", "xrayState"),
      Column<&Node::XrayError>("xray_error", "xrayError"),
      Column<&Node::ClockAheadSecs>("clock_ahead_secs", "clockAheadSecs").OmitEmpty(),
      Column<&Node::ConfigDirty>("config_dirty", "configDirty"),
      Column<&Node::ConfigDirtyAt>("config_dirty_at", "configDirtyAt").Means(InUnixMs),
      Column<&Node::InboundsAdoptedAt>("inbounds_adopted_at", nullptr),
      Column<&Node::DownNotified>("down_notified", nullptr),
      Key<&Node::InboundCount>("inboundCount"),
      Key<&Node::ClientCount>("clientCount"),
      Key<&Node::OnlineCount>("onlineCount"),
      Key<&Node::ActiveCount>("activeCount"),
      Key<&Node::DisabledCount>("disabledCount"),
      Key<&Node::DepletedCount>("depletedCount"),
      Key<&Node::ParentGuid>("parentGuid").OmitEmpty(),
      Key<&Node::Transitive>("transitive").OmitEmpty(),
      Key<&Node::SilentSince>("silentSince")
          .Means("it answers, but has reported no traffic since: Unix time in milliseconds")
          .OmitEmpty(),
      Key<&Node::SilentReason>("silentReason").OmitEmpty(),
      Nested<&Node::Refusals>("refusals").OmitEmpty(),
      Column<&Node::CreatedAt>("created_at", "createdAt").Means(InUnixMs),
      Column<&Node::UpdatedAt>("updated_at", "updatedAt").Means(InUnixMs),
  };
  return fields;
}

// A node without id is a node of a node. It is known by its GUID alone.
std::string EffectiveNodeGuid(const Node& node, const std::vector<std::string>& ambiguous) {
  // If "abc" is ambiguous, node 3 with that GUID is filed under "node:3". A node with id 0 keeps
  // "abc" even then, as it has no id to make a key from.
  const bool isOwn = !node.Id || std::ranges::find(ambiguous, node.Guid) == ambiguous.end();
  return !node.Guid.empty() && isOwn ? node.Guid : NodeKey(node.Id);
}

std::vector<std::string> AmbiguousNodeGuids(const std::vector<Node>& nodes, const std::string& ownGuid) {
  // This panel counts as the first holder of its own GUID, so a single node that reports the same
  // one already makes it ambiguous.
  std::map<std::string, int> holders{{ownGuid, 1}};
  for (const Node& node : nodes)
    if (node.Id) ++holders[node.Guid];
  std::vector<std::string> ambiguous;
  // Nodes without a GUID all count under "", which is left out here. With the own GUID "p" and
  // nodes reporting "a", "a", "p" and "b", the result is "a" and "p", in the sorted order of the
  // map.
  for (const auto& [guid, count] : holders)
    if (count > 1 && !guid.empty()) ambiguous.push_back(guid);
  return ambiguous;
}

// Depends on the id alone, so the key outlasts a change of the node's name or GUID.
std::string NodeKey(std::int64_t nodeId) { return fmt::format("node:{}", nodeId); }

std::span<const Field> NodeHeartbeat::Fields() {
  using Beat = NodeHeartbeat;
  // Only what has a column here is written to the node's row, so a member added to NodeHeartbeat
  // isn't saved until it is listed. The fault goes into the JSON alone, while the time of the
  // probe and the network rates go into the row alone. The column last_error is called "error" in
  // this JSON, but "lastError" in that of a Node.
  static constexpr Field fields[] = {
      Column<&Beat::Id>("id", nullptr),
      Column<&Beat::Status>("status", "status"),
      Column<&Beat::LastHeartbeat>("last_heartbeat", nullptr),
      Column<&Beat::LatencyMs>("latency_ms", "latencyMs"),
      Column<&Beat::XrayVersion>("xray_version", "xrayVersion"),
      Column<&Beat::PanelVersion>("panel_version", "panelVersion"),
      Column<&Beat::CpuPct>("cpu_pct", "cpuPct").Means(InPercent),
      Column<&Beat::MemPct>("mem_pct", "memPct").Means(InPercent),
      Column<&Beat::UptimeSecs>("uptime_secs", "uptimeSecs"),
      Column<&Beat::UnavailableMetrics>("unavailable_metrics", "unavailableMetrics").OmitEmpty(),
      Column<&Beat::NetUp>("net_up", nullptr),
      Column<&Beat::NetDown>("net_down", nullptr),
      Column<&Beat::LastError>("last_error", "error"),
      Column<&Beat::XrayState>("xray_state", "xrayState"),
      Column<&Beat::XrayError>("xray_error", "xrayError"),
      Column<&Beat::ClockAheadSecs>("clock_ahead_secs", "clockAheadSecs").OmitEmpty(),
      Nested<&Beat::Fault>("fault").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> NodeSummary::Fields() {
  // There are only keys, as a summary has no table. Load, uptime, network rates and the last error
  // are inherited from NodeHealth, but not reported.
  static constexpr Field fields[] = {
      Key<&NodeSummary::Guid>("guid"),
      Key<&NodeSummary::ParentGuid>("parentGuid"),
      Key<&NodeSummary::Name>("name"),
      Key<&NodeSummary::Address>("address"),
      Key<&NodeSummary::Scheme>("scheme"),
      Key<&NodeSummary::Port>("port"),
      Key<&NodeSummary::Status>("status"),
      Key<&NodeSummary::LastHeartbeat>("lastHeartbeat").Means(InUnixSeconds),
      Key<&NodeSummary::LatencyMs>("latencyMs"),
      Key<&NodeSummary::PanelVersion>("panelVersion"),
      Key<&NodeSummary::XrayVersion>("xrayVersion"),
      Key<&NodeSummary::XrayState>("xrayState"),
      Key<&NodeSummary::XrayError>("xrayError").OmitEmpty(),
  };
  return fields;
}
