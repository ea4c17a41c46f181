// A node, which is another panel that this one manages, and the summary in which a panel reports its nodes.
//
// As JSON, a node is what the pages show of it: without its API token and without this panel's bookkeeping.
#pragma once

#include <map>

#include "base/json/fields.h"
#include "base/time/time.h"

// What the latest probe of a node has found out.
struct NodeHealth {
  std::int64_t LastHeartbeat = 0;  // when it was probed, whether it answered or not, in seconds
  std::int64_t LatencyMs = 0;
  std::string XrayVersion;
  std::string PanelVersion;
  double CpuPct = 0;
  double MemPct = 0;
  std::int64_t UptimeSecs = 0;
  std::vector<std::string> UnavailableMetrics;
  std::int64_t NetUp = 0;
  std::int64_t NetDown = 0;
  std::string LastError;  // why it is offline
  std::string XrayState;
  std::string XrayError;
  std::int64_t ClockAheadSecs = 0;  // of this panel's; 0 also if they differ by less than a minute
};

// A change that a node refuses to take from this panel, and why.
struct NodeRefusal {
  std::int64_t InboundId = 0;  // here; it may be deleted
  std::string Reason;

  bool operator==(const NodeRefusal&) const = default;
  static std::span<const Field> Fields();
};

struct Node : NodeHealth {
  std::int64_t Id = 0;
  std::string Name;
  std::string Remark;
  std::string Scheme;  // "http", "https"
  std::string Address;
  std::int64_t Port = 0;
  std::string BasePath;
  std::string ApiToken;  // as stored: plain or encrypted, see base/secrets/sealing.h
  bool Enable = true;
  bool AllowPrivateAddress = false;
  std::string TlsVerifyMode = "verify";  // "verify", "skip", "pin", "mtls"
  std::string PinnedCertSha256;
  std::string InboundSyncMode = "all";  // "all", "selected"
  std::vector<std::string> InboundTags;
  std::string OutboundTag;
  std::string Guid;
  std::string DataId;  // see store::NoteNodeData
  bool HasOtherCalendar = false;  // than this panel, which therefore renews the node's clients itself
  std::string Status = "unknown";  // "unknown", "online", "offline"

  bool ConfigDirty = false;  // changes of its inbounds have yet to be pushed to it
  UnixMs ConfigDirtyAt = 0;
  std::int64_t InboundsAdoptedAt = 0;  // unused; older panels need the column
  bool DownNotified = false;

  // Computed on request, not stored.
  bool HasApiToken = false;
  std::int64_t InboundCount = 0;
  std::int64_t ClientCount = 0;
  std::int64_t OnlineCount = 0;
  std::int64_t ActiveCount = 0;
  std::int64_t DisabledCount = 0;
  std::int64_t DepletedCount = 0;
  std::string ParentGuid;
  bool Transitive = false;
  UnixMs SilentSince = 0;  // it answers, but has not reported its traffic since
  std::string SilentReason;
  std::vector<NodeRefusal> Refusals;
  UnixMs CreatedAt = 0;
  UnixMs UpdatedAt = 0;

  static constexpr const char* Table = "nodes";
  static std::span<const Field> Fields();
};

// What a node's online clients and their addresses are filed under: its GUID, or "node:3" for node 3 if it
// has none or shares it, as cloned servers do.
std::string EffectiveNodeGuid(const Node& node, const std::vector<std::string>& ambiguous);

// Returns the GUIDs that several of the nodes report, or that are this panel's own.
std::vector<std::string> AmbiguousNodeGuids(const std::vector<Node>& nodes, const std::string& ownGuid);

// Returns "node:3" for node 3.
std::string NodeKey(std::int64_t nodeId);

// The outcome of a probe. Saving it updates these columns of the node's row. Its JSON is what the pages show
// of a test.
struct NodeHeartbeat : NodeHealth {
  std::int64_t Id = 0;
  std::string Status = "offline";  // "online", "offline"
  std::string Guid;  // not saved with the rest, as a node that is offline keeps its GUID
  std::string Process;  // tells the panel's process from all others; "" from an older one. Not saved
  std::optional<::Fault> Fault;  // which value of the node is to blame if it is offline. Not saved
  std::map<std::string, std::string> LeftOut;  // why inbounds aren't served, by tag there. Not saved
  std::vector<std::string> BeyondIPs;  // clients whom it keeps within their IP limits. Not saved
  std::chrono::steady_clock::time_point Began = std::chrono::steady_clock::now();  // Not saved

  static constexpr const char* Table = "nodes";
  static std::span<const Field> Fields();
};

// What a panel reports to its master about one of its own nodes. Its JSON has only a part of the health.
struct NodeSummary : NodeHealth {
  std::string Guid;
  std::string ParentGuid;
  std::string Name;
  std::string Address;
  std::string Scheme;
  std::int64_t Port = 0;
  std::string Status;

  static std::span<const Field> Fields();
};
