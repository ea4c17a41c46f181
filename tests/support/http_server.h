// A plain web server on this machine, for code that fetches things.
#pragma once

#include <map>

#include "support/small_server.h"

namespace test {

class HttpServer {
 public:
  std::string Url(const std::string& path) const;

  // Everything else gets 404.
  void Serve(const std::string& path, const std::string& body, int status = 200);

  int Requests() const { return requests_; }  // so far

 private:
  void answer(Peer& peer);

  std::mutex mutex_;
  std::map<std::string, std::pair<int, std::string>> pages_;
  std::atomic<int> requests_ = 0;
  SmallServer server_{[this](Peer& peer) { answer(peer); }};
};

}  // namespace test
