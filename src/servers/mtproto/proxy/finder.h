// Finds out whose hello it is when all secrets must be tried. With thousands of them that takes a while, and
// strangers can ask for it too: so it happens on a few threads of low priority. Who asks too often, or would
// wait too long, is turned away. It belongs to the thread of its loop.
#pragma once

#include <deque>

#include "net/io/handshake_limiter.h"
#include "servers/mtproto/proxy/clients.h"

namespace servers::mtproto {

class Finder {
 public:
  static Result<std::unique_ptr<Finder>> Start(net::Loop& loop, Clients& clients);

  Finder(const Finder&) = delete;

  // Gets the client, or null if the hello is a stranger's.
  using Found = std::function<void(const ClientPtr& client)>;

  // A question that is being answered. Destroy it to cancel.
  struct Question {
    mtproto::Hello Hello;
    net::Ip Address;
    net::Moment Asked;
    Finder::Found Found;
  };

  // Calls `found` once, from the loop. Returns null if there are too many questions, of all or from this
  // address.
  std::shared_ptr<Question> Ask(Hello hello, const net::Ip& address, Found found);

 private:
  Finder(net::Loop& loop, Clients& clients);
  void turnAwayOldest(net::Moment now);
  void answerNext();
  void answer(const std::shared_ptr<Question>& question, net::Loop& searcher);

  net::Loop& loop_;
  Clients& clients_;
  net::HandshakeLimiter limiter_;
  std::deque<std::weak_ptr<Question>> waiting_;  // the oldest first
  std::vector<net::Loop*> idle_;  // of the searchers
  const std::shared_ptr<bool> life_ = std::make_shared<bool>();  // ends before the searchers' last answers
  std::vector<std::unique_ptr<net::Loop>> searchers_;
};

}  // namespace servers::mtproto
