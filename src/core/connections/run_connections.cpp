#include "core/connections/run_connections.h"

#include <linux/filter.h>

#include "base/logger.h"
#include "base/tasks.h"
#include "core/connections/datagram_filter.h"
#include "model/ports.h"
#include "model/stream/rules.h"

namespace core {
namespace {

using namespace std::chrono_literals;

// The core logs a connection a moment after it has let the client in.
constexpr auto logDelay = 50ms;

// Afterwards a router may give the port to somebody else.
constexpr UnixMs barTime = 60'000;

// The core keeps an association of Shadowsocks for 5 min after its last datagram, from whomever that is.
constexpr UnixMs shadowsocksBarTime = 310'000;
constexpr auto tidyTime = 5s;

// An app that is in use connects more often.
constexpr UnixMs unseenTime = 10 * 60 * 1000;

bool isNamed(const Door& door) {
  constexpr std::string_view nameless[] = {"socks", "http", "mixed", "tunnel", "dokodemo-door"};
  return std::ranges::find(nameless, door.Protocol) == std::end(nameless);
}

std::set<std::string> bytesOf(const std::vector<std::string>& addresses) {
  std::set<std::string> bytes;
  for (const std::string& text : addresses)
    if (std::string address = ReadAddress(text); !address.empty()) bytes.insert(std::move(address));
  return bytes;
}

}  // namespace

// What must end.
struct RunConnections::Search {
  std::set<std::pair<std::int64_t, Peer>> Exact;  // with the core's port
  std::set<Peer> Anywhere;  // on whatever port of the core
  std::set<std::pair<std::int64_t, std::string>> Addresses;  // with the core's port
  std::set<std::int64_t> Ports;
  std::set<std::string> Paths;
  std::map<std::int64_t, std::vector<Peer>> Datagrams;  // by port
  std::set<std::int64_t> ShadowsocksPorts;

  bool IsMeant(const Connection& connection) const {
    if (!connection.Path.empty()) return Paths.contains(connection.Path);
    return Ports.contains(connection.Port) || Exact.contains({connection.Port, connection.From}) ||
           Anywhere.contains(connection.From) ||
           Addresses.contains({connection.Port, connection.From.Address});
  }

  bool IsEmpty() const {
    return Exact.empty() && Anywhere.empty() && Addresses.empty() && Ports.empty() && Paths.empty();
  }

