// A plain HTTP server on loopback, for testing code that downloads.
#pragma once

#include <map>

#include "support/small_server.h"

namespace test {

class HttpServer {
 public:
  std::string Url(const std::string& path) const;

  // Sets the response for a path. Other paths get 404.
  void Serve(const std::string& path, const std::string& body, int status = 200);

  // The number of requests so far.
  int Requests() const { return requests_; }

 private:
  void answer(Peer& peer);

  std::mutex mutex_;
  std::map<std::string, std::pair<int, std::string>> pages_;
  std::atomic<int> requests_ = 0;
  SmallServer server_{[this](Peer& peer) { answer(peer); }};
};

}  // namespace test
