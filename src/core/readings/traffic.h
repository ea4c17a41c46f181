// Turns the core's cumulative counters into traffic to charge, so that each byte is charged exactly once.
//
//   counters.Take(TRY(api.QueryStats(timeout)));
//   writer.Run([&](store::Write& write) {
//     const CoreTraffic owed = counters.Unbooked();  // in the write, or two callers would charge it
//     ...
//     write.OnCommit([&counters, owed] { counters.BookInbounds(owed); });
//   });
//
// Traffic that is not booked, because its write failed for example, is returned by Unbooked again.
// Thread-safe.
#pragma once

#include <mutex>
#include <unordered_map>
#include <unordered_set>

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

struct CoreTraffic {
  std::vector<Traffic> Tags;  // inbounds and outbounds, without the API's
  std::vector<ClientTraffic> Clients;  // only Email, Up and Down are set
};

// Returns the emails of the clients that have counters. The core gives them to a client that connects, and
// keeps them when it leaves.
std::unordered_set<std::string> CountedClients(const std::vector<Counter>& counters);

class TrafficCounters {
 public:
  // Takes a reading of the core's counters, and accumulates their growth since the previous one.
  void Take(const std::vector<Counter>& counters);

  // Call it when a new core starts, whose counters begin at zero. Unbooked traffic is kept.
  void Restart();

  // Returns the traffic since the previous call, for pages and reports, with every counter that was read.
  // Independent of booking.
  CoreTraffic News();

  // Returns the traffic that has not been booked yet. A client with 0 bytes is listed only when its counters
  // are new, which means that it has connected.
  CoreTraffic Unbooked() const;

  // Marks the traffic of the inbounds and clients in `booked` as charged.
  void BookInbounds(const CoreTraffic& booked);

  // Marks the traffic of the outbounds in `booked` as charged, which happens in a separate transaction.
  void BookOutbounds(const CoreTraffic& booked);

 private:
  struct Amount {
    std::int64_t Counted = 0;  // the core's counter at the last reading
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