  void AddAll(const Door& door, const std::set<std::string>& addresses = {}) {
    for (const std::string& address : addresses) {
      if (door.Transports & Tcp) Addresses.emplace(door.Port, address);
      if (door.Transports & Udp) Datagrams[door.Port].push_back({address, 0});
    }
    if (!addresses.empty()) return;
    if (!door.SocketPath.empty()) Paths.insert(door.SocketPath);
    else if (door.Transports & Tcp) Ports.insert(door.Port);
  }
};

RunConnections::RunConnections(std::unique_ptr<CoreSockets> sockets, Clock clock)
    : sockets_(std::move(sockets)),
      clock_(std::move(clock)),
      tidying_([this](const std::stop_token& stop) { keepTidy(stop); }) {}

RunConnections::~RunConnections() = default;

void RunConnections::Hear(std::string_view line) {
  if (const auto read = ReadAccessLine(line)) visits_.Add(*read, clock_());
}

void RunConnections::Follow(const Config& config) {
  std::set<std::string> hidden;
  for (const InboundConfig& inbound : config.InboundConfigs) {
    const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
    if (AcceptsProxyProtocol(stream) || InboundTransports(inbound.Protocol, stream, nullptr) == Udp)
      hidden.insert(inbound.Tag);
  }
  const std::lock_guard lock(mutex_);
  hidden_ = std::move(hidden);
}

std::vector<Unended> RunConnections::End(std::span<const Leaver> leavers) {
  std::this_thread::sleep_for(logDelay);
  Search search;
  for (const Leaver& leaver : leavers) lookFor(leaver, search);
  const auto isMeant = [&](const Connection& connection) { return search.IsMeant(connection); };
  const Result<void> ended = search.IsEmpty() ? Result<void>() : sockets_->EndIf(isMeant);
  const Result<void> barred = search.Datagrams.empty() ? Result<void>() : bar(search);
  if (ended && barred) return {};

  std::vector<Unended> left;
  for (const Leaver& leaver : leavers) {
    Search own;
    lookFor(leaver, own);
    if (!ended && !own.IsEmpty()) left.push_back({leaver, ended.error().Text});
    else if (!barred && !own.Datagrams.empty()) left.push_back({leaver, barred.error().Text});
  }
  return left;
}

void RunConnections::lookFor(const Leaver& leaver, Search& search) const {
  const Door& door = leaver.Door;
  if (door.Protocol == "wireguard") return;  // the core ends them itself
  const std::set<std::string> addresses = bytesOf(leaver.Addresses);
  if (addresses.empty() && !leaver.Addresses.empty()) return;
  if (leaver.Email.empty() || !isNamed(door)) return search.AddAll(door, addresses);
  if (door.Protocol == "shadowsocks") search.ShadowsocksPorts.insert(door.Port);
  const UnixMs now = clock_();
  for (const auto& [source, latest] : visits_.Of(leaver.Email, door.Tag)) {
    const Peer& from = source.From;
    if (!addresses.empty() && !addresses.contains(from.Address)) continue;
    if (source.IsDatagram || door.Transports == Udp)
      search.Datagrams[door.Port].push_back({from.Address, door.HopsPorts ? std::uint16_t(0) : from.Port});
    else if (door.AcceptsProxyProtocol) search.Anywhere.insert(from);  // on the inbound that hands him on
    else if (from.Port != 0) search.Exact.emplace(door.Port, from);
    else if (now - latest < unseenTime) search.AddAll(door);
  }
}

Result<void> RunConnections::bar(const Search& search) {
  const std::lock_guard lock(barring_);
  const auto before = barred_;
  for (const auto& [port, peers] : search.Datagrams) {
    const UnixMs until = clock_() + (search.ShadowsocksPorts.contains(port) ? shadowsocksBarTime : barTime);
    for (const Peer& peer : peers) barred_[port][peer] = until;
  }
  Result<void> applied = applyBars();
  if (!applied) barred_ = before;  // too many at once must not keep others from being barred
  return applied;
}

// A socket has only one filter, so each gets all that holds for its port.
Result<void> RunConnections::applyBars() const {
  std::map<std::int64_t, DatagramFilter> filters;
  for (const auto& [port, barred] : barred_) {
    std::vector<Peer> peers;
    for (const auto& [peer, until] : barred) peers.push_back(peer);
    filters[port] = DropDatagramsFrom(peers);
  }
  return sockets_->Filter(filters);
}

void RunConnections::liftBars() {
  const std::lock_guard lock(barring_);
  std::size_t lifted = 0;
  for (auto& [port, barred] : barred_)
    lifted += std::erase_if(barred, [now = clock_()](const auto& peer) { return peer.second <= now; });
  if (lifted == 0) return;
  if (const auto applied = applyBars(); !applied)
    logger::Warning("Xray's clients may be locked out on UDP: {}", applied.error().Text);
  std::erase_if(barred_, [](const auto& port) { return port.second.empty(); });
}

void RunConnections::forgetVisits() {
  const UnixMs then = clock_();
  std::set<Peer> open;
  const auto note = [&](const Connection& connection) {
    open.insert(connection.From);
    return false;
  };
  // Where the sockets are out of reach, nobody asks for the visits.
  (void)sockets_->EndIf(note);
  std::set<std::string> hidden;
  {
    const std::lock_guard lock(mutex_);
    hidden = hidden_;
  }
  visits_.Forget(open, then, [&](const std::string& tag) { return hidden.contains(tag); });
}

void RunConnections::Tidy() {
  liftBars();
  if (visits_.IsCrowded()) forgetVisits();
}

void RunConnections::keepTidy(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  while (!changed_.wait_for(lock, stop, tidyTime, [&] { return stop.stop_requested(); })) {
    lock.unlock();
    RunGuarded("the core's connections", [this] { Tidy(); });
    lock.lock();
  }
}

}  // namespace core
