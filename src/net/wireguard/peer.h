// One peer of an engine: its handshakes, sessions and timers, and where it is. Only the engine uses it.
#pragma once

#include "net/wireguard/cookies.h"
#include "net/wireguard/framer.h"
#include "net/wireguard/hooks.h"
#include "net/wireguard/sessions.h"
#include "net/wireguard/staged_packets.h"

namespace net::wireguard {

// What the peers of an engine share. It must outlive them.
struct Shared {
  wireguard::Hooks Hooks;
  wireguard::Random& Random;
  wireguard::Framer Framer;
  wireguard::Settings Settings;
  std::optional<KeyPair> Identity;  // set before the first peer is made
  Aead Cipher;  // one for all sessions: a context for each would miss the processor's cache
  IndexTable Indices;
  TimerQueue Queue;
  std::size_t StagedBytes = 0;
};

class Peer {
 public:
  explicit Peer(Shared& shared)
      : shared_(shared), timers_(shared.Queue, *this), staged_(shared.StagedBytes) {}

  // The public key must be the same in every call.
  void Configure(PeerConfig config, Moment now);

  // Whether Configure would change nothing.
  bool IsConfiguredAs(const PeerConfig& config) const;

  // Applies timers that the engine's settings have shortened: one that was set far too long must stop
  // counting once it is corrected.
  void ShortenTimers(Moment now);

  // Forgets all that depends on the keys, sessions included. Endpoint and counters stay.
  void Reset(Moment now);

  PeerStatus Status() const;

  // 0 for none.
  UnixMs LastHandshake() const { return lastHandshake_; }

  // Stages the packet and begins a handshake if there is no session. Drops it if the peer has no endpoint.
  void Send(Bytes packet, Moment now);

  bool HasPath() const { return path_.has_value(); }

  // Begins a handshake at this path, even if another has begun elsewhere.
  void Greet(const Path& path, Moment now);

  // `responder` has read an initiation that claims to come from this peer.
  void ReceiveInitiation(Responder& responder, std::uint32_t sender, const Path& from, Moment now);

  bool AwaitsResponse(std::uint32_t index) const { return attempt_ && attempt_->Own.Number() == index; }

  // AwaitsResponse must be true for the response's receiver.
  void ReceiveResponse(const Response& response, const Path& from, Moment now);

  // Returns false if the reply is not genuine.
  bool ReceiveCookie(const CookieReply& reply, Moment now);

  // Returns the key that opens messages with this index, or null if there is no such session any more.
  const Key* KeyOf(std::uint32_t index) const;

  // Returns the message's content, padding included. Returns no bytes for a keep-alive and for a message that
  // is forged, replayed or too old. Decrypts it into `buffer` unless it was opened already.
  Bytes ReceiveTransport(const Framer::Transport& message, std::optional<Bytes> opened, Buffer buffer,
                         const Path& from, Moment now);

  void RunTimers(Moment now);

 private:
  // An initiation that waits for its response.
  struct Attempt {
    Index Own;
    Initiator Noise;
  };

  const Timing& timing() const { return shared_.Settings.Timing; }
  Duration draw(Range range);
  bool reached(Duration age, Range range);

  const Secret* staticSecret();
  Timestamp nextTimestamp();
  void wantHandshake(Moment now);
  void initiate(Moment now);
  void sendHandshake(Kind kind, Buffer message, Moment now);
  void beginSession(Role role, Index own, std::uint32_t remote, const SessionKeys& keys, Moment now);
  void completeHandshake();
  void wipeSessions();

  bool expired(const Session& session, Moment now) const;
  Session* sessionForSending(Moment now) const;
  void seal(Session& session, Bytes packet, Moment now);
  void sendStaged(Moment now);
  void sendKeepalive(Moment now);
  void renewBeforeExpiry(Moment now);

  void trace(std::string_view event) const;
  void transmit(Bytes datagram);
  void noteSent(Moment now);
  void noteReceived(std::size_t size, const Path& from, Moment now);
  void restartPersistentKeepalive(Moment now);
  void moveTo(const Path& path);

  void retry(Moment now);

  Shared& shared_;
  Sessions sessions_;
  std::optional<Path> path_;
  TrailerLimit trailerLimit_;
  std::uint64_t sentBytes_ = 0;
  std::uint64_t receivedBytes_ = 0;
  Timers timers_;
  StagedPackets staged_;
  PeerConfig config_;

  std::optional<Secret> staticSecret_;  // computed at the first handshake
  std::unique_ptr<Attempt> attempt_;
  std::uint32_t retries_ = 0;
  CookieJar cookies_;
  Moment handshakeSentAt_ = longAgo;
  Moment initiationReceivedAt_ = longAgo;
  std::chrono::nanoseconds newestSentTime_ = {};  // since 1970
  Timestamp newestReceivedTime_ = {};
  UnixMs lastHandshake_ = 0;
};

}  // namespace net::wireguard
