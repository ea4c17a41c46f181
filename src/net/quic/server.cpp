#include "net/quic/server.h"

#include "net/io/keyed_hash.h"
#include "net/quic/stateless.h"
#include "net/quic/transport.h"

namespace net::quic {
namespace {

Result<std::unique_ptr<TlsContext>> tlsFor(const ServerOptions& options) {
  const auto earlyData = options.EarlyData ? TlsContext::EarlyData::Allowed : TlsContext::EarlyData::Refused;
  return TlsContext::Make(options.Keys, options.Terms.Protocols, earlyData);
}

}  // namespace

// Leads each packet to its connection, and decides on those that would begin one. A connection has a seat
// from its first packet until its transport has finished, and a route for each id under which packets reach
// it.
class Listener {
 public:
  Listener(Loop& loop, const ServerOptions& options, Server::Accepted accepted)
      : loop_(loop),
        terms_(options.Terms),
        accepted_(std::move(accepted)),
        strangers_(options.Strangers),
        limiter_(options.Strangers.Handshakes) {}
  ~Listener();

  Result<void> Listen(const ServerOptions& options);
  Endpoint Local() const { return socket_->Local(); }
  void SetCongestion(Congestion congestion) { terms_.Congestion = congestion; }
  Result<void> SetKeys(const ServerOptions& options);

 private:
  class Seat;

  void receive(const Path& path, std::string_view packet);
  void greet(const Path& path, std::string_view packet);
  void deliver(Seat& seat, const Path& path, std::string_view packet);

  Loop& loop_;
  Terms terms_;
  const Server::Accepted accepted_;
  std::unique_ptr<UdpSocket> socket_;

  // Those of the latest keys. Each connection keeps those with which it began.
  std::shared_ptr<const TlsContext> tls_;
  std::shared_ptr<StatelessAnswers> stateless_;

  Strangers strangers_;
  HandshakeLimiter limiter_;
  std::unordered_map<std::string, Seat*, KeyedHash, std::equal_to<>> routes_;  // by connection id
  std::list<Seat> seats_;
};

// The place of one connection in the listener's tables. It removes itself when its transport has finished.
class Listener::Seat final : public Transport::Host {
 public:
  explicit Seat(Listener& listener)
      : listener_(listener), tls_(listener.tls_), stateless_(listener.stateless_) {}

  ~Seat() {
    for (const std::string& id : ids_) listener_.routes_.erase(id);
    if (stranger_) listener_.strangers_.Remove(*stranger_);
  }

  Result<void> Begin(std::list<Seat>::iterator place, const Path& path, const ngtcp2_pkt_hd& first,
                     const std::optional<ngtcp2_cid>& originalId) {
    place_ = place;
    local_ = path.Local;
    auto tls = TRY(tls_->NewSession());
    transport_ = std::make_shared<Transport>(listener_.loop_, *this, listener_.terms_, std::move(tls));
    stranger_ =
        listener_.strangers_.Add(path.Remote.Ip, MomentOf(Timestamp()), [this] { Occupant()->Abandon(); });
    route(first.dcid);  // the client uses its own choice until it has heard from the server
    return transport_->Accept(path, first, originalId);
  }

  // A copy, as a call to the transport may destroy the seat.
  std::shared_ptr<Transport> Occupant() const { return transport_; }

  void Send(const Path& path, std::string_view packets, std::size_t size) override {
    listener_.socket_->SendSegments(path, packets, size);
  }

  ngtcp2_cid IssueId(std::uint8_t* resetToken) override {
    ngtcp2_cid id = RandomId(ServerIdSize);
    while (!route(id)) id = RandomId(ServerIdSize);
    stateless_->WriteResetToken(local_, TextOf(id), resetToken);
    return id;
  }

  void RetireId(const ngtcp2_cid& id) override {
    if (std::erase(ids_, TextOf(id)) > 0) listener_.routes_.erase(std::string(TextOf(id)));
  }

  void Reset(const Path& path) override {
    for (const std::string& id : ids_) stateless_->SendReset(path, id);
  }

  void Established() override {
    const Server::Accepted accepted = listener_.accepted_;  // it may destroy the listener
    accepted(std::make_unique<Connection>(transport_));
  }

  void Trusted() override { listener_.strangers_.Remove(*std::exchange(stranger_, {})); }

  void Finished() override { listener_.seats_.erase(place_); }

