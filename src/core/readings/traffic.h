// Turns the core's cumulative counters into traffic: once for the pages, once to be charged. Thread-safe.
//
//   TRY(counters.Read(api, names, 10s));
//   const CoreTraffic news = counters.News();
//   const CoreTraffic toCharge = counters.Collect();
#pragma once

#include <mutex>

#include "base/mutex.h"
#include "base/threads/ranked_mutex.h"
#include "core/api/client.h"
#include "core/config/names.h"
#include "model/traffic/client.h"
#include "model/traffic/moved.h"

namespace core {

struct Traffic {
  bool IsInbound = false;
  bool IsOutbound = false;
  std::string Tag;
  std::int64_t Up = 0;  // bytes
  std::int64_t Down = 0;

  // Whose traffic it is, whatever the inbound's tag is by now. 0 if that isn't known.
  std::int64_t InboundID = 0;

  bool IsFromServer = false;  // counted by one of the panel's own servers, not by the core

  static std::span<const Field> Fields();
};

struct CoreTraffic {
  std::vector<Traffic> Tags;  // inbounds and outbounds, without the API's
  std::vector<ClientTraffic> Clients;  // only Up, Down and one of Email and TrafficID are set

  bool Empty() const { return Tags.empty() && Clients.empty(); }
};

class TrafficCounters {
 public:
  // Takes a reading of the core's counters, and adds their growth since the previous one to the traffic of
  // those who have the names and tags now. Waits up to `patience` for the core, and as long for a reading in
  // progress.
  Result<void> Read(CoreApi& api, const Names& names, std::chrono::milliseconds patience);
  void Take(const std::vector<Counter>& counters, const Names& names = {});

  // Call it when a new core starts, whose counters begin at zero. What nobody has collected yet is kept.
  // Waits for a reading of the earlier core.
  void Restart();

  // Drops what nobody has collected yet, and all that this core still counts: the rows of its clients have
  // been replaced.
  void DropUntilRestart();

  // Returns the traffic since the previous call by the emails and tags of today, for pages and reports, with
  // every counter that was read. Independent of Collect.
  CoreTraffic News();

  // Returns the traffic since the previous call by traffic row and inbound. Only that of clients whom the
  // panel doesn't know is listed by email. A client with 0 bytes is listed only when its counters are new,
  // which means that it has connected.
  CoreTraffic Collect();

  // Returns the bytes that the core had counted under a name at the last reading.
  std::int64_t CountedFor(const std::string& name) const;

 private:
  struct Entry {
    MovedBytes Counted;  // the core's counters at the last reading
    MovedBytes News;
    bool IsNews = false;
    MovedBytes Grown;  // within one reading
    bool HasGrown = false;
    std::optional<std::string> Today = {};  // the email or tag if that isn't the name, "" if there is none
    std::optional<std::int64_t> Payer = {};  // as the names told in this edition
    std::uint64_t Edition = 0;
  };
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  using Entries = std::unordered_map<std::string, Entry, Hash, std::equal_to<>>;  // by name
  using Named = Entries::value_type;
  struct Kind {
    TrafficCounters::Entries Entries;
    std::unordered_map<std::int64_t, MovedBytes> Owed;  // by traffic row or inbound
    std::unordered_map<std::string, MovedBytes> OwedByName;  // if the panel doesn't know whose it is

    void Prune();
  };

  void owe(Kind& kind, Named& named, const Names& names, std::uint64_t edition);

  // Held from querying the counters until they are taken.
  RankedMutex<LockRank::CoreCounterRead, std::timed_mutex> read_;

  mutable Mutex mutex_;
  Kind clients_ GUARDED_BY(mutex_);
  Kind inbounds_ GUARDED_BY(mutex_);
  Kind outbounds_ GUARDED_BY(mutex_);
  bool drops_ GUARDED_BY(mutex_) = false;
};

}  // namespace core
