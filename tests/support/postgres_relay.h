// Stands between a panel and the PostgreSQL server of the tests, and can fall silent like a server that hangs
// or a line that was cut: connections stay open, and new ones are accepted, but no byte passes.
//
//   test::PostgresRelay relay;
//   db::Database database(db::Postgres(relay.Through(dsn)));
//   relay.FallSilent();
//
// It can also make the server seem as far away as another place, and count what passes.
#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <string>
#include <thread>
#include <vector>

#include "base/files/descriptor.h"
#include "support/temporary_folder.h"

namespace test {

class PostgresRelay {
 public:
  using Clock = std::chrono::steady_clock;

  // Needs the server that TEST_POSTGRES_DSN names to listen on a socket in a folder, as that of ./test does.
  // A question and its answer together take `roundTrip` longer than without the relay.
  explicit PostgresRelay(Clock::duration roundTrip = {});
  ~PostgresRelay();

  // Returns the DSN with this relay in place of the server.
  std::string Through(const std::string& dsn) const { return dsn + " host=" + folder_.Path(); }

  void FallSilent() { isSilent_ = true; }
  void Speak() { isSilent_ = false; }

  // Falls silent for good on the connections that are open now, like a process of the server that hangs.
  void Strand();

  // Ends each connection that is open now when the next bytes come, like a server that restarts just then.
  void HangUp();

  // What has passed on all connections. While a client waits for an answer, all that it sends is one round
  // trip.
  struct Load {
    std::int64_t RoundTrips = 0;
    std::int64_t Sent = 0;  // bytes from clients
    std::int64_t Received = 0;
  };
  Load Passed() const { return {roundTrips_, sent_, received_}; }

 private:
  struct Chunk {
    Clock::time_point Due;
    std::string Bytes;
  };

  struct Pair {
    Descriptor Client;
    Descriptor Server;
    bool IsStranded = false;
    bool HangsUp = false;
    bool IsAsking = false;
    std::deque<Chunk> ToServer = {};
    std::deque<Chunk> ToClient = {};
  };

  void mark(bool Pair::*fate);
  void run();
  void accept();
  bool forward(Pair& pair);
  bool take(const Descriptor& from, std::deque<Chunk>& way, std::atomic<std::int64_t>& bytes) const;
  Clock::duration untilNextDue() const;

  const Clock::duration delay_;  // one way
  const TemporaryFolder folder_;
  Descriptor listener_;
  std::vector<Pair> pairs_;
  std::atomic<bool> isSilent_ = false;
  std::atomic<bool Pair::*> fate_ = nullptr;  // of the connections that are open now
  std::atomic<bool> ends_ = false;
  std::atomic<std::int64_t> roundTrips_ = 0;
  std::atomic<std::int64_t> sent_ = 0;
  std::atomic<std::int64_t> received_ = 0;
  std::thread thread_;
};

}  // namespace test
