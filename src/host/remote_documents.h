// Small documents that the panel shows, from addresses that the operator gave it: fetched when they are asked
// for, then kept for a while.
#pragma once

#include <map>
#include <mutex>

#include "base/ranked_mutex.h"
#include "base/time.h"
#include "net/http_client.h"

namespace host {

class RemoteDocuments {
 public:
  // `proxy` answers the address of the proxy to use now, "" for none.
  RemoteDocuments(const net::HttpClient& client, std::function<std::string()> proxy, Clock clock)
      : client_(client), proxy_(std::move(proxy)), clock_(std::move(clock)) {}

  // Kept for an hour, a failure for ten minutes. Who asks while another fetches the same waits for it.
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
