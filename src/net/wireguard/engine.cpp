#include "net/wireguard/engine.h"

#include "base/threads/panic.h"
#include "net/wireguard/ip_packet.h"

namespace net::wireguard {
namespace {

constexpr int mostPeersInOneRun = 64;  // each may begin a handshake
constexpr std::size_t largestReceived = 65'535;

// Also removes from each peer the prefixes that it doesn't get.
AllowedIps assignPrefixes(std::vector<PeerConfig>& peers) {
  AllowedIps table;
  for (std::size_t i = peers.size(); i-- > 0;)
    std::erase_if(peers[i].AllowedIps, [&](const Prefix& prefix) { return !table.Add(prefix, i); });
  return table;
}

}  // namespace

Engine::Engine(Hooks hooks, Random& random, std::size_t mtu)
    : shared_{.Hooks = std::move(hooks), .Random = random, .Framer = Framer(random, mtu)},
      decrypted_(largestReceived) {}

void Engine::Configure(Config config) {
  Plan plan = Prepare(std::move(config));
  Apply(plan);
}

Engine::Plan Engine::Prepare(Config config) {
  Plan plan;
  plan.settings_ = std::move(config.Settings);
  if (!shared_.Identity || plan.settings_.PrivateKey != shared_.Settings.PrivateKey)
    plan.identity_ = KeyPair(plan.settings_.PrivateKey);
  const Key own = (plan.identity_ ? plan.identity_ : shared_.Identity)->Public();
  std::erase_if(config.Peers, [&](const PeerConfig& peer) { return peer.PublicKey == own; });

  Tables& next = plan.tables_;
  next.Owners = assignPrefixes(config.Peers);
  next.ByKey.reserve(config.Peers.size());
  next.Peers.reserve(config.Peers.size());
  for (PeerConfig& wanted : config.Peers) {
    const auto known = tables_.ByKey.find(wanted.PublicKey);
    const bool isNew = known == tables_.ByKey.end();
    const auto peer = isNew ? std::make_shared<Peer>(shared_) : known->second;
    next.ByKey.emplace(wanted.PublicKey, peer);
    next.Peers.push_back(peer.get());
    if (isNew || !peer->IsConfiguredAs(wanted)) plan.changes_.emplace_back(peer.get(), std::move(wanted));
  }
  for (const auto& [key, peer] : tables_.ByKey)
    if (!next.ByKey.contains(key)) plan.leavers_.push_back(key);
  return plan;
}

void Engine::Apply(Plan& plan) {
  const Moment now = shared_.Hooks.SteadyClock();
  if (plan.identity_) {
    shared_.Identity = std::move(plan.identity_);
    cookies_.emplace(shared_.Identity->Public(), shared_.Random);
    for (Peer* peer : tables_.Peers) peer->Reset(now);
  }
  std::swap(shared_.Settings, plan.settings_);
  shared_.Framer.Configure(shared_.Settings.Obfuscation);
  std::swap(tables_, plan.tables_);
  for (auto& [peer, config] : plan.changes_) peer->Configure(std::move(config), now);
  if (shared_.Settings.Timing != plan.settings_.Timing)
    for (Peer* peer : tables_.Peers) peer->ShortenTimers(now);
  for (const Key& key : plan.leavers_) plan.tables_.ByKey.erase(key);  // their timers belong to this thread
  shared_.Cipher.ForgetKey();  // it may be that of a peer that is gone
}

std::vector<PeerStatus> Engine::Peers() const {
  std::vector<PeerStatus> statuses;
  statuses.reserve(tables_.Peers.size());
  for (const Peer* peer : tables_.Peers) statuses.push_back(peer->Status());
  return statuses;
}

std::vector<PeerStatus> Engine::PeersSeenSince(UnixMs time) const {
  std::vector<PeerStatus> statuses;
  for (const Peer* peer : tables_.Peers)
    if (peer->LastHandshake() >= time) statuses.push_back(peer->Status());
  return statuses;
}

void Engine::Greet(const Key& peer, const Path& path) {
  const auto known = tables_.ByKey.find(peer);
  if (known == tables_.ByKey.end() || known->second->HasPath()) return;
  const Moment now = shared_.Hooks.SteadyClock();
  known->second->Greet(path, now);
  greeted_.Add(peer, path.Remote, now);
}

void Engine::Opening::Open(Aead& cipher) noexcept {
  const Buffer content = sealed_.first(sealed_.size() - sizeof(Tag));
  const auto failure =
      CatchPanic([&] { isOpen_ = cipher.Open(key_, message_.Header.Counter, sealed_, {}, content); });
  if (failure) isOpen_ = false;
}

std::optional<Engine::Opening> Engine::OpeningOf(Buffer datagram) {
  if (datagram.size() < transportOverhead || datagram.size() > largestReceived) return std::nullopt;
  const Framer::Mask mask = shared_.Framer.MaskOf(datagram);
  if (!shared_.Framer.Fits(Kind::Transport, datagram, mask)) return std::nullopt;
  Opening opening;
  opening.message_ = shared_.Framer.ReadTransport(datagram, mask);
  const std::uint32_t receiver = opening.message_.Header.Receiver;
  const Peer* const peer = peerOfIndex(receiver);
  const Key* const key = peer ? peer->KeyOf(receiver) : nullptr;
  if (!key) return std::nullopt;
  static_cast<Key&>(opening.key_) = *key;
  opening.sealed_ = datagram.last(opening.message_.Sealed.size());
  return opening;
}

void Engine::Receive(const Path& from, std::string_view datagram, const Opening* opening) {
  if (!shared_.Identity || datagram.size() < transportOverhead || datagram.size() > largestReceived) return;
  const Incoming incoming = {AsBytes(datagram), from, shared_.Hooks.SteadyClock()};
  if (opening && opening->isOpen_)
    return receiveTransport(incoming, opening->message_,
                            opening->sealed_.first(opening->sealed_.size() - sizeof(Tag)));
  const Framer::Mask mask = shared_.Framer.MaskOf(incoming.Datagram);
  const auto fits = [&](Kind kind) { return shared_.Framer.Fits(kind, incoming.Datagram, mask); };
  // With random trailers and wide ranges of types, many a transport message fits an earlier kind by chance.
  if (fits(Kind::Initiation) && receiveInitiation(incoming)) return;
  if (fits(Kind::Response) && receiveResponse(incoming)) return;
  if (fits(Kind::CookieReply) && receiveCookie(incoming)) return;
  if (!opening && fits(Kind::Transport))
    receiveTransport(incoming, shared_.Framer.ReadTransport(incoming.Datagram, mask));
}

void Engine::Send(std::string_view packet) {
  const auto ip = ReadIpPacket(AsBytes(packet));
  Peer* const peer = ip ? peerOfAddress(ip->Destination) : nullptr;
  if (peer) peer->Send(ip->Whole, shared_.Hooks.SteadyClock());
}

Moment Engine::NextDeadline() const { return shared_.Queue.empty() ? never : shared_.Queue.begin()->first; }

void Engine::RunTimers() {
  const Moment now = shared_.Hooks.SteadyClock();
  for (int i = 0; i < mostPeersInOneRun && NextDeadline() <= now; ++i)
    shared_.Queue.begin()->second->RunTimers(now);
}

Peer* Engine::peerOfIndex(std::uint32_t index) const {
  const auto found = shared_.Indices.find(index);
  return found == shared_.Indices.end() ? nullptr : found->second;
}

Peer* Engine::peerOfAddress(Bytes address) const {
  const auto position = tables_.Owners.Find(address);
  return position ? tables_.Peers[*position] : nullptr;
}

// Returns false if the datagram turns out to be of another kind.
bool Engine::receiveInitiation(const Incoming& incoming) {
  const auto initiation = shared_.Framer.ReadHandshake<Initiation>(Kind::Initiation, incoming.Datagram);
  if (!cookies_->HasValidMac1(BytesOf(initiation))) return false;
  if (!admit(BytesOf(initiation), initiation.Sender, incoming)) return true;
  auto responder = Responder::Begin(*shared_.Identity, initiation);
  const auto peer = responder ? tables_.ByKey.find(responder->Claimed()) : tables_.ByKey.end();
  if (peer != tables_.ByKey.end())
    peer->second->ReceiveInitiation(*responder, initiation.Sender, incoming.From, incoming.Now);
  else if (shared_.Hooks.Trace)
    shared_.Hooks.Trace(fmt::format("{}: an initiation is from no known peer", incoming.From.Remote.Text()));
  return true;
}

// Returns false if the datagram turns out to be of another kind.
bool Engine::receiveResponse(const Incoming& incoming) {
  const auto response = shared_.Framer.ReadHandshake<Response>(Kind::Response, incoming.Datagram);
  Peer* const peer = peerOfIndex(response.Receiver);
  if (!peer || !peer->AwaitsResponse(response.Receiver) || !cookies_->HasValidMac1(BytesOf(response)))
    return false;
  if (admit(BytesOf(response), response.Sender, incoming))
    peer->ReceiveResponse(response, incoming.From, incoming.Now);
  return true;
}

// Returns false if the datagram turns out to be of another kind.
bool Engine::receiveCookie(const Incoming& incoming) {
  const auto reply = shared_.Framer.ReadHandshake<CookieReply>(Kind::CookieReply, incoming.Datagram);
  Peer* const peer = peerOfIndex(reply.Receiver);
  return peer && peer->ReceiveCookie(reply, incoming.Now);
}

// Without the bytes `opened` the message is opened here.
void Engine::receiveTransport(const Incoming& incoming, const Framer::Transport& message,
                              std::optional<Bytes> opened) {
  Peer* const peer = peerOfIndex(message.Header.Receiver);
  if (!peer) return greetWhoMoved(incoming);
  const auto ip =
      ReadIpPacket(peer->ReceiveTransport(message, opened, decrypted_, incoming.From, incoming.Now));
  if (ip && peerOfAddress(ip->Source) == peer) shared_.Hooks.Deliver(AsText(ip->Whole));
}

void Engine::greetWhoMoved(const Incoming& incoming) {
  const auto isAway = [&](const Key& key) {
    const auto peer = tables_.ByKey.find(key);
    return peer != tables_.ByKey.end() && peer->second->LastHandshake() == 0;
  };
  if (const auto peer = greeted_.WhoMovedTo(incoming.From.Remote, incoming.Now, isAway))
    tables_.ByKey.at(*peer)->Greet(incoming.From, incoming.Now);
}

// Whether a message with a valid mac1 is worth the work of a handshake. With cookies disabled nobody could
// show a mac2, so the rate limits alone decide: demanding it would let one flood lock out every peer.
bool Engine::admit(Bytes message, std::uint32_t sender, const Incoming& incoming) {
  if (!limiter_.CountAndCheckLoad(incoming.Now)) return true;
  const Endpoint& source = incoming.From.Remote;
  if (shared_.Settings.DisableCookies || cookies_->HasValidMac2(message, source, incoming.Now))
    return limiter_.Admit(source.Ip, incoming.Now);
  sendCookie(message, sender, incoming);
  return false;
}

void Engine::sendCookie(Bytes message, std::uint32_t sender, const Incoming& incoming) {
  CookieReply reply = {.Type = shared_.Framer.DrawType(Kind::CookieReply), .Receiver = sender};
  cookies_->Issue(message, incoming.From.Remote, incoming.Now, reply);
  const Bytes datagram = shared_.Framer.FrameHandshake(Kind::CookieReply, BytesOf(reply), {});
  shared_.Hooks.Transmit(incoming.From, AsText(datagram));
}

}  // namespace net::wireguard
