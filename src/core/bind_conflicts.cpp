#include "core/bind_conflicts.h"

#include <map>
#include <set>

#include "base/text.h"
#include "model/ports.h"

namespace core {
namespace {

// What an inbound takes, read only when another one has its port.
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

// What a pair takes, whoever it is.
auto pairKey(const BindConflict& conflict) {
  const auto [first, second] = std::minmax(conflict.Listen, conflict.ListenB);
  return std::tuple<std::int64_t, std::string, std::string, unsigned>(conflict.Port, first, second,
                                                                      conflict.Shared);
}

}  // namespace

std::string BindConflict::Text() const {
  return fmt::format("inbounds {} and {} both bind {}:{} ({})", Quoted(TagA), Quoted(TagB),
                     IsAnyListen(Listen) ? "*" : Listen, Port, TransportTagSuffix(Shared));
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

}  // namespace core
