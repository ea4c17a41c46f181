// Fetches small documents (up to 1 MiB) on demand and caches them. The URLs must be trusted, because private
// addresses are allowed. Thread-safe.
#pragma once

#include <map>
#include <mutex>

#include "base/ranked_mutex.h"
#include "base/time.h"
#include "net/http_client.h"

namespace host {

class RemoteDocuments {
 public:
  // `proxy` returns the URL of the proxy to use now, or "" for none.
  RemoteDocuments(const net::HttpClient& client, std::function<std::string()> proxy, Clock clock)
      : client_(client), proxy_(std::move(proxy)), clock_(std::move(clock)) {}

  // Returns the body. A success is cached for an hour, a failure for ten minutes. Concurrent calls for the
  // same URL share one request.
  Result<std::string> Fetch(const std::string& url);

 private:
  struct Document {
    RankedMutex<LockRank::RemoteDocument> mutex;
    Result<std::string> body;
    UnixMs until = 0;
  };
  Result<std::string> fetchNow(const std::string& url) const;

  const net::HttpClient& client_;
  const std::function<std::string()> proxy_;
  const Clock clock_;

  std::mutex mutex_;
  std::map<std::string, Document> documents_;
};

}  // namespace host
