// Stands before a panel and makes it seem older: its answers, and what reaches it, lack some keys of clients
// and inbounds.
#pragma once

#include <mutex>
#include <set>

#include "base/json/json.h"
#include "support/small_server.h"

namespace test {

class OlderPanel {
 public:
  explicit OlderPanel(std::uint16_t port);

  std::uint16_t Port() const { return server_.Port(); }

  // Without keys, the panel is up to date.
  void Forget(std::set<std::string> keys);

  std::atomic<int> Pushes = 0;  // of whole inbounds

 private:
  void serve(Peer& peer);
  std::string older(const std::string& body);
  std::string without(const std::string& body) const;
  json::value without(json::value value) const;

  const std::uint16_t port_;
  std::mutex mutex_;
  std::set<std::string> unknown_;
  SmallServer server_;
};

}  // namespace test
