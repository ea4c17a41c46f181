// Remembers which subscriptions were fetched, so that requests never wait for the database's writer.
// Thread-safe.
#pragma once

#include <unordered_map>

#include "base/threads/guarded.h"
#include "store/writer.h"

namespace subscription {

class FetchLog {
 public:
  FetchLog(store::Writer& writer, Clock clock) : writer_(writer), clock_(std::move(clock)) {}

  void RecordSubscriptionFetch(const std::string& subId) {
    const auto fetched = fetched_.Lock();
    (*fetched)[subId] = clock_();
  }

  // Stores the times that were recorded since the last call, in one write. Logs a failure.
  void Store();

 private:
  store::Writer& writer_;
  const Clock clock_;
  Guarded<std::unordered_map<std::string, UnixMs>> fetched_;  // by subscription id
};

}  // namespace subscription
