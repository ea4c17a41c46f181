/*
 * Defines how a status and its parts appear in JSON. Each Fields function returns a table that
 * ties members to their JSON names, and the table of Status nests those of its parts, so one call
 * for Status describes the whole tree. Only the loads have functions of their own, because an
 * unknown value has to look different from a list of zeros there.
 */
#include "host/status.h"

#include "model/meanings.h"

namespace host {
namespace {

// Writes null when no loads are known, and otherwise an array such as [0.5, 0.25, 0.1]. The
// pointer has lost its type on the way through the table and is cast back unchecked, so this
// function belongs in the table of Status alone.
void writeLoads(std::string& text, const void* status) {
  const std::vector<double>& loads = static_cast<const Status*>(status)->Loads;
  AppendJson(text, loads.empty() ? json::value() : json::value_from(loads));
}

// Changes the status only after the text has been parsed and converted as a whole: for [1, "x"] it
// fails, and the previous loads stay as they were.
Result<void> readLoads(std::string_view text, void* status) {
  const auto loads = json::try_value_to<std::vector<double>>(TRY(ParseJson(text)));
  if (!loads) return Fail("loads is no list of numbers");
  static_cast<Status*>(status)->Loads = *loads;
  return {};
}

}  // namespace

std::span<const Field> NetRates::Fields() {
  // The table is static because the returned span merely points to it; a local one would be gone
  // before the caller reads it. The same holds for the other tables below.
  static constexpr Field fields[] = {
      Key<&NetRates::Up>("up").Means("in bytes per second"),
      Key<&NetRates::Down>("down").Means("in bytes per second"),
      Key<&NetRates::PktUp>("pktUp").Means("in packets per second"),
      Key<&NetRates::PktDown>("pktDown").Means("in packets per second"),
  };
  return fields;
}

std::span<const Field> XrayStatus::Fields() {
  // The last three are marked OmitEmpty, so a core that has left nothing out and knows no obstacle
  // adds none of them to the JSON.
  static constexpr Field fields[] = {
      Key<&XrayStatus::State>("state"),
      Key<&XrayStatus::ErrorMsg>("errorMsg"),
      Key<&XrayStatus::Version>("version"),
      Nested<&XrayStatus::LeftOut>("leftOut").OmitEmpty(),
      Nested<&XrayStatus::LeftOutOutbounds>("leftOutOutbounds").OmitEmpty(),
      Key<&XrayStatus::Obstacle>("obstacle").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> AmneziaWGStatus::Fields() {
  static constexpr Field fields[] = {
      Key<&AmneziaWGStatus::Configured>("configured"),
      Key<&AmneziaWGStatus::Running>("running"),
  };
  return fields;
}

// The part is written as plain text, and TroubleLog compares it with names such as "nodes" and
// "leftOut". Whoever changes the spelling of a part has to change it there as well.
std::span<const Field> Trouble::Fields() {
  static constexpr Field fields[] = {
      Key<&Trouble::Part>("part"),
      Key<&Trouble::Reason>("reason"),
  };
  return fields;
}

std::span<const Field> AppStats::Fields() {
  static constexpr Field fields[] = {
      Key<&AppStats::Threads>("threads"),
      Key<&AppStats::Mem>("mem").Means(InBytes),
      Key<&AppStats::Uptime>("uptime").Means("of the core, in seconds"),
  };
  return fields;
}

std::span<const Field> Status::Fields() {
  // A master reads these names from its nodes, so a renamed key would no longer be found by a
  // panel that knows the former one. Flags and texts that matter only when set carry OmitEmpty.
  // Plain figures such as cpu or tcpCount do not, since zero is a value there, be it measured or
  // for want of a reading.
  static constexpr Field fields[] = {
      Key<&Status::ResourceScope>("resourceScope").OmitEmpty(),
      Key<&Status::UnavailableMetrics>("unavailableMetrics").OmitEmpty(),
      Key<&Status::Cpu>("cpu").Means(InPercent),
      Key<&Status::CpuCores>("cpuCores"),
      Key<&Status::LogicalPro>("logicalPro"),
      Key<&Status::CpuSpeedMhz>("cpuSpeedMhz"),
      Nested<&Status::Mem>("mem"),
      Nested<&Status::Swap>("swap"),
      Nested<&Status::Disk>("disk"),
      Key<&Status::DiskFull>("diskFull").OmitEmpty(),
      Key<&Status::DiskLacksFiles>("diskLacksFiles").OmitEmpty(),
      Key<&Status::ClockJumped>("clockJumped").OmitEmpty(),
      Key<&Status::HasOtherUsers>("hasOtherUsers")
          .Means("somebody besides the operator can log in, maybe by a restored backup")
          .OmitEmpty(),
      Key<&Status::Lead>("lead").OmitEmpty(),
      Nested<&Status::DiskIO>("diskIO").Means("in bytes per second"),
      Nested<&Status::DiskTraffic>("diskTraffic").Means("in bytes since the machine has started"),
      Nested<&Status::Xray>("xray"),
      Nested<&Status::Troubles>("troubles").OmitEmpty(),
      Nested<&Status::AmneziaWG>("amneziawg"),
      Key<&Status::PanelVersion>("panelVersion"),
      Key<&Status::PanelGuid>("panelGuid"),
      Key<&Status::Uptime>("uptime").Means("of the machine, in seconds"),
      {.Json = "loads", .Write = writeLoads, .Read = readLoads},
      Key<&Status::TcpCount>("tcpCount"),
      Key<&Status::UdpCount>("udpCount"),
      Nested<&Status::NetIO>("netIO"),
      Nested<&Status::NetTraffic>("netTraffic"),
      Nested<&Status::PublicIP>("publicIP"),
      Key<&Status::BeyondIPs>("beyondIps")
          .Means("clients who are kept within their IP limits just now")
          .OmitEmpty(),
      Nested<&Status::AppStats>("appStats"),
  };
  return fields;
}

}  // namespace host
