// Keeps in a file where the clients came from. Without it, the next process would have to try all secrets for
// the first connection of each client, which takes minutes with thousands of them. It belongs to the thread
// of its loop.
#pragma once

#include "base/threads/tasks.h"
#include "net/io/loop.h"
#include "servers/mtproto/proxy/clients.h"

namespace servers::mtproto {

class Whereabouts {
 public:
  // Tells the clients what the file holds, and from then on writes it after each period in which anything has
  // changed. With the file "" it does neither. The clients must outlive it.
  Whereabouts(net::Loop& loop, std::string file, Clients& clients,
              std::chrono::milliseconds period = std::chrono::seconds(30));
  Whereabouts(const Whereabouts&) = delete;

 private:
  void read();
  void store();

  const std::string file_;
  Clients& clients_;
  const std::chrono::milliseconds period_;
  std::uint64_t stored_ = 0;  // the clients' Moves by then
  net::Timer timer_;
  Tasks tasks_;
};

}  // namespace servers::mtproto
