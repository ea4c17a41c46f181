// The payloads that events carry in addition to their type and source.
#pragma once

#include <cstdint>
#include <string>

struct LoginEventData {  // "login.attempt"; the source is the address
  std::string Username;  // escaped for HTML
  std::string IP;
  std::string Time;
  std::string Status;  // "success" or "fail"
  std::string Reason;
};

struct OutboundHealthData {  // "outbound.up", "outbound.down"; the source is the tag
  std::int64_t Delay = 0;  // ms
  std::string Error;
};

struct SystemMetricData {  // "cpu.high", "memory.high"
  double Percent = 0;
  int Threshold = 0;
};

struct NodeHealthData {  // "node.up", "node.down"; the source is the node's name
  std::int64_t NodeId = 0;
  std::int64_t LatencyMs = 0;
  double CpuPct = 0;
  double MemPct = 0;
  std::string XrayState;
  std::string XrayError;
};
