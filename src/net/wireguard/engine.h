// WireGuard with the obfuscation of AmneziaWG, as server or as client, without sockets and threads. Datagrams
// and IP packets go in through Receive and Send, and come out through the hooks:
//
//   Engine engine({.Transmit = toSocket, .Deliver = toStack}, random, 1420);
//   engine.Configure(TRY(ParseConfig(text)));
//   engine.Receive(path, datagram);
//   engine.Send(packet);
//   if (now >= engine.NextDeadline()) engine.RunTimers();
//
// Whatever is malformed, forged or replayed is dropped in silence and leaves nothing behind. A packet of a
// running session costs no allocation, and its cost doesn't grow with the number of peers. Not thread-safe.
// Device (net/wireguard/device.h) binds an engine to a socket and an event loop.
#pragma once

#include "net/io/handshake_limiter.h"
#include "net/wireguard/allowed_ips.h"
#include "net/wireguard/greeted.h"
#include "net/wireguard/peer.h"

namespace net::wireguard {

// A handshake takes up to 0.3 ms. The most peers that an engine can have need 550 a second to rekey.
inline constexpr HandshakeRates handshakeRates = {
    .Calm = {1000, 250}, .Source = {20, 5}, .Total = {2000, 250}};

class Engine {
 public:
  // `random` must outlive the engine. `mtu` is the size of the largest IP packet inside the tunnel; it limits
  // the padding only. Until it is configured the engine drops everything.
  Engine(Hooks hooks, Random& random, std::size_t mtu);
  Engine(const Engine&) = delete;

  // Replaces the whole configuration, and calls no callback but the clock. A peer that is named again keeps
  // its endpoint and counters, and its sessions too unless its pre-shared key or the private key has changed.
  // A prefix that several peers name belongs to the last. A peer with the engine's own public key is left
  // out.
  void Configure(Config config);

  // Configure in two steps, as with tens of thousands of peers it takes long:
  //
  //   Engine::Plan plan = engine.Prepare(std::move(config));
  //   engine.Apply(plan);
  //
  // Another thread may prepare while the engine runs, but nobody may configure it meanwhile. Apply takes a
  // time that grows only with the number of peers that change, unless the private key or a timer does. It
  // leaves the former tables in the plan, so that the other thread destroys them.
  class Plan;
  Plan Prepare(Config config);
  void Apply(Plan& plan);

  const Settings& CurrentSettings() const { return shared_.Settings; }

  // In the order of the configuration.
  std::vector<PeerStatus> Peers() const;

  // Returns only those that have had a handshake since then. With tens of thousands of peers, of which few
  // are connected, it is much cheaper than Peers.
  std::vector<PeerStatus> PeersSeenSince(UnixMs time) const;

  // Begins a handshake with a peer that was there when another engine had this configuration, and may still
  // use the sessions of that one. If it has moved to another port meanwhile, it is greeted there as soon as
  // it sends something. Does nothing if the peer is unknown, or has an endpoint already.
  void Greet(const Key& peer, const Path& path);

  // A transport message of a running session, which any thread may open, in place. If that fails, it may be
  // forged, or another kind of message that looks like this one by chance; it is unchanged then.
  class Opening {
   public:
    void Open(Aead& cipher) noexcept;

   private:
    friend class Engine;
    Framer::Transport message_;
    Secret key_;  // a copy, as the session may end meanwhile
    Buffer sealed_;  // the same bytes as in message_
    bool isOpen_ = false;
  };

  // Returns nullopt for all other datagrams.
  std::optional<Opening> OpeningOf(Buffer datagram);

  // Takes a datagram from the network. `opening` is that of the datagram if it was tried to open it. A
  // failure means nothing: a message may look like this kind by chance.
  void Receive(const Path& from, std::string_view datagram, const Opening* opening = nullptr);

  // Sends an IP packet to the peer whose allowed IPs hold its destination. Without a session the packet is
  // staged until the handshake is complete. It is dropped if there is no such peer or the peer has no
  // endpoint.
  void Send(std::string_view packet);

  // When RunTimers must be called next, or `never`. Every function that is not const can change it.
  Moment NextDeadline() const;

  // Runs the timers that have ended. When those are very many it returns early, with NextDeadline in the
  // past, so that packets get their turn.
  void RunTimers();

 private:
  // Everything that depends on which peers there are.
  struct Tables {
    // Shared only between the tables in use and those that replace them.
    std::unordered_map<Key, std::shared_ptr<Peer>, HashOfKey> ByKey;
    std::vector<Peer*> Peers;  // in the order of the configuration
    AllowedIps Owners;  // as positions in Peers
  };
  struct Incoming {
    Bytes Datagram;
    const Path& From;
    Moment Now;
  };

  Peer* peerOfIndex(std::uint32_t index) const;
  Peer* peerOfAddress(Bytes address) const;

  bool receiveInitiation(const Incoming& incoming);
  bool receiveResponse(const Incoming& incoming);
  bool receiveCookie(const Incoming& incoming);

  void receiveTransport(const Incoming& incoming, const Framer::Transport& message,
                        std::optional<Bytes> opened = {});
  void greetWhoMoved(const Incoming& incoming);
  bool admit(Bytes message, std::uint32_t sender, const Incoming& incoming);
  void sendCookie(Bytes message, std::uint32_t sender, const Incoming& incoming);

  Shared shared_;
  std::optional<CookieIssuer> cookies_;
  HandshakeLimiter limiter_{handshakeRates};
  Tables tables_;
  Greeted greeted_;
  std::vector<std::uint8_t> decrypted_;
};

class Engine::Plan {
 public:
  std::uint16_t ListenPort() const { return settings_.ListenPort; }

 private:
  friend class Engine;

  wireguard::Settings settings_;
  std::optional<KeyPair> identity_;  // if it changes
  Tables tables_;
  std::vector<std::pair<Peer*, PeerConfig>> changes_;
  std::vector<Key> leavers_;
};

}  // namespace net::wireguard
