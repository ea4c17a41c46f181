// What a panel tells its master about one of its own nodes.
#pragma once

#include "base/fields.h"

struct NodeSummary {
  std::string Guid;
  std::string ParentGuid;
  std::string Name;
  std::string Address;
  std::string Scheme;
  std::int64_t Port = 0;
  std::string Status;
  std::int64_t LastHeartbeat = 0;  // seconds
  std::int64_t LatencyMs = 0;
  std::string PanelVersion;
  std::string XrayVersion;
  std::string XrayState;
  std::string XrayError;

  static std::span<const Field> Fields();
};
