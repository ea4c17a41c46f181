// One connection to a proxy. A client is led to its data centre. Everybody else is led to the site that the
// proxy poses as, with all bytes as they came, and can't tell the two apart. It belongs to the thread of its
// loop.
#pragma once

#include "servers/mtproto/proxy/client_stream.h"
#include "servers/mtproto/proxy/dial.h"
#include "servers/mtproto/proxy/finder.h"
#include "servers/mtproto/proxy/header.h"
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
    const Relay* Upstream;  // null for the direct way
    std::int64_t& Served;  // how many visits are served now
    std::function<Site*(const std::string& domain)> SiteOf;  // null if there is none
    Clock Now;
  };
  struct Hooks {
    std::function<void()> Sorted;  // CurrentKind has changed
    std::function<void()> UsedUp;  // the client has no quota left
    std::function<void()> Ended;  // comes once, and should destroy the visit
  };

  Visit(const Sources& sources, std::unique_ptr<net::Stream> connection, const net::Path& path, Hooks hooks);
  Visit(const Visit&) = delete;
  ~Visit();

  enum class Kind {
    Unknown,  // as long as it hasn't proved anything
    Client,
    Stranger,  // on its way to the site, or there
  };
  Kind CurrentKind() const { return kind_; }

  // Whether its client may not go on.
  bool IsOver() const { return client_ && !client_->MayConnect(sources_.Now()); }

 private:
  void receive();
  bool readProxyHeader();
  void readHello();
  void identify(const Hello& hello);
  void admit(const Hello& hello, const ClientPtr& client);
  void readHeader();
  void serve(ClientHeader header);
  void ignore();
  void count(std::int64_t& direction, std::size_t bytes) const;
  void become(Kind kind);
  void announce();
  void callSite(const Site& site);
  void takeSite(Dial::Outcome connection);
  void tellSite();
  void hearSite();
  void hangUp();
  void leadAway();
  void converse();
  void end();
  void endIfLeft(const net::Stream& client);
  void wait(std::chrono::milliseconds time, void (Visit::*next)());

  const Sources sources_;
  const Hooks hooks_;
  net::Path path_;
  std::unique_ptr<net::Stream> connection_;  // until it is clear whose it is
  std::unique_ptr<PendingHandshakes::Place> place_;  // during the handshake
  bool needsProxyHeader_;
  std::string received_;
  std::size_t told_ = 0;  // how many of the received bytes the site has
  std::string domain_;  // of the hello
  std::shared_ptr<Finder::Question> question_;

  ClientPtr client_;
  std::unique_ptr<ClientStream> stream_;
  std::string header_;
  bool isServed_ = false;
  Kind kind_ = Kind::Unknown;

  std::unique_ptr<Dial> dial_;  // to the site or the data centre
  std::unique_ptr<net::Stream> site_;  // until it is clear whose visit it is
  std::unique_ptr<TwoWayCopy> copy_;
  void (Visit::*next_)() = nullptr;  // when the timer expires
  net::Timer timer_;
};

}  // namespace servers::mtproto
