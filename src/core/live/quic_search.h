// Finds the connection of somebody who goes on over QUIC after his end, from a port that the access log
// doesn't name. Others behind his address have connections like it, so it holds back one after the other, and
// looks whether his bytes stop. Theirs pause for two seconds, and go on. Thread-safe.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <set>

#include "base/mutex.h"
#include "core/api/client.h"
#include "core/connections/connections.h"

namespace core {

class QuicSearch {
 public:
  using Moment = std::chrono::steady_clock::time_point;
  explicit QuicSearch(std::function<Moment()> clock) : clock_(std::move(clock)) {}

  // Begins to look for this client at these doors, unless it looks for somebody already.
  void Begin(const std::string& name, std::vector<Door> doors);

  // Call it every second. May take half a second.
  void Step(CoreApi& api, Connections& connections);

 private:
  struct Search {
    std::string Name;
    std::vector<Door> Doors;
    std::optional<std::int64_t> Counted = {};  // his bytes at the last step
    std::optional<QuicConnection> Held = {};
    Moment HeldSince{};
    std::set<QuicConnection> Others = {};  // that aren't his
  };
  bool holdNext(CoreApi& api, Connections& connections) REQUIRES(mutex_);

  const std::function<Moment()> clock_;
  Mutex mutex_;
  std::optional<Search> search_ GUARDED_BY(mutex_);
  Moment restsUntil_ GUARDED_BY(mutex_){};
};

}  // namespace core
