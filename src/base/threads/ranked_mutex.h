// The lock order, and a mutex that checks it in debug builds.
//
//   RankedMutex<LockRank::CorePlanning> planning_;
//   const LockGuard turn(planning_);
//
// A thread may take a ranked lock only if its rank comes after every rank that the thread holds. A debug
// build aborts with both names otherwise, whether or not this run would have deadlocked. With NDEBUG nothing
// is checked and a RankedMutex costs what a plain one does.
//
// Give a rank to every lock that is held across slow work or while a ranked lock is taken. A mutex that only
// guards a few members stays a Mutex. See base/threads/guarded.h for a value that comes with its lock.
#pragma once

#include <chrono>
#include <cstdint>

#include "base/mutex.h"

// In lock order. Two locks of the same rank are never held together.
enum class LockRank {
  BotReload,  // notify::telegram::BotLife starts or stops the bot
  BotDraft,  // notify::telegram::ClientDraft: one step of the bot's wizard
  BotScreen,  // notify::telegram::Screens changes the bot's message in one chat
  Upkeep,  // a core release, a geofile or a backup is installed
  StatusSample,  // host::Monitor samples the machine
  NodeSync,  // nodes::NodeSync merges what one node reports
  Client,  // changes::ClientLocks: one operation on some clients, over all their inbounds
  Inbound,  // changes::InboundLocks: one inbound is changed and the change applied
  CorePlanning,  // core::XrayService builds and validates a configuration
  CoreRestart,  // core::Starter: the core is started, stopped or reconfigured
  Fail2banProbe,  // host::Fail2ban runs its client
  GeodataScan,  // core::GeodataStore reads a file
  ServerTraffic,  // changes::ServerTraffic collects what the protocol servers have counted
  ProtocolServers,  // a manager in servers/ starts, changes or stops servers
  Write,  // store::Writer runs a write and its OnCommit callbacks; only the ranks below are allowed inside
  UnchargedTraffic,  // changes::UnchargedTraffic charges what was counted, or stores it on disk
  CoreLiveChange,  // core::LiveCore changes an inbound or its users through the core's API
  CoreCounterRead,  // core::TrafficCounters reads the core's counters through its API
};

// The ranks that a thread holds. A thread that works while another waits for it starts with a copy of the
// waiting thread's, as the workers of RunParallel do.
class HeldRanks {
 public:
#ifdef NDEBUG
  static constexpr bool Checked = false;
#else
  static constexpr bool Checked = true;
#endif

  static HeldRanks& OfThisThread() {
    thread_local HeldRanks held;
    return held;
  }

  // Aborts if `rank` or a later one is held. Call it before waiting for the lock.
  void Add(LockRank rank) {
    if (!Checked) return;
    if (bits_ >= bitOf(rank)) abortOn(rank);
    bits_ |= bitOf(rank);
  }

  void Remove(LockRank rank) {
    if (Checked) bits_ &= ~bitOf(rank);
  }

 private:
  static std::uint64_t bitOf(LockRank rank) { return std::uint64_t{1} << static_cast<int>(rank); }
  [[noreturn]] void abortOn(LockRank wanted) const;

  std::uint64_t bits_ = 0;
};

// Holds a rank while it lives, for a lock that is not a mutex, such as a turn in a queue.
class RankGuard {
 public:
  explicit RankGuard(LockRank rank) : rank_(rank) { HeldRanks::OfThisThread().Add(rank_); }
  ~RankGuard() { HeldRanks::OfThisThread().Remove(rank_); }
  RankGuard(const RankGuard&) = delete;

 private:
  const LockRank rank_;
};

template <LockRank rank, class Lockable = std::mutex>
class CAPABILITY RankedMutex {
 public:
  void lock() ACQUIRE() {
    HeldRanks::OfThisThread().Add(rank);
    mutex_.lock();
  }

  // Requires a Lockable with timeouts, such as std::timed_mutex.
  bool try_lock_for(std::chrono::milliseconds timeout) TRY_ACQUIRE() {
    HeldRanks::OfThisThread().Add(rank);
    if (mutex_.try_lock_for(timeout)) return true;
    HeldRanks::OfThisThread().Remove(rank);
    return false;
  }

  void unlock() RELEASE() {
    mutex_.unlock();
    HeldRanks::OfThisThread().Remove(rank);
  }

 private:
  Lockable mutex_;  // no Mutex, or clang would count two locks
};
