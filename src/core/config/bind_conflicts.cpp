#include "core/config/bind_conflicts.h"

#include <array>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>

#include <netdb.h>
#include <sys/socket.h>

#include "base/c_library.h"
#include "base/files/descriptor.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "core/config/socket_files.h"
#include "model/ports.h"
#include "model/stream/rules.h"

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
  // Over such a transport, the assembly leaves Shadowsocks with the network "tcp", which still means a UDP
  // socket.
  const unsigned transports = StreamUsesUdp(stream) ? Udp : InboundTransports(protocol, stream, settings);
  return {&inbound, {address, StreamV6Only(stream)}, transports};
}

// An inbound on a Unix socket has a port, too, but doesn't bind it.
bool isOnPort(const Socket& socket) { return SocketPathOf(*socket.Inbound).empty(); }

void compare(const Socket& a, const Socket& b, std::vector<BindConflict>& conflicts) {
  const unsigned shared = a.Transports & b.Transports;
  if (!shared || !ListenOverlaps(a.Address, b.Address) || isOnPort(a) != isOnPort(b)) return;
  conflicts.push_back({.TagA = a.Inbound->Tag,
                       .TagB = b.Inbound->Tag,
                       .Listen = a.Address.Listen,
                       .ListenB = b.Address.Listen,
                       .Port = a.Inbound->Port,
                       .Shared = shared});
}

std::string addressOf(const Socket& socket) {
  return socket.Address.Listen.empty() ? "0.0.0.0" : socket.Address.Listen;
}

std::string displayListen(const std::string& listen) { return IsAnyListen(listen) ? "*" : listen; }

// Identifies a conflict regardless of tags and order.
auto pairKey(const BindConflict& conflict) {
  const auto [first, second] = std::minmax(conflict.Listen, conflict.ListenB);
  return std::tuple<std::int64_t, std::string, std::string, unsigned>(conflict.Port, first, second,
                                                                      conflict.Shared);
}

enum class Sharing { AsTheCore, None };

// Binds as the core does, but doesn't listen. Returns errno, or 0.
int bindError(const std::string& address, std::int64_t port, Transports transport,
              Sharing sharing = Sharing::AsTheCore) {
  addrinfo wanted{};
  wanted.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV;
  wanted.ai_socktype = transport == Tcp ? SOCK_STREAM : SOCK_DGRAM;
  addrinfo* found = nullptr;
  if (::getaddrinfo(address.c_str(), std::to_string(port).c_str(), &wanted, &found) != 0) return 0;
  const Owned<addrinfo, ::freeaddrinfo> where(found);

  const Descriptor socket(::socket(where->ai_family, where->ai_socktype | SOCK_CLOEXEC, 0));
  const int on = 1;
  for (const int option : {SO_REUSEADDR, SO_REUSEPORT})
    if (sharing == Sharing::AsTheCore) ::setsockopt(socket.Get(), SOL_SOCKET, option, &on, sizeof on);
  if (where->ai_family == AF_INET6) ::setsockopt(socket.Get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
  return ::bind(socket.Get(), where->ai_addr, where->ai_addrlen) == 0 ? 0 : errno;
}

Result<void> checkSocketPath(const std::string& path) {
  std::error_code error;
  if (!std::filesystem::exists(std::filesystem::path(path).parent_path(), error) && !error)
    return FailAt({"listen"}, "can't bind {}: its folder does not exist", path);
  // The core locks this file, which empties it, and deletes it at its end.
  const std::string lock = path + ".lock";
  if (const auto size = std::filesystem::file_size(lock, error); error || size == 0) return {};
  return FailAt({"listen"}, "can't bind {}: {} belongs to another program", path, lock);
}

// Reads "host:port" as the core does. A port that is missing or has a service's name becomes 0.
std::optional<std::pair<std::string, std::int64_t>> readAddress(const std::string& text) {
  const auto parts = SplitHostPort(text);
  if (!parts || parts->Host == "*") return std::nullopt;
  const std::string host(parts->Host);
  const std::string_view port = parts->Port;
  if (port.empty() || std::isalpha(static_cast<unsigned char>(port.front()))) return std::pair(host, 0);
  const auto number = ParseInteger(port);
  if (!number || *number < 0 || *number > 65535) return std::nullopt;
  return std::pair(host, *number);
}

std::string listenOf(const RawJson& section) {
  return std::string(FindText(ParseJson(section.Text).value_or(nullptr), "listen"));
}

// Returns the listener in the form of an inbound, with port 0 if `listen` is empty.
Result<InboundConfig> listenerAt(const std::string& listen, const char* tag) {
  if (listen.empty()) return InboundConfig();
  const auto address = readAddress(listen);
  if (!address) return Fail("{} is not an address with a port, such as 127.0.0.1:11111", Quoted(listen));
  return InboundConfig{.Listen = {Quoted(address->first)}, .Port = address->second, .Tag = tag};
}

Result<InboundConfig> metricsListener(const Config& config) {
  return listenerAt(listenOf(config.Metrics), MetricsListener);
}

Result<InboundConfig> apiListener(const Config& config) {
  const std::string listen = listenOf(config.API);
  InboundConfig onSocket{.Listen = {Quoted(listen)}};
  return SocketPathOf(onSocket).empty() ? listenerAt(listen, "api.listen") : std::move(onSocket);
}

}  // namespace

