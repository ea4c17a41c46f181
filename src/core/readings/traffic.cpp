#include "core/readings/traffic.h"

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

std::unordered_set<std::string> CountedClients(const std::vector<Counter>& counters) {
  std::unordered_set<std::string> emails;
  for (const Counter& counter : counters)
    if (const auto name = parse(counter.Name); name && name->Kind == "user") emails.emplace(name->Subject);
  return emails;
}

void TrafficCounters::Take(const std::vector<Counter>& counters) {
  std::lock_guard lock(mutex_);
  for (const Counter& counter : counters) {
    const auto name = parse(counter.Name);
    if (!name || (name->Kind != "user" && name->Subject == "api")) continue;
    Entries* entries = name->Kind == "user"       ? &clients_
                       : name->Kind == "inbound"  ? &inbounds_
                       : name->Kind == "outbound" ? &outbounds_
                                                  : nullptr;
    if (!entries) continue;
    auto entry = entries->find(name->Subject);
    const bool isNew = entry == entries->end();
    if (isNew) entry = entries->emplace(name->Subject, Entry{}).first;
    Amount& amount = name->Up ? entry->second.Up : entry->second.Down;
    // A counter that decreased has restarted from zero.
    const std::int64_t flowed = counter.Value - (counter.Value < amount.Counted ? 0 : amount.Counted);
    amount.Counted = counter.Value;
    amount.News += flowed;
    amount.Unbooked += flowed;
    entry->second.IsNews = true;
    // A client's counters outlive its connections and even the client, so standing still is no use of it.
    if (flowed > 0 || isNew || entries != &clients_) entry->second.IsOwed = true;
  }
  // Each name has two counters, so this prunes once most names no longer exist in the core.
  if (!counters.empty() && inbounds_.size() + outbounds_.size() + clients_.size() > counters.size()) prune();
}

void TrafficCounters::prune() {
  for (Entries* entries : {&inbounds_, &outbounds_, &clients_})
    std::erase_if(*entries, [](const auto& entry) { return !entry.second.IsNews && !entry.second.IsOwed; });
}

void TrafficCounters::Restart() {
  std::lock_guard lock(mutex_);
  prune();
  for (Entries* entries : {&inbounds_, &outbounds_, &clients_})
    for (auto& [name, entry] : *entries) entry.Up.Counted = entry.Down.Counted = 0;
}

template <std::int64_t TrafficCounters::Amount::*bytes, bool TrafficCounters::Entry::*listed>
CoreTraffic TrafficCounters::collect() const {
  CoreTraffic traffic;
  for (const bool inbound : {true, false})
    for (const auto& [tag, entry] : inbound ? inbounds_ : outbounds_)
      if (entry.*listed) traffic.Tags.push_back({inbound, !inbound, tag, entry.Up.*bytes, entry.Down.*bytes});
  traffic.Clients.reserve(clients_.size());
  for (const auto& [email, entry] : clients_) {
    if (!(entry.*listed)) continue;
    ClientTraffic& client = traffic.Clients.emplace_back();
    client.Email = email;
    client.Up = entry.Up.*bytes;
    client.Down = entry.Down.*bytes;
  }
  return traffic;
}

CoreTraffic TrafficCounters::News() {
  std::lock_guard lock(mutex_);
  CoreTraffic news = collect<&Amount::News, &Entry::IsNews>();
  for (Entries* entries : {&inbounds_, &outbounds_, &clients_})
    for (auto& [name, entry] : *entries) {
      entry.Up.News = entry.Down.News = 0;
      entry.IsNews = false;
    }
  return news;
}

CoreTraffic TrafficCounters::Unbooked() const {
  std::lock_guard lock(mutex_);
  return collect<&Amount::Unbooked, &Entry::IsOwed>();
}

void TrafficCounters::book(Entries& entries, const std::string& name, std::int64_t up, std::int64_t down) {
  const auto entry = entries.find(name);
  if (entry == entries.end()) return;
  entry->second.Up.Unbooked -= up;
  entry->second.Down.Unbooked -= down;
  entry->second.IsOwed = entry->second.Up.Unbooked > 0 || entry->second.Down.Unbooked > 0;
}

void TrafficCounters::BookInbounds(const CoreTraffic& booked) {
  std::lock_guard lock(mutex_);
  for (const Traffic& traffic : booked.Tags)
    if (traffic.IsInbound) book(inbounds_, traffic.Tag, traffic.Up, traffic.Down);
  for (const ClientTraffic& client : booked.Clients) book(clients_, client.Email, client.Up, client.Down);
}

void TrafficCounters::BookOutbounds(const CoreTraffic& booked) {
  std::lock_guard lock(mutex_);
  for (const Traffic& traffic : booked.Tags)
    if (traffic.IsOutbound) book(outbounds_, traffic.Tag, traffic.Up, traffic.Down);
}

}  // namespace core
