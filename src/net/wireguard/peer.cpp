#include "net/wireguard/peer.h"

#include "base/encoding/encoding.h"

namespace net::wireguard {
namespace {

using namespace std::chrono_literals;
using std::chrono::seconds;

constexpr std::uint64_t rekeyAfterMessages = std::uint64_t{1} << 60;
constexpr std::uint64_t rejectAfterMessages = UINT64_MAX - (1 << 13);
constexpr Range retryJitterMs = {0, 333};
constexpr auto leastInitiationGap = 20ms;

// Timestamps are this coarse, so that they don't reveal the exact clock.
constexpr std::chrono::nanoseconds timestampStep(1 << 24);
constexpr std::uint64_t tai64Epoch = 0x400000000000000a;

bool samePrefixes(const PeerConfig& a, const PeerConfig& b) {
  return std::ranges::equal(a.AllowedIps, b.AllowedIps, [](const Prefix& one, const Prefix& other) {
    return one.Network == other.Network && one.Bits == other.Bits;
  });
}

}  // namespace

void Peer::Configure(PeerConfig config, Moment now) {
  const PeerConfig old = std::exchange(config_, std::move(config));
  // Whoever holds only the old key must be cut off now, not when the session expires.
  if (config_.PresharedKey != old.PresharedKey) Reset(now);
  // Staged packets may be for an address that now belongs to another peer.
  if (!samePrefixes(config_, old)) staged_.Clear();
  // An endpoint that is merely named again must not undo roaming.
  if (config_.Endpoint && config_.Endpoint != old.Endpoint) moveTo({.Remote = *config_.Endpoint});

  if (!config_.PersistentKeepalive.High) timers_.Stop(Timeout::Persistent);
  else if (config_.PersistentKeepalive != old.PersistentKeepalive) timers_.Start(Timeout::Persistent, now);
}

bool Peer::IsConfiguredAs(const PeerConfig& config) const {
  return config_.PresharedKey == config.PresharedKey && config_.Endpoint == config.Endpoint &&
         config_.PersistentKeepalive == config.PersistentKeepalive && samePrefixes(config_, config);
}

void Peer::Reset(Moment now) {
  wipeSessions();
  attempt_.reset();
  staged_.Clear();
  staticSecret_.reset();
  handshakeSentAt_ = longAgo;
  for (const Timeout timeout : {Timeout::Wipe, Timeout::Retry, Timeout::Silence, Timeout::Keepalive})
    timers_.Stop(timeout);
  if (config_.PersistentKeepalive.High) timers_.Start(Timeout::Persistent, now);
}

PeerStatus Peer::Status() const {
  return {.PublicKey = config_.PublicKey,
          .Endpoint = path_ ? std::optional(path_->Remote) : std::nullopt,
          .Own = path_ ? path_->Local : net::Endpoint(),
          .LastHandshake = lastHandshake_,
          .SentBytes = sentBytes_,
          .ReceivedBytes = receivedBytes_,
          .PersistentKeepalive = config_.PersistentKeepalive,
          .AllowedIps = config_.AllowedIps};
}

void Peer::Send(Bytes packet, Moment now) {
  if (Session* session = sessionForSending(now)) return seal(*session, packet, now);
  if (!path_) return;
  staged_.Push(packet);
  wantHandshake(now);
}

void Peer::Greet(const Path& path, Moment now) {
  moveTo(path);
  retries_ = 0;
  handshakeSentAt_ = longAgo;
  timers_.Start(Timeout::Retry, now);
}

void Peer::ReceiveInitiation(Responder& responder, std::uint32_t sender, const Path& from, Moment now) {
  const Secret* const secret = staticSecret();
  if (!secret) return;
  const auto time = responder.Authenticate(*secret);
  if (!time) return trace("an initiation is forged");
  if (*time <= newestReceivedTime_)
    return trace("an initiation is replayed, or the peer's clock was set back");
  if (now < initiationReceivedAt_ + leastInitiationGap) return trace("initiations come too fast");
  newestReceivedTime_ = *time;
  initiationReceivedAt_ = now;

  Secret ephemeral;
  shared_.Random.Fill(Use::Secret, ephemeral);
  Index own(shared_.Indices, *this, shared_.Random);
  Response response = {
      .Type = shared_.Framer.DrawType(Kind::Response), .Sender = own.Number(), .Receiver = sender};
  const auto keys = responder.Finish(ephemeral, config_.PresharedKey, response);
  if (!keys) return;
  noteReceived(sizeof(Initiation), from, now);
  beginSession(Role::Responder, std::move(own), sender, *keys, now);
  sendHandshake(Kind::Response, BytesOf(response), now);
}

void Peer::ReceiveResponse(const Response& response, const Path& from, Moment now) {
  const auto keys = attempt_->Noise.Finish(*shared_.Identity, config_.PresharedKey, response);
  if (!keys) return trace("a response is forged, or the pre-shared keys differ");
  noteReceived(sizeof response, from, now);
  beginSession(Role::Initiator, std::move(attempt_->Own), response.Sender, *keys, now);
  completeHandshake();
  // The responder may use the session only after it has received something with it.
  if (staged_.Empty()) sendKeepalive(now);
  else sendStaged(now);
}

bool Peer::ReceiveCookie(const CookieReply& reply, Moment now) {
  return cookies_.Accept(reply, config_.PublicKey, now);
}

const Key* Peer::KeyOf(std::uint32_t index) const {
  const Session* const session = sessions_.Find(index);
  return session ? &session->Keys.Receiving : nullptr;
}

Bytes Peer::ReceiveTransport(const Framer::Transport& message, std::optional<Bytes> opened, Buffer buffer,
                             const Path& from, Moment now) {
  Session* const session = sessions_.Find(message.Header.Receiver);
  const std::uint64_t counter = message.Header.Counter;
  if (!session || expired(*session, now) || counter >= rejectAfterMessages) return {};
  if (!opened) {
    const Buffer plain = buffer.first(message.Sealed.size() - sizeof(Tag));
    if (!shared_.Cipher.Open(session->Keys.Receiving, counter, message.Sealed, {}, plain)) return {};
    opened = plain;
  }
  const Bytes content = *opened;
  if (!session->Received.Accept(counter)) return {};

  noteReceived(transportOverhead + content.size(), from, now);
  trailerLimit_.RaiseTo(shared_.Settings.Obfuscation.Of(Kind::Transport).Prefix + message.Sealed.size());
  if (sessions_.Confirm(*session)) {
    completeHandshake();
    sendStaged(now);
  }
  renewBeforeExpiry(now);

  if (content.empty() || content.front() == 0) return {};  // a keep-alive, perhaps padded
  if (!timers_.Running(Timeout::Keepalive)) timers_.Start(Timeout::Keepalive, now + draw(timing().Keepalive));
  return content;
}

void Peer::RunTimers(Moment now) {
  while (const auto timeout = timers_.TakeEnded(now)) {
    switch (*timeout) {
      case Timeout::Wipe: wipeSessions(); break;
      case Timeout::Retry: retry(now); break;
      case Timeout::Silence:
        if (!timers_.Running(Timeout::Retry)) wantHandshake(now);
        break;
      case Timeout::Keepalive: sendKeepalive(now); break;
      case Timeout::Persistent:
        sendKeepalive(now);
        restartPersistentKeepalive(now);  // also when nothing could be sent
        break;
    }
  }
}

Duration Peer::draw(Range range) { return seconds(shared_.Random.Pick(Use::Timer, range)); }

// Whether the age has reached a time drawn from the range. Most packets get their answer without a draw.
bool Peer::reached(Duration age, Range range) { return age >= seconds(range.Low) && age >= draw(range); }

void Peer::ShortenTimers(Moment now) {
  const seconds keepalive(timing().Keepalive.High);
  const seconds rekeyTimeout(timing().RekeyTimeout.High);
  timers_.Shorten(Timeout::Retry, now + rekeyTimeout + std::chrono::milliseconds(retryJitterMs.High));
  timers_.Shorten(Timeout::Silence, now + keepalive + rekeyTimeout);
  timers_.Shorten(Timeout::Keepalive, now + keepalive);
}

// Returns null if the peer's public key is a point of low order.
const Secret* Peer::staticSecret() {
  if (!staticSecret_) staticSecret_ = shared_.Identity->Agree(config_.PublicKey);
  return staticSecret_ ? &*staticSecret_ : nullptr;
}

// Always later than the one before, even if the clock was set back: the peer would take it for a replay.
Timestamp Peer::nextTimestamp() {
  const std::chrono::milliseconds wall(shared_.Hooks.WallClock());
  newestSentTime_ = std::max<std::chrono::nanoseconds>(wall, newestSentTime_ + timestampStep);
  const std::chrono::nanoseconds fraction = newestSentTime_ % 1s;
  Timestamp time;
  WriteBigEndian(tai64Epoch + newestSentTime_ / 1s, Buffer(time).first(8));
  WriteBigEndian((fraction - fraction % timestampStep).count(), Buffer(time).last(4));
  return time;
}

void Peer::wantHandshake(Moment now) {
  retries_ = 0;
  if (!timers_.Running(Timeout::Retry)) initiate(now);
}

void Peer::initiate(Moment now) {
  const Moment earliest = handshakeSentAt_ + seconds(timing().RekeyTimeout.Low);
  if (now < earliest) return timers_.Start(Timeout::Retry, earliest);
  const Secret* const secret = path_ ? staticSecret() : nullptr;
  if (!secret) return staged_.Clear();

  Secret ephemeral;
  shared_.Random.Fill(Use::Secret, ephemeral);
  Index own(shared_.Indices, *this, shared_.Random);
  Initiation initiation = {.Type = shared_.Framer.DrawType(Kind::Initiation), .Sender = own.Number()};
  auto noise =
      Initiator::Begin(*shared_.Identity, config_.PublicKey, *secret, ephemeral, nextTimestamp(), initiation);
  if (!noise) return;
  attempt_.reset(new Attempt{std::move(own), *std::move(noise)});

  shared_.Framer.MakeDecoys(shared_.Hooks.WallClock(), [this](Bytes datagram) { transmit(datagram); });
  sendHandshake(Kind::Initiation, BytesOf(initiation), now);
  const std::chrono::milliseconds jitter(shared_.Random.Pick(Use::Timer, retryJitterMs));
  timers_.Start(Timeout::Retry, now + draw(timing().RekeyTimeout) + jitter);
}

void Peer::sendHandshake(Kind kind, Buffer message, Moment now) {
  cookies_.Stamp(message, config_.PublicKey, now);
  transmit(shared_.Framer.FrameHandshake(kind, message, trailerLimit_));
  trace(kind == Kind::Initiation ? "initiation sent" : "response sent");
  handshakeSentAt_ = now;
  noteSent(now);
}

void Peer::beginSession(Role role, Index own, std::uint32_t remote, const SessionKeys& keys, Moment now) {
  sessions_.Add(std::unique_ptr<Session>(
      new Session{.Role = role, .Began = now, .Own = std::move(own), .RemoteIndex = remote, .Keys = keys}));
  timers_.Start(Timeout::Wipe, now + 3 * seconds(timing().RejectAfter.High));
}

void Peer::completeHandshake() {
  attempt_.reset();
  retries_ = 0;
  timers_.Stop(Timeout::Retry);
  lastHandshake_ = shared_.Hooks.WallClock();
  trace("handshake complete");
}

void Peer::wipeSessions() {
  sessions_.Clear();
  shared_.Cipher.ForgetKey();
}

bool Peer::expired(const Session& session, Moment now) const {
  return now - session.Began >= seconds(timing().RejectAfter.High);
}

Session* Peer::sessionForSending(Moment now) const {
  Session* const session = sessions_.Current();
  return session && !expired(*session, now) && session->NextCounter < rejectAfterMessages ? session : nullptr;
}

void Peer::seal(Session& session, Bytes packet, Moment now) {
  if (packet.size() > shared_.Framer.LargestPacket()) return;
  const std::uint64_t counter = session.NextCounter++;
  const Framer::Size size = shared_.Framer.DrawTransportSize(packet.size(), trailerLimit_);
  const Secret& key = session.Keys.Sending;
  const bool isSealedLater = static_cast<bool>(shared_.Hooks.MakeRoom);
  const Buffer datagram = isSealedLater
                              ? shared_.Hooks.MakeRoom(*path_, size.Datagram, {key, counter, size.Sealed})
                              : shared_.Framer.Room(size.Datagram);
  shared_.Framer.FrameTransport(packet, session.RemoteIndex, counter, datagram);
  if (isSealedLater) {
    sentBytes_ += datagram.size();
  } else {
    const Buffer sealed = datagram.last(size.Sealed);
    shared_.Cipher.Seal(key, counter, sealed.first(size.Sealed - sizeof(Tag)), {}, sealed);
    transmit(datagram);
  }
  noteSent(now);
  if (!packet.empty() && !timers_.Running(Timeout::Silence))
    timers_.Start(Timeout::Silence, now + seconds(timing().Keepalive.High) + draw(timing().RekeyTimeout));

  // Only the initiator renews a session for its age, so that the two sides don't both begin.
  const bool old = session.Role == Role::Initiator && reached(now - session.Began, timing().RekeyAfter);
  if (old || session.NextCounter > rekeyAfterMessages) wantHandshake(now);
}

void Peer::sendStaged(Moment now) {
  Session* const session = sessionForSending(now);
  while (session && !staged_.Empty()) seal(*session, staged_.Pop(), now);
}

void Peer::sendKeepalive(Moment now) {
  if (Session* session = sessionForSending(now)) seal(*session, {}, now);
  else wantHandshake(now);
}

// An initiator that only receives would otherwise let the session expire.
void Peer::renewBeforeExpiry(Moment now) {
  Session* const session = sessions_.Current();
  if (!session || session->Role != Role::Initiator || session->RenewalBegun) return;
  const Duration lead = seconds(timing().Keepalive.Low) + seconds(timing().RekeyTimeout.Low);
  if (!reached(now - session->Began + lead, timing().RejectAfter)) return;
  session->RenewalBegun = true;
  wantHandshake(now);
}

void Peer::trace(std::string_view event) const {
  if (shared_.Hooks.Trace)
    shared_.Hooks.Trace(fmt::format("peer {}: {}", Base64Encode(AsText(config_.PublicKey)), event));
}

void Peer::transmit(Bytes datagram) {
  sentBytes_ += datagram.size();
  shared_.Hooks.Transmit(*path_, AsText(datagram));
}

void Peer::noteSent(Moment now) {
  timers_.Stop(Timeout::Keepalive);
  restartPersistentKeepalive(now);
}

// Only for messages that are authentic and no replays, or anybody could redirect the peer's traffic.
void Peer::noteReceived(std::size_t size, const Path& from, Moment now) {
  receivedBytes_ += size;
  moveTo(from);
  timers_.Stop(Timeout::Silence);
  restartPersistentKeepalive(now);
}

void Peer::restartPersistentKeepalive(Moment now) {
  if (config_.PersistentKeepalive.High)
    timers_.Start(Timeout::Persistent, now + draw(config_.PersistentKeepalive));
}

void Peer::moveTo(const Path& path) {
  if (path_ && path_->Remote != path.Remote) trailerLimit_ = {};
  path_ = path;
}

void Peer::retry(Moment now) {
  if (!attempt_) return initiate(now);  // the first initiation had to wait
  if (retries_ > shared_.Random.Pick(Use::Timer, timing().Attempts)) {
    trace("no response, giving up");
    attempt_.reset();
    staged_.Clear();
    timers_.Stop(Timeout::Keepalive);
    return;
  }
  ++retries_;
  path_->Local = {};  // this machine may have lost that address
  initiate(now);
}

}  // namespace net::wireguard