std::string BindConflict::Text() const {
  return fmt::format("inbounds {} and {} both bind {}:{} ({})", Quoted(TagA), Quoted(TagB),
                     displayListen(Listen), Port, TransportTagSuffix(Shared));
}

std::vector<BindConflict> RawBindConflicts(const Config& config) {
  const InboundConfig others[] = {metricsListener(config).value_or(InboundConfig()),
                                  apiListener(config).value_or(InboundConfig())};
  std::map<std::int64_t, std::vector<const InboundConfig*>> byPort;
  const auto group = [&](const InboundConfig& listener) {
    if (listener.Port > 0) byPort[listener.Port].push_back(&listener);
  };
  std::ranges::for_each(others, group);
  std::ranges::for_each(config.InboundConfigs, group);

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

bool MayBind(const InboundConfig& inbound) {
  const Socket socket = socketOf(inbound);
  return std::ranges::none_of(std::array{Tcp, Udp}, [&](Transports transport) {
    return socket.Transports & transport && bindError(addressOf(socket), inbound.Port, transport) == EACCES;
  });
}

Result<void> TryBind(const InboundConfig& inbound) {
  if (const std::string path = SocketPathOf(inbound); !path.empty())
    return path.starts_with('/') ? checkSocketPath(path) : Result<void>();
  // A TUN device has no socket, and a transparent proxy may bind any address.
  if (inbound.Port <= 0 || inbound.Protocol == "tun" || UsesTproxy(inbound)) return {};
  const Socket socket = socketOf(inbound);
  const std::string address = addressOf(socket);
  for (const Transports transport : {Tcp, Udp}) {
    const int error = socket.Transports & transport ? bindError(address, inbound.Port, transport) : 0;
    if (error == EADDRINUSE || error == EADDRNOTAVAIL)
      return FailAt(error == EADDRINUSE ? Fault{"port", "busy"} : Fault{"listen", "foreign"},
                    "can't bind {}:{} ({}): {}", displayListen(address), inbound.Port,
                    TransportTagSuffix(transport), LowerAscii(std::strerror(error)));
  }
  return {};
}

std::optional<net::Endpoint> FindHttp3Socket(const InboundConfig& inbound) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(json::value());
  if (FindText(stream, "network") != "xhttp" || !StreamUsesUdp(stream)) return std::nullopt;
  const std::string listen = socketOf(inbound).Address.Listen;
  const std::string address = IsAnyListen(listen) ? "0.0.0.0" : listen;
  if (bindError(address, inbound.Port, Udp, Sharing::None) != EADDRINUSE) return std::nullopt;
  return net::Endpoint{net::Ip::Parse(address).value_or(net::Ip()), static_cast<std::uint16_t>(inbound.Port)};
}

Result<void> TryBindMetrics(const Config& next, const Config& running) {
  const InboundConfig listener = TRY(metricsListener(next));
  const auto earlier = metricsListener(running);
  return earlier && earlier->Port == listener.Port ? Result<void>() : TryBind(listener);
}

Result<void> TryBindApi(const Config& config) { return TryBind(TRY(apiListener(config))); }

}  // namespace core
