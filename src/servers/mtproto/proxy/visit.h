// A connection to a proxy until it is known to be a client's. Everybody else is led to the site that the
// proxy poses as, with all bytes as they came, and can't tell the two apart. It belongs to the thread of its
// loop.
#pragma once

#include "net/io/tcp_socket.h"
#include "servers/mtproto/proxy/dial.h"
#include "servers/mtproto/proxy/finder.h"
#include "servers/mtproto/proxy/pending.h"
#include "servers/mtproto/proxy/replays.h"
#include "servers/mtproto/proxy/site.h"
#include "servers/relay/two_way_copy.h"

namespace servers::mtproto {

class Visit {
 public:
  struct Sources {
    net::Loop& Loop;
    const Config& Settings;
    mtproto::Clients& Clients;
    mtproto::Finder& Finder;
    const mtproto::Replays& Replays;
    PendingHandshakes& Pending;
    std::function<Site*(const std::string& domain)> SiteOf;  // null if there is none
    Clock Now;
  };
  struct Hooks {
    // It is a client's. The answer to its hello is yet to be sent. Ended follows.
    std::function<void(Descriptor connection, ClientPtr client, std::string answer)> Admitted;

    std::function<void()> LedAway;  // it is a stranger's, and on its way to the site
    net::LastCall<> Ended;  // it should destroy the visit
  };

  Visit(const Sources& sources, std::unique_ptr<net::TcpSocket> connection, const net::Path& path,
        Hooks hooks);
  Visit(const Visit&) = delete;

  bool IsStranger() const { return isStranger_; }

 private:
  void enter();
  void receive();
  void readProxyHeader();
  void readHello();
  void identify(const Hello& hello);
  void admit(const Hello& hello, const ClientPtr& client);
  void announce();
  void callSite(const Site& site);
  void takeSite(Dial::Outcome connection);
  void tellSite();
  void hearSite();
  void hangUp();
  void leadAway();
  void converse();
  void endIfLeft();
  void wait(std::chrono::milliseconds time, void (Visit::*next)());

  const Sources sources_;
  Hooks hooks_;
  net::Path path_;
  std::unique_ptr<net::TcpSocket> connection_;  // until copy_ takes it over
  std::unique_ptr<PendingHandshakes::Place> place_;  // during the handshake
  bool needsProxyHeader_;
  std::string received_;
  HelloReader hello_;
  std::size_t told_ = 0;  // how many of the received bytes the site has
  std::string domain_;  // of the hello
  std::shared_ptr<Finder::Question> question_;
  bool isStranger_ = false;

  std::unique_ptr<Dial> dial_;  // to the site
  std::unique_ptr<net::Stream> site_;  // until it is clear whose visit it is
  std::unique_ptr<TwoWayCopy> copy_;
  void (Visit::*next_)() = nullptr;  // when the timer expires
  net::Timer timer_;
};

}  // namespace servers::mtproto
