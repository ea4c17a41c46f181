// Stands between a panel and the PostgreSQL server of the tests, and can fall silent like a server that hangs
// or a line that was cut: connections stay open, and new ones are accepted, but no byte passes.
//
//   test::PostgresRelay relay;
//   db::Database database(db::Postgres(relay.Through(dsn)));
//   relay.FallSilent();
#pragma once

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "base/descriptor.h"
#include "support/temporary_folder.h"

namespace test {

class PostgresRelay {
 public:
  // Needs the server that TEST_POSTGRES_DSN names to listen on a socket in a folder, as that of ./test does.
  PostgresRelay();
  ~PostgresRelay();

  // Returns the DSN with this relay in place of the server.
  std::string Through(const std::string& dsn) const { return dsn + " host=" + folder_.Path(); }

  void FallSilent() { isSilent_ = true; }
  void Speak() { isSilent_ = false; }

  // Falls silent for good on the connections that are open now, like a process of the server that hangs.
  void Strand();

  // Ends each connection that is open now when the next bytes come, like a server that restarts just then.
  void HangUp();

 private:
  struct Pair {
    Descriptor Client;
    Descriptor Server;
    bool IsStranded = false;
    bool HangsUp = false;
  };

  void mark(bool Pair::*fate);
  void run();
  void accept();
  static bool forward(const Pair& pair);

  const TemporaryFolder folder_;
  Descriptor listener_;
  std::vector<Pair> pairs_;
  std::atomic<bool> isSilent_ = false;
  std::atomic<bool Pair::*> fate_ = nullptr;  // of the connections that are open now
  std::atomic<bool> ends_ = false;
  std::thread thread_;
};

}  // namespace test
