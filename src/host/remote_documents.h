// Fetches small documents (up to 1 MiB) on demand and caches them. The URLs must be trusted, because private
// addresses are allowed. Thread-safe.
#pragma once

#include <condition_variable>
#include <map>

#include "base/mutex.h"
#include "base/threads/tasks.h"
#include "base/time/time.h"
#include "net/http_client.h"

namespace host {

class RemoteDocuments {
 public:
  // `proxy` returns the URL of the proxy to use now, or "" for none.
  RemoteDocuments(const net::HttpClient& client, std::function<std::string()> proxy, Clock clock)
      : client_(client), proxy_(std::move(proxy)), clock_(std::move(clock)) {}

  // Returns the body. A success is cached for an hour, a failure for ten minutes. Concurrent calls for the
  // same URL share one request, whose answer a few of them await, for ten seconds at most. Further ones fail
  // at once, as anybody may cause them.
  Result<std::string> Fetch(const Context& context, const std::string& url);

 private:
  struct Document {
    Result<std::string> Body;
    UnixMs Until = 0;
    bool IsBeingFetched = false;
    int Waiting = 0;
  };
  void fetch(const Context& life, const std::string& url, Document& document);
  Result<std::string> fetchNow(const Context& context, const std::string& url) const;

  const net::HttpClient& client_;
  const std::function<std::string()> proxy_;
  const Clock clock_;

  Mutex mutex_;
  std::condition_variable fetched_;
  std::map<std::string, Document> documents_ GUARDED_BY(mutex_);

  Tasks tasks_;  // last, as they use all the rest
};

// Fails if a web page has come in place of a file, as in networks that ask for a login first.
Result<void> RefuseWebPage(const net::Response& response);

}  // namespace host
