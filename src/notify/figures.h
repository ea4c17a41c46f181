// What the reports of all channels tell about this machine, its inbounds and its clients.
#pragma once

#include "store/panel/settings.h"
#include "store/views/overview.h"

namespace core {
class XrayService;
}  // namespace core

namespace notify {

// Returns an amount of bytes as bots show it, such as "1.50GB". The names of servers in clients' apps hold
// amounts, too, but those are written by FormatTraffic and don't follow a change here.
std::string FormatAmount(std::int64_t bytes);

// Returns a number of milliseconds in the largest unit that fits, such as 3 and "tgbot.days".
std::pair<std::int64_t, const char*> InLargestUnit(std::int64_t time);

std::string HostName(const std::string& ifUnknown = "");

// The addresses of all interfaces that are up, but for 127.0.0.1 and its like and the link-local ones of
// IPv6.
struct InterfaceAddresses {
  std::vector<std::string> V4;
  std::vector<std::string> V6;
};
enum class LoopbackInterface { Skip, Include };  // some servers have their public address there
InterfaceAddresses GetInterfaceAddresses(LoopbackInterface loopback);

// Returns 0 while the core is stopped.
std::int64_t CountOnlineClients(core::XrayService& xray);

// Returns the inbound's remark, or "#7" for one without.
std::string NameOf(const store::InboundOverview& inbound);

// When an inbound or a client counts as running out.
struct Margin {
  std::int64_t Traffic = 0;  // bytes that are left of the quota
  std::int64_t Time = 0;  // milliseconds that are left
};
Margin ReadMargin(const store::Settings& settings);

// Takes an inbound or a traffic row. One that has run out already counts too.
template <class Limited>
bool IsRunningOut(const Limited& row, const Margin& margin, UnixMs now) {
  return (row.ExpiryTime > 0 && row.ExpiryTime - now < margin.Time) ||
         (row.Total > 0 && row.Total - row.Up - row.Down < margin.Traffic);
}

// Counts inbounds or clients, and those among them that are disabled or running out.
struct Tally {
  std::int64_t Total = 0;
  std::int64_t Disabled = 0;
  std::int64_t RunningOut = 0;  // and enabled

  // Returns whether the row is running out.
  template <class Limited>
  bool Add(const Limited& row, const Margin& margin, UnixMs now) {
    const bool isRunningOut = row.Enable && IsRunningOut(row, margin, now);
    ++Total;
    Disabled += !row.Enable;
    RunningOut += isRunningOut;
    return isRunningOut;
  }
};

}  // namespace notify
