// A snapshot of the machine, the core and the panel. The overview page shows it, and a master polls it from
// its nodes.
#pragma once

#include "core/trial/refusals.h"
#include "host/machine.h"
#include "host/public_address.h"

namespace host {

// Bytes and packets per second.
struct NetRates {
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  std::int64_t PktUp = 0;
  std::int64_t PktDown = 0;

  static std::span<const Field> Fields();
};

struct XrayStatus {
  std::string State;  // "running", "stop" or "error"
  std::string ErrorMsg;  // while running: what is held back or left out, if anything
  std::string Version;
  core::RefusedInbounds LeftOut;
  core::RefusedOutbounds LeftOutOutbounds;
  std::string Obstacle;  // to ending the connections of one client alone, see core::Connections

  static std::span<const Field> Fields();
};

struct AmneziaWGStatus {
  bool Configured = false;  // this panel has an enabled inbound of it
  bool Running = false;

  static std::span<const Field> Fields();
};

// What can be switched on and not work, in the order in which the pages tell it.
enum class Part {
  Nodes,
  LeftOut,
  Subscriptions,
  Certificate,
  EndedCertificate,
  EndingCertificate,
  Telegram,
  Discord,
  Mail,
  Reality,
  TrafficReport,
  Ldap,
  Expiry,
  Copy,
  Claim,
  Database,
};
using Troubles = std::map<Part, std::string>;  // the reasons; "" for what works

struct Trouble {
  std::string Part;  // such as "subscriptions" or "telegram"
  std::string Reason;

  static std::span<const Field> Fields();
};

struct AppStats {
  std::int64_t Threads = 0;  // of the panel's process
  std::int64_t Mem = 0;  // bytes
  std::int64_t Uptime = 0;  // of the core, in seconds; 0 while it doesn't run

  static std::span<const Field> Fields();
};

// What could not be read is zero.
struct Status {
  std::string ResourceScope;  // the kind of container that the figures describe; "" for a whole machine
  std::vector<std::string> UnavailableMetrics;  // which of "cpu", "swap" and "uptime" the container hides
  double Cpu = 0;  // percent, smoothed
  std::int64_t CpuCores = 0;
  std::int64_t LogicalPro = 0;
  double CpuSpeedMhz = 0;
  Usage Mem;
  Usage Swap;
  Usage Disk;
  bool DiskFull = false;  // the disk of the database, so that the panel uses what it had kept aside
  bool DiskLacksFiles = false;  // the full disk has space, but no inodes left
  bool ClockJumped = false;  // the clock was changed, and isn't trusted yet
  bool HasOtherUsers = false;  // besides the first, there are some who can log in
  std::string Lead;  // why the panel may not lead its nodes, see store/panel/lead.h; "" if it does
  DiskCounters DiskIO;
  DiskCounters DiskTraffic;
  XrayStatus Xray;
  std::vector<Trouble> Troubles;  // beside those of the core
  AmneziaWGStatus AmneziaWG;
  std::string PanelVersion;
  std::string PanelGuid;
  std::int64_t Uptime = 0;  // of the machine, in seconds
  std::vector<double> Loads;  // over 1, 5 and 15 minutes; empty if unknown
  std::int64_t TcpCount = 0;
  std::int64_t UdpCount = 0;
  NetRates NetIO;
  NetCounters NetTraffic;
  PublicIPs PublicIP;
  std::vector<std::string> BeyondIPs;
  host::AppStats AppStats;

  bool MetricAvailable(std::string_view name) const { return !std::ranges::count(UnavailableMetrics, name); }

  static std::span<const Field> Fields();
};

}  // namespace host
