#include "core/config/bind_conflicts.h"

#include <cstring>
#include <filesystem>
#include <map>
#include <set>

#include <netdb.h>
#include <sys/socket.h>

#include "base/descriptor.h"
#include "base/text.h"
#include "core/config/socket_files.h"
#include "model/ports.h"

namespace core {
namespace {

// The address and transports that an inbound binds.
struct Socket {
  const InboundConfig* Inbound;
  Bind Address;
  unsigned Transports = 0;
};

Socket socketOf(const InboundConfig& inbound) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(json::value());
  const json::value settings = ParseJson(inbound.Settings.Text).value_or(json::value());
  const json::value listen = ParseJson(inbound.Listen.Text).value_or(json::value());
  const std::string address = listen.is_string() ? std::string(listen.get_string()) : "";
  const std::string protocol = inbound.Protocol == "socks" ? "mixed" : inbound.Protocol;
  return {&inbound, {address, StreamV6Only(stream)}, InboundTransports(protocol, stream, settings)};
}

void compare(const Socket& a, const Socket& b, std::vector<BindConflict>& conflicts) {
  const unsigned shared = a.Transports & b.Transports;
  if (!shared || !ListenOverlaps(a.Address, b.Address)) return;
  conflicts.push_back({.TagA = a.Inbound->Tag,
                       .TagB = b.Inbound->Tag,
                       .Listen = a.Address.Listen,
                       .ListenB = b.Address.Listen,
                       .Port = a.Inbound->Port,
                       .Shared = shared});
}

std::string displayListen(const std::string& listen) { return IsAnyListen(listen) ? "*" : listen; }

// Identifies a conflict regardless of tags and order.
auto pairKey(const BindConflict& conflict) {
  const auto [first, second] = std::minmax(conflict.Listen, conflict.ListenB);
  return std::tuple<std::int64_t, std::string, std::string, unsigned>(conflict.Port, first, second,
                                                                      conflict.Shared);
}

// Binds as the core does, but doesn't listen. Returns errno, or 0.
int bindError(const std::string& address, std::int64_t port, Transports transport) {
  addrinfo wanted{};
  wanted.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV;
  wanted.ai_socktype = transport == Tcp ? SOCK_STREAM : SOCK_DGRAM;
  addrinfo* found = nullptr;
  if (::getaddrinfo(address.c_str(), std::to_string(port).c_str(), &wanted, &found) != 0) return 0;
  const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> where(found, ::freeaddrinfo);

  const Descriptor socket(::socket(where->ai_family, where->ai_socktype | SOCK_CLOEXEC, 0));
  const int on = 1;
  for (const int option : {SO_REUSEADDR, SO_REUSEPORT})
    ::setsockopt(socket.Get(), SOL_SOCKET, option, &on, sizeof on);
  if (where->ai_family == AF_INET6) ::setsockopt(socket.Get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
  return ::bind(socket.Get(), where->ai_addr, where->ai_addrlen) == 0 ? 0 : errno;
}

Result<void> checkSocketFolder(const std::string& path) {
  std::error_code error;
  if (std::filesystem::exists(std::filesystem::path(path).parent_path(), error) || error) return {};
  return Fail("can't bind {}: its folder does not exist", path);
}

// Its port is 0 if the configuration has no such listener.
InboundConfig metricsListener(const Config& config) {
  const std::string listen(FindText(ParseJson(config.Metrics.Text).value_or(nullptr), "listen"));
  const std::size_t colon = listen.rfind(':');
  if (colon == listen.npos) return {};
  std::string host = listen.substr(0, colon);
  std::erase_if(host, [](char sign) { return sign == '[' || sign == ']'; });
  return {.Listen = {Quoted(host)}, .Port = ParseInteger(listen.substr(colon + 1)).value_or(0)};
}

}  // namespace

std::string BindConflict::Text() const {
  return fmt::format("inbounds {} and {} both bind {}:{} ({})", Quoted(TagA), Quoted(TagB),
                     displayListen(Listen), Port, TransportTagSuffix(Shared));
}

std::vector<BindConflict> RawBindConflicts(const Config& config) {
  std::map<std::int64_t, std::vector<const InboundConfig*>> byPort;
  for (const InboundConfig& inbound : config.InboundConfigs)
    if (inbound.Port > 0) byPort[inbound.Port].push_back(&inbound);

  std::vector<BindConflict> conflicts;
  for (const auto& [port, inbounds] : byPort) {
    if (inbounds.size() < 2) continue;
    std::vector<Socket> sockets;
    for (const InboundConfig* inbound : inbounds) {
      sockets.push_back(socketOf(*inbound));
      for (std::size_t i = 0; i + 1 < sockets.size(); ++i) compare(sockets[i], sockets.back(), conflicts);
    }
  }
  std::ranges::stable_sort(conflicts, {}, [](const BindConflict& conflict) {
    return std::tie(conflict.Port, conflict.TagA, conflict.TagB);
  });
  return conflicts;
}

std::vector<BindConflict> BindConflicts(const Config& next, const Config* running) {
  std::vector<BindConflict> conflicts = RawBindConflicts(next);
  if (conflicts.empty() || !running) return conflicts;
  std::set<decltype(pairKey(conflicts[0]))> known;
  for (const BindConflict& conflict : RawBindConflicts(*running)) known.insert(pairKey(conflict));
  std::erase_if(conflicts, [&](const BindConflict& conflict) { return known.contains(pairKey(conflict)); });
  return conflicts;
}

Result<void> TryBind(const InboundConfig& inbound) {
  if (const std::string path = SocketPathOf(inbound); !path.empty())
    return path.starts_with('/') ? checkSocketFolder(path) : Result<void>();
  // A TUN device has no socket, and a transparent proxy may bind any address.
  if (inbound.Port <= 0 || inbound.Protocol == "tun" || UsesTproxy(inbound)) return {};
  const Socket socket = socketOf(inbound);
  const std::string address = socket.Address.Listen.empty() ? "0.0.0.0" : socket.Address.Listen;
  for (const Transports transport : {Tcp, Udp}) {
    const int error = socket.Transports & transport ? bindError(address, inbound.Port, transport) : 0;
    if (error == EADDRINUSE || error == EADDRNOTAVAIL)
      return Fail("can't bind {}:{} ({}): {}", displayListen(address), inbound.Port,
                  TransportTagSuffix(transport), LowerAscii(std::strerror(error)));
  }
  return {};
}

Result<void> TryBindMetrics(const Config& next, const Config& running) {
  const InboundConfig listener = metricsListener(next);
  if (listener.Port == metricsListener(running).Port) return {};
  return TryBind(listener);
}

}  // namespace core
