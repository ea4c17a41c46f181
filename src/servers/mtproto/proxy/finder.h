// Finds out whose hello it is when all secrets must be tried. With thousands of them that takes a while, and
// strangers can ask for it too: so it happens on a thread of low priority, one hello after the other, and who
// asks too often is turned away. It belongs to the thread of its loop.
#pragma once

#include <deque>

#include "net/io/handshake_limiter.h"
#include "servers/mtproto/proxy/clients.h"

namespace servers::mtproto {

class Finder {
 public:
  static Result<std::unique_ptr<Finder>> Start(net::Loop& loop, const Clients& clients);

  Finder(const Finder&) = delete;

  // Gets the client, or none if the hello is a stranger's.
  using Found = std::function<void(Recognized recognized)>;

  // A question that is being answered. Destroy it to cancel.
  struct Question {
    mtproto::Hello Hello;
    Finder::Found Found;
  };

  // Calls `found` once, from the loop. Returns null if there are too many questions, of all or from this
  // address.
  std::shared_ptr<Question> Ask(Hello hello, const net::Ip& address, Found found);

 private:
  Finder(net::Loop& loop, const Clients& clients);
  void answerNext();
  void answer(const std::shared_ptr<Question>& question);

  net::Loop& loop_;
  const Clients& clients_;
  net::HandshakeLimiter limiter_;
  std::deque<std::weak_ptr<Question>> waiting_;
  bool isBusy_ = false;
  const std::shared_ptr<bool> life_ = std::make_shared<bool>();  // ends before the searcher's last answer
  std::unique_ptr<net::Loop> searcher_;
};

}  // namespace servers::mtproto
