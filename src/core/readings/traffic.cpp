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

Result<void> TrafficCounters::Read(CoreApi& api, std::chrono::milliseconds patience) {
  const std::unique_lock lock(read_, patience);
  if (!lock) return Fail("the core's counters are being read");
  Take(TRY(api.QueryStats(patience)));
  return {};
}

void TrafficCounters::Take(const std::vector<Counter>& counters) {
  std::lock_guard lock(mutex_);
  for (const Counter& counter : counters) {
    const auto name = parse(counter.Name);
    if (!name || (name->Kind != "user" && name->Subject == "api")) continue;
    Entries* entries = name->Kind == "user"       ? &clients_.Present
                       : name->Kind == "inbound"  ? &inbounds_.Present
                       : name->Kind == "outbound" ? &outbounds_
                                                  : nullptr;
    if (!entries) continue;
    auto found = entries->find(name->Subject);
    if (found == entries->end()) found = entries->emplace(name->Subject, Entry{}).first;
    Entry& entry = found->second;
    const bool isNew = !std::exchange(entry.IsCounted, true);
    Amount& amount = name->Up ? entry.Up : entry.Down;
    // A counter that decreased has restarted from zero.
    const std::int64_t flowed = counter.Value - (counter.Value < amount.Counted ? 0 : amount.Counted);
    amount.Counted = counter.Value;
    amount.News += flowed;
    entry.IsNews = true;
    if (drops_) continue;
    amount.Unbooked += flowed;
    // A client's counters outlive its connections and even the client, so standing still is no use of it.
    if (flowed > 0 || isNew || entries != &clients_.Present) entry.IsOwed = true;
    if (entry.IsGivenUp && entries == &clients_.Present)
      moveToFormer(clients_, Named::Client, found->first, entry);
    else if (entry.IsGivenUp) moveToFormer(inbounds_, Named::Inbound, found->first, entry);
  }
  // Each name has two counters, so this prunes once most names no longer exist in the core.
  const std::size_t known = inbounds_.Present.size() + outbounds_.size() + clients_.Present.size();
  if (!counters.empty() && known > counters.size()) prune();
}

void TrafficCounters::prune() {
  for (Entries* entries : {&inbounds_.Present, &outbounds_, &clients_.Present})
    std::erase_if(*entries, [](const auto& named) {
      const Entry& entry = named.second;
      return !entry.IsNews && !entry.IsOwed && !entry.IsGivenUp;
    });
}

void TrafficCounters::Restart() {
  const std::lock_guard turn(read_);
  std::lock_guard lock(mutex_);
  drops_ = false;
  for (Entries* entries : {&inbounds_.Present, &outbounds_, &clients_.Present})
    for (auto& [name, entry] : *entries) {
      entry.Up.Counted = entry.Down.Counted = 0;
      entry.IsGivenUp = false;
    }
  prune();
}

void TrafficCounters::moveToFormer(Names& names, Named named, const std::string& name, Entry& entry) {
  if (!std::exchange(entry.IsOwed, false)) return;
  add(names.GivenUp, {.Named = named,
                      .Name = name,
                      .Up = std::exchange(entry.Up.Unbooked, 0),
                      .Down = std::exchange(entry.Down.Unbooked, 0)});
}

void TrafficCounters::add(FormerTraffics& owed, const FormerTraffic& more) {
  const auto [former, isNew] = owed.try_emplace(more.Name, more);
  if (isNew) return;
  former->second.Up += more.Up;
  former->second.Down += more.Down;
}

void TrafficCounters::GiveUp(Named named, const std::vector<std::string>& givenUp) {
  std::lock_guard lock(mutex_);
  Names& names = namesOf(named);
  for (const std::string& name : givenUp) {
    Entry& entry = names.Present[name];
    entry.IsGivenUp = true;
    moveToFormer(names, named, name, entry);
  }
}

void TrafficCounters::Return(Named named, const std::vector<std::string>& returned, To whom) {
  std::lock_guard lock(mutex_);
  Names& names = namesOf(named);
  for (const std::string& name : returned) {
    const auto entry = names.Present.find(name);
    if (entry == names.Present.end() || !std::exchange(entry->second.IsGivenUp, false)) continue;
    if (whom == To::Others) names.HandedOver.insert(name);
    auto former = names.GivenUp.extract(name);
    if (!former) continue;
    if (whom == To::Others) {
      former.mapped().HasSuccessor = true;
      add(names.Replaced, former.mapped());
    } else {
      entry->second.Up.Unbooked += former.mapped().Up;
      entry->second.Down.Unbooked += former.mapped().Down;
      entry->second.IsOwed = true;
    }
  }
}

