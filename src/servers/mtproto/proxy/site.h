// The site that a proxy poses as: everybody without a secret is led to it. Its addresses and the size of its
// answers are looked up at the start and every hour. It belongs to the thread of its loop.
#pragma once

#include "base/threads/tasks.h"
#include "net/io/loop.h"
#include "servers/mtproto/proxy/config.h"

namespace servers::mtproto {

class Site {
 public:
  // Visits for the domain go to its own server, unless `fronting` names another.
  Site(net::Loop& loop, std::string domain, Config::Fronting fronting, AddressChoice choice);
  Site(const Site&) = delete;

  enum class State {
    LookingUp,
    Known,
    Missing,  // it has no address, or leads back to this proxy
  };
  State CurrentState() const { return state_; }

  // None unless it is known.
  const std::vector<net::Endpoint>& Addresses() const { return addresses_; }

  // Returns with how many encrypted bytes it answers a hello. Like the site's own, the answers vary a little.
  std::size_t AnswerSize() const;

  // Whether a visit with these first bytes is the site's own look-up. Then it leads back to this proxy, and
  // every visitor would go round in circles.
  bool RecognizeItself(std::string_view firstBytes);

  // Tells that it can't be reached, so that it is looked up anew.
  void Distrust();

 private:
  struct Facts {
    std::vector<net::Endpoint> Addresses;
    std::size_t AnswerSize = 0;  // 0 if it didn't answer
  };

  void lookUp();
  Facts ask(const Context& context) const;
  void take(Facts facts);

  net::Loop& loop_;
  const std::string domain_;
  const Config::Fronting fronting_;
  const AddressChoice choice_;
  const std::string mark_;  // of its own look-ups
  State state_ = State::LookingUp;
  std::vector<net::Endpoint> addresses_;
  std::size_t answerSize_;
  bool isCircle_ = false;
  net::Moment lookedUp_ = net::Moment::min();
  net::Timer timer_;
  const std::shared_ptr<bool> life_ = std::make_shared<bool>();
  Tasks tasks_;
};

}  // namespace servers::mtproto
