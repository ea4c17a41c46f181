#include "core/connections/run_connections.h"

#include <cassert>

#include <linux/filter.h>

#include "base/logging/logger.h"
#include "base/maps.h"
#include "base/mutex.h"
#include "base/text/host_port.h"
#include "base/threads/tasks.h"
#include "core/connections/core_sockets.h"
#include "model/protocols.h"
#include "model/stream/rules.h"
#include "servers/relay/dial.h"

namespace core {
namespace {

using namespace std::chrono_literals;

// The core logs a connection a moment after it has let the client in.
constexpr auto logDelay = 50ms;

// Whether the core still lists a client is asked before his datagrams pass again. They must in the end, as a
// router may give his port to somebody else.
UnixMs barTime(const Door& door) { return std::chrono::milliseconds(FadingTime(door) + 20s).count(); }

constexpr auto tidyTime = 5s;

// Ending somebody takes a look at all of the core's sockets, so it is done less often where they are many:
// after a pause that is so many times as long.
constexpr int pauseOfWatch = 4;

// Within this time a client has shown who he is, and somebody who uses a connection is heard again.
constexpr UnixMs untilNamed = 3'000;
constexpr auto inUse = 5s;

// Apps have fewer flows open at once.
constexpr std::size_t manyFlows = 200;

constexpr std::size_t mostHeard = 1'000'000;

// An app that is in use connects more often.
constexpr UnixMs unseenTime = 10 * 60 * 1000;

bool isNamed(const Door& door) { return ProtocolOf(door.Protocol).HasClients(); }

// The core lists nobody who comes from there.
bool isThisMachine(const net::Ip& ip) {
  static const net::Ip own[] = {net::Ip::Parse("127.0.0.1").value(), net::Ip::Parse("::1").value()};
  return std::ranges::find(own, ip) != std::end(own);
}

// Reads "198.51.100.7" and "[fe80::7%eth0]". Leaves out what is no address.
std::set<net::Ip> read(const std::vector<std::string>& addresses) {
  std::set<net::Ip> read;
  for (const std::string& text : addresses) {
    const std::string_view address = WithoutBrackets(text);
    if (const auto ip = net::Ip::Parse(address.substr(0, address.find('%')))) read.insert(*ip);
  }
  return read;
}

}  // namespace

// What must end.
struct RunConnections::Search {
  std::set<std::pair<std::int64_t, net::Endpoint>> Exact;  // with the core's port
  std::set<net::Endpoint> Anywhere;  // on whatever port of the core, or at a proxy in front of it
  std::set<std::pair<std::int64_t, net::Ip>> Addresses;  // with the core's port
  std::set<std::int64_t> Ports;
  std::set<std::string> Paths;
  Bars Datagrams;
  UnixMs Now = 0;
  bool IsHidden = false;  // a proxy in front keeps some of the leaver's ports to itself

  bool IsMeant(const Connection& connection) const {
    if (!connection.Path.empty()) return Paths.contains(connection.Path);
    return Ports.contains(connection.Port) || Exact.contains({connection.Port, connection.From}) ||
           Anywhere.contains(connection.From) || Addresses.contains({connection.Port, connection.From.Ip});
  }

  bool IsEmpty() const {
    return Exact.empty() && Anywhere.empty() && Addresses.empty() && Ports.empty() && Paths.empty();
  }

  void AddAll(const Leaver& leaver, const std::set<net::Ip>& addresses = {}) {
    const Door& door = leaver.Door;
    for (const net::Ip& address : addresses) {
      if (door.Transports & Tcp) Addresses.emplace(door.Port, address);
      if (door.Transports & Udp) Bar(leaver, {address, 0});
    }
    if (!addresses.empty()) return;
    if (!door.SocketPath.empty()) Paths.insert(door.SocketPath);
    else if (door.Transports & Tcp) Ports.insert(door.Port);
  }

