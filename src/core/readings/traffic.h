// Turns the core's cumulative counters into traffic to charge, so that each byte is charged exactly once.
//
//   TRY(counters.Read(api, 10s));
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

#include "base/ranked_mutex.h"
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

// What counters are named after.
enum class Named { Inbound, Client };

// Traffic under a name that was given up in the core, whoever has it today.
struct FormerTraffic {
  core::Named Named = Named::Client;
  std::string Name;
  bool HasSuccessor = false;  // the name was given to somebody else after this traffic
  std::int64_t Up = 0;  // bytes
  std::int64_t Down = 0;
};

struct CoreTraffic {
  std::vector<Traffic> Tags;  // inbounds and outbounds, without the API's
  std::vector<ClientTraffic> Clients;  // only Email, Up and Down are set
  std::vector<FormerTraffic> Former = {};  // in addition to the above

  // The inbounds' tags and clients' emails that were given to others since the last booking.
  std::vector<std::string> TagsHandedOver = {};
  std::vector<std::string> EmailsHandedOver = {};

  bool Empty() const { return Tags.empty() && Clients.empty() && Former.empty(); }
};

class TrafficCounters {
 public:
  // Takes a reading of the core's counters, and accumulates their growth since the previous one. Waits up to
  // `patience` for the core, and as long for a reading in progress.
  Result<void> Read(CoreApi& api, std::chrono::milliseconds patience);
  void Take(const std::vector<Counter>& counters);

  // Call it when a new core starts, whose counters begin at zero. Unbooked traffic is kept. Waits for a
  // reading of the earlier core.
  void Restart();

  // Drops the traffic that has not been booked, and all that this core still counts: the rows of its clients
  // have been replaced.
  void DropUntilRestart();

  // Returns the traffic since the previous call, for pages and reports, with every counter that was read.
  // Independent of booking.
  CoreTraffic News();

  // Returns the traffic that has not been booked yet. A client with 0 bytes is listed only when its counters
  // are new, which means that it has connected.
  CoreTraffic Unbooked() const;

  // Nobody is served under these names any more, but connections that are still open go on being counted
  // under them. All their traffic is listed as Former from now on, including what is not booked yet.
  void GiveUp(Named named, const std::vector<std::string>& names);

  // The names are served again: by the same as before, or by others, once the old connections have ended and
  // were counted by Take. Names that were not given up are ignored.
  enum class To { TheSame, Others };
  void Return(Named named, const std::vector<std::string>& names, To whom);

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
    bool IsCounted = false;  // the core has counters for it
    bool IsNews = false;
    bool IsOwed = false;
    bool IsGivenUp = false;
  };
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  using Entries = std::unordered_map<std::string, Entry, Hash, std::equal_to<>>;
  using FormerTraffics = std::unordered_map<std::string, FormerTraffic>;  // by name; not booked yet
  struct Names {
    Entries Present;
    FormerTraffics GivenUp;
    FormerTraffics Replaced;  // those with a successor
    std::unordered_set<std::string> HandedOver;
  };

  template <std::int64_t Amount::*bytes, bool Entry::*listed>
  CoreTraffic collect() const;
  void prune();
  Names& namesOf(Named named) { return named == Named::Client ? clients_ : inbounds_; }
  static void add(FormerTraffics& owed, const FormerTraffic& more);
  static void moveToFormer(Names& names, Named named, const std::string& name, Entry& entry);

  // These leave in `up` and `down` what they found nothing to book for.
  static void book(Entries& entries, const std::string& name, std::int64_t& up, std::int64_t& down);
  static void bookFormer(FormerTraffics& owed, const std::string& name, std::int64_t& up, std::int64_t& down);
  static std::int64_t pay(std::int64_t& owed, std::int64_t bytes);

  // Held from querying the counters until they are taken.
  RankedMutex<LockRank::CoreCounterRead, std::timed_mutex> read_;

  mutable std::mutex mutex_;
  Names inbounds_;
  Names clients_;
  Entries outbounds_;
  bool drops_ = false;
};

}  // namespace core
