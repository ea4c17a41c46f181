#include "notify/figures.h"

#include <ifaddrs.h>
#include <net/if.h>

#include "base/text/text.h"
#include "core/service.h"
#include "host/public_address.h"
#include "net/io/socket_address.h"

namespace notify {
namespace {

constexpr std::int64_t gigabyte = 1LL << 30;
constexpr std::int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour;

bool isLoopback(const net::Ip& ip) { return ip.IsV4() ? ip.Text().starts_with("127.") : ip.Text() == "::1"; }
bool isLinkLocal(const net::Ip& ip) { return ip.Bytes[0] == 0xFE && (ip.Bytes[1] & 0xC0) == 0x80; }

}  // namespace

std::string FormatAmount(std::int64_t bytes) { return FormatTraffic(bytes); }

std::pair<std::int64_t, const char*> InLargestUnit(std::int64_t time) {
  if (time >= day) return {time / day, "tgbot.days"};
  return time < hour ? std::pair(time / minute, "tgbot.minutes") : std::pair(time / hour, "tgbot.hours");
}

std::string HostName(const std::string& ifUnknown) {
  std::string name = host::MachineName();
  return name.empty() ? ifUnknown : name;
}

InterfaceAddresses GetInterfaceAddresses(LoopbackInterface loopback) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return {};
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
  InterfaceAddresses addresses;
  for (const ifaddrs* next = list; next; next = next->ifa_next) {
    const int family = next->ifa_addr ? next->ifa_addr->sa_family : AF_UNSPEC;
    const bool isIp = family == AF_INET || family == AF_INET6;
    if (!isIp || !(next->ifa_flags & IFF_UP)) continue;
    if (next->ifa_flags & IFF_LOOPBACK && loopback == LoopbackInterface::Skip) continue;
    const net::Ip ip = net::EndpointOf(*next->ifa_addr).Ip;
    if (isLoopback(ip)) continue;
    if (ip.IsV4()) addresses.V4.push_back(ip.Text());
    else if (!isLinkLocal(ip)) addresses.V6.push_back(ip.Text());
  }
  return addresses;
}

std::int64_t CountOnlineClients(core::XrayService& xray) {
  return xray.IsXrayRunning() ? std::ssize(xray.Online().GetOnlineClients()) : 0;
}

std::string NameOf(const store::InboundOverview& inbound) {
  return inbound.Remark.empty() ? fmt::format("#{}", inbound.Id) : inbound.Remark;
}

Margin ReadMargin(const store::Settings& settings) {
  const auto inRange = [](const Result<std::int64_t>& number) {
    return std::clamp<std::int64_t>(number.value_or(0), 0, 1'000'000);
  };
  return {.Traffic = inRange(settings.Get<&AllSetting::TrafficDiff>()) * gigabyte,
          .Time = inRange(settings.Get<&AllSetting::ExpireDiff>()) * day};
}

}  // namespace notify
