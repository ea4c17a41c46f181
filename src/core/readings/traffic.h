// What flows through the core: its counters, which only grow, made into traffic to charge, each byte once.
//
//   counters.Take(TRY(api.QueryStats()));
//   const CoreTraffic owed = counters.Unbooked();
//   writer.Run([&](store::Write& write) {
//     ...
//     write.OnCommit([&] { counters.BookInbounds(owed); });
//   });
//
// What isn't booked is in the next Unbooked again. Any thread may use it.
#pragma once

#include <mutex>
#include <unordered_map>

#include "core/api/client.h"
#include "model/traffic/client.h"

namespace core {

struct Traffic {
  bool IsInbound = false;
  bool IsOutbound = false;
  std::string Tag;
  std::int64_t Up = 0;  // bytes
  std::int64_t Down = 0;

  static std::span<const Field> Fields();
};

// Everything that has a counter is in it, also with 0 bytes: the first use begins a client's time.
struct CoreTraffic {
  std::vector<Traffic> Tags;  // inbounds and outbounds, without the API's
  std::vector<ClientTraffic> Clients;  // with email, up and down
};

class TrafficCounters {
 public:
  // The counters as they stand now.
  void Take(const std::vector<Counter>& counters);

  // A new core counts from zero.
  void Restart();

  CoreTraffic News();  // since the last News: for pages and reports
  CoreTraffic Unbooked() const;

  // The two are charged in transactions of their own.
  void BookInbounds(const CoreTraffic& booked);  // and clients
  void BookOutbounds(const CoreTraffic& booked);

 private:
  struct Amount {
    std::int64_t Counted = 0;  // the core's value
    std::int64_t News = 0;
    std::int64_t Unbooked = 0;
  };
  struct Entry {
    Amount Up;
    Amount Down;
    bool IsNews = false;
    bool IsOwed = false;
  };
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  using Entries = std::unordered_map<std::string, Entry, Hash, std::equal_to<>>;

  template <std::int64_t Amount::*bytes, bool Entry::*listed>
  CoreTraffic collect() const;
  void prune();
  static void book(Entries& entries, const std::string& name, std::int64_t up, std::int64_t down);

  mutable std::mutex mutex_;
  Entries inbounds_;
  Entries outbounds_;
  Entries clients_;
};

}  // namespace core