  void Bar(const Leaver& leaver, const net::Endpoint& client) {
    Datagrams[leaver.Door.Port][client] = {leaver.Credential, Now + barTime(leaver.Door)};
  }
};

// `barred_` is what the filters on the core's sockets drop, and is locked while they are attached. A bar ends
// with its time, or when somebody is served again with the credential for which it was made.

RunConnections::RunConnections(std::unique_ptr<CoreSockets> sockets, Clock clock)
    : sockets_(std::move(sockets)),
      clock_(std::move(clock)),
      tidying_([this](const std::stop_token& stop) { keepTidy(stop); }) {}

RunConnections::~RunConnections() = default;

void RunConnections::Hear(std::string_view line) {
  const UnixMs now = clock_();
  if (burst_.Hear(now)) lacksRecords_ = true;
  const auto read = ReadAccessLine(line);
  // The panel's own servers know better where their clients are, and end what they have open.
  if (!read || read->Name.empty() || servers::IsRelaySource(read->From.Ip)) return;
  visits_.Add(*read, now);
  openings_.Add(read->Name, now);
  if (isWatched_) {
    const LockGuard lock(arriving_);
    arrived_.emplace(read->Name, read->InboundTag, read->From.Ip);
    hasArrived_.notify_one();
  }
  if (isThisMachine(read->From.Ip) || read->From.Ip.IsUnspecified()) return;
  const auto heard = heard_.Lock();
  (*heard)[{std::string(read->Name), read->From.Ip}] = now;
}

void RunConnections::Watch(Judge judge) {
  assert(!isWatched_);
  isWatched_ = true;
  watching_ =
      std::jthread([this, judge = std::move(judge)](const std::stop_token& stop) { keepWatch(stop, judge); });
}

void RunConnections::keepWatch(const std::stop_token& stop, const Judge& judge) {
  const auto now = [] { return std::chrono::steady_clock::now(); };
  while (!stop.stop_requested()) {
    Arrivals arrived;
    {
      UniqueLock lock(arriving_);
      hasArrived_.wait(lock, stop, [this]() REQUIRES(arriving_) { return !arrived_.empty(); });
      arrived_.swap(arrived);
    }
    std::vector<Leaver> unwelcome;
    for (const auto& [name, inboundTag, ip] : arrived)
      std::ranges::move(judge({name, inboundTag, Bracketed(ip.Text())}), std::back_inserter(unwelcome));
    // Where a proxy hides his port, others would end with him, as often as he likes.
    std::erase_if(unwelcome, [this](const Leaver& leaver) {
      const auto sources = visits_.Of(leaver.Name, leaver.Door.Tag);
      return std::ranges::any_of(sources, [](const auto& one) { return one.first.From.Port == 0; });
    });
    if (unwelcome.empty()) continue;
    const auto start = now();
    RunGuarded("the core's connections", [&] { end(unwelcome); });
    std::this_thread::sleep_for(pauseOfWatch * (now() - start));
  }
}

void RunConnections::Follow(const Config& config) {
  std::set<std::string> hidden;
  for (const InboundConfig& inbound : config.InboundConfigs) {
    const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
    if (AcceptsProxyProtocol(stream) || InboundTransports(inbound.Protocol, stream, nullptr) == Udp)
      hidden.insert(inbound.Tag);
  }
  hidden_.Set(std::move(hidden));
}

std::vector<Unended> RunConnections::End(std::span<const Leaver> leavers) {
  std::this_thread::sleep_for(logDelay);
  return end(leavers);
}

std::vector<Unended> RunConnections::end(std::span<const Leaver> leavers) {
  Search search{.Now = clock_()};
  for (const Leaver& leaver : leavers) lookFor(leaver, search);
  std::set<net::Endpoint> unseen = search.Anywhere;
  const auto isMeant = [&](const Connection& connection) {
    unseen.erase(connection.From);
    return search.IsMeant(connection);
  };
  const Result<void> ended = search.IsEmpty() ? Result<void>() : sockets_->EndIf(isMeant);
  const Result<void> barred = search.Datagrams.empty() ? Result<void>() : bar(search.Datagrams);
  // Whom the core itself doesn't know was handed on by a proxy in front of it.
  if (!unseen.empty())
    for (const net::Endpoint& visitor : EndAtProxies(unseen).value_or(std::set<net::Endpoint>()))
      unseen.erase(visitor);
  if (ended && barred && !search.IsHidden && unseen.empty()) return {};

  std::vector<Unended> left;
  for (const Leaver& leaver : leavers) {
    Search own{.Now = search.Now};
    lookFor(leaver, own);
    if (!ended && !own.IsEmpty()) left.push_back({leaver, ended.error().Text});
    else if (!barred && !own.Datagrams.empty()) left.push_back({leaver, barred.error().Text});
    else if (own.IsHidden) left.push_back({leaver, "a proxy in front hides his port"});
    else if (!leaver.Addresses.empty() && !own.Anywhere.empty() &&
             std::ranges::includes(unseen, own.Anywhere))
      left.push_back({leaver, "his connection to the proxy in front isn't found"});
  }
  return left;
}

void RunConnections::lookFor(const Leaver& leaver, Search& search) const {
  const Door& door = leaver.Door;
  if (EndsWithItsUser(door)) return;
  const std::set<net::Ip> addresses = read(leaver.Addresses);
  if (addresses.empty() && !leaver.Addresses.empty()) return;
  if (leaver.Name.empty() || !isNamed(door)) return search.AddAll(leaver, addresses);
  const auto which = leaver.IsMissed ? Visits::Which::All : Visits::Which::Latest;
  for (const auto& [source, latest] : visits_.Of(leaver.Name, door.Tag, which)) {
    const net::Endpoint& from = source.From;
    if (!addresses.empty() && !addresses.contains(from.Ip)) continue;
    if (door.Transports == Udp || (source.IsDatagram && door.Transports & Udp)) search.Bar(leaver, from);
    else if (door.AcceptsProxyProtocol) search.Anywhere.insert(from);  // where he is handed on
    else if (from.Port != 0) search.Exact.emplace(door.Port, from);
    else if (!addresses.empty()) search.IsHidden = true;
    else if (search.Now - latest < unseenTime) search.AddAll(leaver);
  }
}

void RunConnections::noteUnheard() {
  if (!lacksRecords_.exchange(false)) return;
  if (auto open = SilenceByPeer()) unheard_.Set(*std::move(open));
  else lacksRecords_ = true;
}

void RunConnections::EndNameless(std::span<const Door> doors) {
  std::set<std::int64_t> ports;
  for (const Door& door : doors)
    if (door.NamesAll && door.Transports & Tcp && door.SocketPath.empty()) ports.insert(door.Port);
  if (ports.empty()) return;
  noteUnheard();
  const auto silences = SilenceByPeer();
  if (!silences) return;
  const std::set<net::Endpoint> named = visits_.Sources();
  const auto unheard = unheard_.Lock();
  const auto before = nameless_.Lock();
  const UnixMs now = clock_();
  std::map<net::Endpoint, UnixMs> found;
  const auto isMeant = [&](const Connection& connection) {
    const net::Endpoint& from = connection.From;
    const auto silence = silences->find(from);
    if (!ports.contains(connection.Port) || isThisMachine(from.Ip) || named.contains(from) ||
        unheard->contains(from) || silence == silences->end() || silence->second > inUse)
      return false;
    const auto known = before->find(from);
    const UnixMs since = known == before->end() ? now : known->second;
    found.emplace(from, since);
    return now - since >= untilNamed;
  };
  (void)sockets_->EndIf(isMeant);
  *before = std::move(found);
}

Opener RunConnections::TakeGreediest(std::size_t fewest) {
  if (Opener hasty = openings_.TakeGreediest(clock_(), fewest); !hasty.Name.empty()) return hasty;
  // Who keeps his flows in use can open them slowly. They end with their connection at the latest.
  forgetVisits();
  Opener patient = GreediestOf(visits_.Flows(), std::max(manyFlows, fewest));
  visits_.CountAnew(patient.Name);
  return patient;
}

Result<void> RunConnections::bar(const Bars& bars) {
  const auto barred = barred_.Lock();
  Bars next = *barred;
  for (const auto& [port, clients] : bars)
    for (const auto& [client, whose] : clients) next[port][client] = whose;
  TRY(apply(next));  // too many at once must not keep others from being barred
  *barred = std::move(next);
  return {};
}

// A socket has only one filter, so each gets all that holds for its port.
Result<void> RunConnections::apply(const Bars& bars) const {
  std::map<std::int64_t, DatagramFilter> filters;
  for (const auto& [port, barred] : bars) filters[port] = DropDatagramsFrom(KeysOf(barred));
  return sockets_->Filter(filters);
}

void RunConnections::Readmit(std::span<const Leaver> returned) {
  std::set<std::pair<std::int64_t, std::size_t>> served;
  for (const Leaver& one : returned)
    if (one.Credential != 0) served.emplace(one.Door.Port, one.Credential);
  if (served.empty()) return;
  liftBars([&](std::int64_t port, const Barred& barred) {
    return served.contains({port, barred.Credential});
  });
}

RunConnections::Heard RunConnections::takeHeard() {
  const auto heard = heard_.Lock();
  return std::exchange(*heard, {});
}

std::vector<Sighting> RunConnections::TakeSightings(const std::vector<std::string>& watched) {
  const UnixMs now = clock_();
  std::vector<Sighting> sightings;
  const auto add = [&](const std::string& name, const net::Ip& ip, UnixMs ago) {
    sightings.push_back({name, Bracketed(ip.Text()), std::chrono::milliseconds(ago)});
  };
  for (const auto& [client, moment] : takeHeard()) add(client.first, client.second, now - moment);

  std::unordered_map<net::Endpoint, std::chrono::milliseconds> silences;
  for (const std::string& name : watched) {
    std::map<net::Ip, std::vector<net::Endpoint>> sources;
    for (const net::Endpoint& from : visits_.SourcesOf(name))
      if (!isThisMachine(from.Ip)) sources[from.Ip].push_back(from);
    if (sources.size() < 2) continue;  // nobody compares one address
    if (silences.empty()) silences = SilenceByPeer().value_or(std::move(silences));
    for (const auto& [ip, ports] : sources) {
      std::optional<std::chrono::milliseconds> latest;
      for (const net::Endpoint& from : ports)
        if (const auto silence = silences.find(from); silence != silences.end())
          latest = std::min(latest.value_or(silence->second), silence->second);
      if (latest) add(name, ip, latest->count());
    }
  }
  return sightings;
}

void RunConnections::liftBars(const std::function<bool(std::int64_t port, const Barred&)>& isOver) {
  const auto bars = barred_.Lock();
  std::size_t lifted = 0;
  for (auto& [port, barred] : *bars)
    lifted += std::erase_if(barred, [&](const auto& client) { return isOver(port, client.second); });
  if (lifted == 0) return;
  logger::WarnIfFailed(apply(*bars), "Xray's clients may be locked out on UDP");
  std::erase_if(*bars, [](const auto& port) { return port.second.empty(); });
}

void RunConnections::forgetVisits() {
  const UnixMs then = clock_();
  std::set<net::Endpoint> open;
  const auto note = [&](const Connection& connection) {
    open.insert(connection.From);
    return false;
  };
  // Where the sockets are out of reach, nobody asks for the visits.
  (void)sockets_->EndIf(note);
  const std::set<std::string> hidden = hidden_.Get();
  visits_.Forget(open, then, [&](const std::string& tag) { return hidden.contains(tag); });
}

void RunConnections::Tidy() {
  if (const auto heard = heard_.Lock(); heard->size() > mostHeard) heard->clear();  // nobody takes them
  liftBars([now = clock_()](auto, const Barred& barred) { return barred.Until <= now; });
  if (visits_.IsCrowded()) forgetVisits();
  noteUnheard();
}

void RunConnections::keepTidy(const std::stop_token& stop) {
  Mutex mutex;
  std::condition_variable_any wake;
  UniqueLock lock(mutex);
  while (!wake.wait_for(lock, stop, tidyTime, [&] { return stop.stop_requested(); }))
    RunGuarded("the core's connections", [this] { Tidy(); });
}

}  // namespace core