void TrafficCounters::DropUntilRestart() {
  std::lock_guard lock(mutex_);
  drops_ = true;
  for (Entries* entries : {&inbounds_.Present, &outbounds_, &clients_.Present})
    for (auto& [name, entry] : *entries) {
      entry.Up.Unbooked = entry.Down.Unbooked = 0;
      entry.IsOwed = false;
    }
  for (Names* names : {&inbounds_, &clients_}) {
    names->GivenUp.clear();
    names->Replaced.clear();
    names->HandedOver.clear();
  }
}

template <std::int64_t TrafficCounters::Amount::*bytes, bool TrafficCounters::Entry::*listed>
CoreTraffic TrafficCounters::collect() const {
  CoreTraffic traffic;
  for (const bool inbound : {true, false})
    for (const auto& [tag, entry] : inbound ? inbounds_.Present : outbounds_)
      if (entry.*listed) traffic.Tags.push_back({inbound, !inbound, tag, entry.Up.*bytes, entry.Down.*bytes});
  traffic.Clients.reserve(clients_.Present.size());
  for (const auto& [email, entry] : clients_.Present) {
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
  for (Entries* entries : {&inbounds_.Present, &outbounds_, &clients_.Present})
    for (auto& [name, entry] : *entries) {
      entry.Up.News = entry.Down.News = 0;
      entry.IsNews = false;
    }
  return news;
}

CoreTraffic TrafficCounters::Unbooked() const {
  std::lock_guard lock(mutex_);
  CoreTraffic owed = collect<&Amount::Unbooked, &Entry::IsOwed>();
  for (const Names* names : {&inbounds_, &clients_})
    for (const FormerTraffics* traffics : {&names->Replaced, &names->GivenUp})
      for (const auto& [name, former] : *traffics) owed.Former.push_back(former);
  owed.TagsHandedOver.assign(inbounds_.HandedOver.begin(), inbounds_.HandedOver.end());
  owed.EmailsHandedOver.assign(clients_.HandedOver.begin(), clients_.HandedOver.end());
  return owed;
}

// Takes up to `bytes` from `owed`, and returns what is left of them.
std::int64_t TrafficCounters::pay(std::int64_t& owed, std::int64_t bytes) {
  const std::int64_t paid = std::min(owed, bytes);
  owed -= paid;
  return bytes - paid;
}

void TrafficCounters::book(Entries& entries, const std::string& name, std::int64_t& up, std::int64_t& down) {
  const auto entry = entries.find(name);
  if (entry == entries.end()) return;
  up = pay(entry->second.Up.Unbooked, up);
  down = pay(entry->second.Down.Unbooked, down);
  entry->second.IsOwed = entry->second.Up.Unbooked > 0 || entry->second.Down.Unbooked > 0;
}

void TrafficCounters::bookFormer(FormerTraffics& owed, const std::string& name, std::int64_t& up,
                                 std::int64_t& down) {
  const auto former = owed.find(name);
  if (former == owed.end()) return;
  up = pay(former->second.Up, up);
  down = pay(former->second.Down, down);
  if (former->second.Up == 0 && former->second.Down == 0) owed.erase(former);
}

// A name may have been given up or returned since the traffic was listed, which has moved it to the other
// list.
void TrafficCounters::BookInbounds(const CoreTraffic& booked) {
  std::lock_guard lock(mutex_);
  const auto bookPresent = [&](Names& names, const std::string& name, std::int64_t up, std::int64_t down) {
    book(names.Present, name, up, down);
    bookFormer(names.GivenUp, name, up, down);
    bookFormer(names.Replaced, name, up, down);
  };
  for (const Traffic& traffic : booked.Tags)
    if (traffic.IsInbound) bookPresent(inbounds_, traffic.Tag, traffic.Up, traffic.Down);
  for (const ClientTraffic& client : booked.Clients)
    bookPresent(clients_, client.Email, client.Up, client.Down);
  for (const std::string& tag : booked.TagsHandedOver) inbounds_.HandedOver.erase(tag);
  for (const std::string& email : booked.EmailsHandedOver) clients_.HandedOver.erase(email);
  for (const FormerTraffic& former : booked.Former) {
    Names& names = namesOf(former.Named);
    std::int64_t up = former.Up;
    std::int64_t down = former.Down;
    if (!former.HasSuccessor) bookFormer(names.GivenUp, former.Name, up, down);
    bookFormer(names.Replaced, former.Name, up, down);
    book(names.Present, former.Name, up, down);
  }
}

void TrafficCounters::BookOutbounds(const CoreTraffic& booked) {
  std::lock_guard lock(mutex_);
  for (const Traffic& traffic : booked.Tags)
    if (traffic.IsOutbound) {
      std::int64_t up = traffic.Up;
      std::int64_t down = traffic.Down;
      book(outbounds_, traffic.Tag, up, down);
    }
}

}  // namespace core
