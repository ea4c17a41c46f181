#include "core/readings/traffic.h"

#include "core/config/own_outbounds.h"

namespace core {
namespace {

constexpr std::string_view separator = ">>>";

// "user>>>EMAIL>>>traffic>>>uplink"
struct CounterName {
  std::string_view Kind;
  std::string_view Subject;
  bool Up = false;
};

std::optional<CounterName> parse(std::string_view name) {
  const std::size_t kind = name.find(separator);
  const std::size_t direction = name.rfind(separator);
  if (kind == name.npos || direction <= kind) return std::nullopt;
  std::string_view subject = name.substr(kind + separator.size(), direction - kind - separator.size());
  if (!subject.ends_with(">>>traffic")) return std::nullopt;
  subject.remove_suffix(std::string_view(">>>traffic").size());
  const std::string_view way = name.substr(direction + separator.size());
  if (subject.empty() || (way != "uplink" && way != "downlink")) return std::nullopt;
  return CounterName{name.substr(0, kind), subject, way == "uplink"};
}

}  // namespace

std::span<const Field> Traffic::Fields() {
  static constexpr Field fields[] = {
      Key<&Traffic::IsInbound>("IsInbound"),
      Key<&Traffic::IsOutbound>("IsOutbound"),
      Key<&Traffic::Tag>("Tag"),
      Key<&Traffic::Up>("Up"),
      Key<&Traffic::Down>("Down"),
  };
  return fields;
}

// What a counter has grown by goes two ways: to the News, and to what is owed; each stays until it is taken
// by the function that returns it. An entry lasts as long as the core has the counter. What is owed belongs
// to a traffic row or an inbound, and outlives names, tags and the core.

Result<void> TrafficCounters::Read(CoreApi& api, const Names& names, std::chrono::milliseconds patience) {
  if (!read_.try_lock_for(patience)) return Fail("the core's counters are being read");
  const LockGuard lock(read_, std::adopt_lock);
  Take(TRY(api.QueryStats(patience)), names);
  return {};
}

void TrafficCounters::Take(const std::vector<Counter>& counters, const Names& names) {
  const Aliases::Map emails = names.Emails(), tags = names.Tags().Today();
  LockGuard lock(mutex_);
  std::vector<std::pair<Kind*, Named*>> grown;
  for (const Counter& counter : counters) {
    const auto parsed = parse(counter.Name);
    if (!parsed || (parsed->Kind != "user" && OperatorsTag(parsed->Subject) == "api")) continue;
    Kind* const kind = parsed->Kind == "user"       ? &clients_
                       : parsed->Kind == "inbound"  ? &inbounds_
                       : parsed->Kind == "outbound" ? &outbounds_
                                                    : nullptr;
    if (!kind) continue;
    auto found = kind->Entries.find(parsed->Subject);
    const bool isNew = found == kind->Entries.end();
    if (isNew) found = kind->Entries.emplace(parsed->Subject, Entry{}).first;
    auto& [name, entry] = *found;
    const auto way = parsed->Up ? &MovedBytes::Up : &MovedBytes::Down;
    const std::int64_t flowed = Growth(std::exchange(entry.Counted.*way, counter.Value), counter.Value);
    entry.News.*way += flowed;
    entry.IsNews = true;
    if (kind != &outbounds_) {
      const Aliases::Map& aliases = kind == &clients_ ? emails : tags;
      const auto today = aliases.find(name);
      entry.Today = today == aliases.end() ? std::nullopt : std::optional(today->second);
    }
    // A client's counters outlive its connections and even the client, so standing still is no use of it.
    if (drops_ || (kind == &clients_ && flowed == 0 && !isNew)) continue;
    if (!std::exchange(entry.HasGrown, true)) grown.emplace_back(kind, &*found);
    entry.Grown.*way += flowed;
  }
  const std::uint64_t edition = names.Edition();
  for (const auto& [kind, named] : grown) owe(*kind, *named, names, edition);
  // Each name has two counters, so this prunes once most names no longer exist in the core.
  const std::size_t known = inbounds_.Entries.size() + outbounds_.Entries.size() + clients_.Entries.size();
  if (!counters.empty() && known > counters.size())
    for (Kind* kind : {&inbounds_, &outbounds_, &clients_}) kind->Prune();
}

// Adds what a name has grown by to what its payer owes.
void TrafficCounters::owe(Kind& kind, Named& named, const Names& names, std::uint64_t edition) {
  auto& [name, entry] = named;
  const MovedBytes grown = std::exchange(entry.Grown, {});
  entry.HasGrown = false;
  if (std::exchange(entry.Edition, edition) != edition)
    entry.Payer = &kind == &clients_    ? names.PayerOf(name)
                  : &kind == &inbounds_ ? names.InboundOf(name)
                                        : std::nullopt;
  if (entry.Payer == Owners::Nobody) return;
  AddMoved(entry.Payer ? kind.Owed[*entry.Payer] : kind.OwedByName[std::string(OperatorsTag(name))], grown);
}

void TrafficCounters::Kind::Prune() {
  std::erase_if(Entries, [](const auto& named) { return !named.second.IsNews; });
}

void TrafficCounters::Restart() {
  const LockGuard turn(read_);
  LockGuard lock(mutex_);
  drops_ = false;
  for (Kind* kind : {&inbounds_, &outbounds_, &clients_}) {
    for (auto& [name, entry] : kind->Entries) {
      entry.Counted = {};
      entry.Edition = 0;  // the next core has names of its own
    }
    kind->Prune();
  }
}

void TrafficCounters::DropUntilRestart() {
  LockGuard lock(mutex_);
  drops_ = true;
  for (Kind* kind : {&inbounds_, &outbounds_, &clients_}) {
    kind->Owed.clear();
    kind->OwedByName.clear();
  }
}

CoreTraffic TrafficCounters::News() {
  LockGuard lock(mutex_);
  CoreTraffic news;
  news.Clients.reserve(clients_.Entries.size());
  for (Kind* kind : {&inbounds_, &outbounds_, &clients_})
    for (auto& [name, entry] : kind->Entries) {
      if (!std::exchange(entry.IsNews, false)) continue;
      const auto [up, down] = std::exchange(entry.News, {});
      const std::string& today = entry.Today ? *entry.Today : name;
      if (today.empty()) continue;
      if (kind == &clients_) news.Clients.push_back({.Email = today, .Up = up, .Down = down});
      else
        news.Tags.push_back(
            {kind == &inbounds_, kind == &outbounds_, std::string(OperatorsTag(today)), up, down});
    }
  return news;
}

CoreTraffic TrafficCounters::Collect() {
  LockGuard lock(mutex_);
  CoreTraffic owed;
  owed.Clients.reserve(clients_.Owed.size() + clients_.OwedByName.size());
  for (const auto& [id, bytes] : std::exchange(inbounds_.Owed, {}))
    owed.Tags.push_back({.IsInbound = true, .Up = bytes.Up, .Down = bytes.Down, .InboundID = id});
  for (const auto& [tag, bytes] : std::exchange(inbounds_.OwedByName, {}))
    owed.Tags.push_back({.IsInbound = true, .Tag = tag, .Up = bytes.Up, .Down = bytes.Down});
  for (const auto& [tag, bytes] : std::exchange(outbounds_.OwedByName, {}))
    owed.Tags.push_back({.IsOutbound = true, .Tag = tag, .Up = bytes.Up, .Down = bytes.Down});
  for (const auto& [row, bytes] : std::exchange(clients_.Owed, {}))
    owed.Clients.push_back({.Up = bytes.Up, .Down = bytes.Down, .TrafficID = row});
  for (const auto& [email, bytes] : std::exchange(clients_.OwedByName, {}))
    owed.Clients.push_back({.Email = email, .Up = bytes.Up, .Down = bytes.Down});
  return owed;
}

std::int64_t TrafficCounters::CountedFor(const std::string& name) const {
  LockGuard lock(mutex_);
  const auto entry = clients_.Entries.find(name);
  return entry == clients_.Entries.end() ? 0 : entry->second.Counted.Up + entry->second.Counted.Down;
}

}  // namespace core