 private:
  // Returns false if the id is taken.
  bool route(const ngtcp2_cid& id) {
    if (!listener_.routes_.emplace(TextOf(id), this).second) return false;
    ids_.emplace_back(TextOf(id));
    return true;
  }

  Listener& listener_;
  const std::shared_ptr<const TlsContext> tls_;
  const std::shared_ptr<StatelessAnswers> stateless_;
  std::list<Seat>::iterator place_;
  Endpoint local_;  // that the client asked
  std::optional<Strangers::Place> stranger_;
  std::vector<std::string> ids_;
  std::shared_ptr<Transport> transport_;
};

Listener::~Listener() {
  while (!seats_.empty()) seats_.front().Occupant()->Abandon();
}

Result<void> Listener::Listen(const ServerOptions& options) {
  const auto received = [this](const Path& path, std::span<char> packet) {
    receive(path, {packet.data(), packet.size()});
  };
  socket_ = TRY(UdpSocket::Open(loop_, options.Local, {received}));
  socket_->ForbidFragments();
  return SetKeys(options);
}

Result<void> Listener::SetKeys(const ServerOptions& options) {
  tls_ = TRY(tlsFor(options));
  stateless_ = std::make_shared<StatelessAnswers>(*socket_, options.Keys.KeyPem);
  return {};
}

void Listener::receive(const Path& path, std::string_view packet) {
  // A connection's memory is checked between packets, and one of 64 KB could make it allocate 100 MB.
  if (packet.empty() || packet.size() > LargestPacket) return;
  ngtcp2_version_cid ids;
  const int status = ngtcp2_pkt_decode_version_cid(&ids, BytesOf(packet), packet.size(), ServerIdSize);
  if (status == NGTCP2_ERR_VERSION_NEGOTIATION) return stateless_->SendVersions(path, ids);
  if (status != 0) return;

  if (const auto found = routes_.find(TextOf(ids.dcid, ids.dcidlen)); found != routes_.end())
    return deliver(*found->second, path, packet);
  const bool hasLongHeader = ids.scid != nullptr;
  if (hasLongHeader) greet(path, packet);
  else stateless_->AnswerWithReset(path, ids, packet.size());
}

// A token that isn't ours counts as none: the client may have it from an earlier server at this address.
void Listener::greet(const Path& path, std::string_view packet) {
  ngtcp2_pkt_hd first;
  if (ngtcp2_accept(&first, BytesOf(packet), packet.size()) != 0 ||
      first.dcid.datalen < NGTCP2_MIN_INITIAL_DCIDLEN)
    return;
  const auto originalId = stateless_->CheckRetryToken(path, first);
  const Moment now = MomentOf(Timestamp());
  const bool underLoad = limiter_.CountAndCheckLoad(now);
  if (!originalId && (underLoad || strangers_.Crowded(path.Remote.Ip)))
    return stateless_->SendRetry(path, first);
  if (underLoad && !limiter_.Admit(path.Remote.Ip, now)) return;
  if (!strangers_.MakeRoom(path.Remote.Ip, now)) return;

  const auto seat = seats_.emplace(seats_.end(), *this);
  if (seat->Begin(seat, path, first, originalId)) deliver(*seat, path, packet);
  else seats_.erase(seat);
}

void Listener::deliver(Seat& seat, const Path& path, std::string_view packet) {
  if (seat.Occupant()->Receive(path, packet) == Transport::Receipt::Taken) return;
  // The second part of a ClientHello came before the first. A close would fail the client's dial.
  ngtcp2_pkt_hd first;
  if (ngtcp2_accept(&first, BytesOf(packet), packet.size()) == 0) stateless_->SendRetry(path, first);
}

Result<void> Server::Check(const ServerOptions& options) { return tlsFor(options); }

Result<std::unique_ptr<Server>> Server::Open(Loop& loop, const ServerOptions& options, Accepted accepted) {
  TRY(Check(options));
  auto listener = std::make_unique<Listener>(loop, options, std::move(accepted));
  TRY(listener->Listen(options));
  return std::unique_ptr<Server>(new Server(std::move(listener)));
}

Server::Server(std::unique_ptr<Listener> listener) : listener_(std::move(listener)) {}

Server::~Server() = default;

Endpoint Server::Local() const { return listener_->Local(); }

void Server::SetCongestion(Congestion congestion) { listener_->SetCongestion(congestion); }

Result<void> Server::SetKeys(const ServerOptions& options) { return listener_->SetKeys(options); }

}  // namespace net::quic
