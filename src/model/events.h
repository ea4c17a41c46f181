// What events carry as their Data, in addition to their type and source. "xray.crash" and "client.disturbs"
// carry what has happened, as a std::string. notify/alert.h makes the operator's alerts of them.
#pragma once

#include <cstdint>
#include <string>

// Of "login.attempt", whose source is the address.
struct LoginEventData {
  std::string Username;  // escaped for HTML
  std::string IP;
  std::string Time;
  std::string Status;  // "success" or "fail"
  std::string Reason;
};

// Of "outbound.up" and "outbound.down", whose source is the tag.
struct OutboundHealthData {
  std::int64_t Delay = 0;  // ms
  std::string Error;
};

// Of "cpu.high" and "memory.high".
struct SystemMetricData {
  double Percent = 0;
};

// Of "node.up" and "node.down", whose source is the node's name.
struct NodeHealthData {
  std::int64_t NodeId = 0;
  std::int64_t LatencyMs = 0;
  double CpuPct = 0;
  double MemPct = 0;
  std::string XrayState;
  std::string XrayError;
};
