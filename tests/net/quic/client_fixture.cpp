/*
 * Makes a QUIC client out of a UDP socket, a TLS session and a Transport. Dialer is the host of
 * the transport: outgoing packets pass through Send to the socket, and the socket's callback
 * passes incoming ones to Receive. Client::Connect dials first and then wraps transport and dialer
 * into a Connection, which can move to another socket or save what a later connection needs to
 * resume.
 */
#include "net/quic/client_fixture.h"

#include "net/io/udp_socket.h"
#include "net/quic/client_tls_fixture.h"
#include "net/quic/transport.h"

namespace net::quic {

// The socket of a client, and the host of its transport.
class Dialer final : public Transport::Host {
 public:
  Dialer(Loop& loop, const ClientOptions& options)
      : loop_(loop), server_(options.Server), idSize_(options.IdSize), tls_(options.Terms.Protocols) {}

  Result<std::shared_ptr<Transport>> Dial(const ClientOptions& options) {
    // Checked before anything is opened, since IssueId later makes ids of this size, and
    // ngtcp2_cid has no room for more.
    if (idSize_ > NGTCP2_MAX_CIDLEN) return Fail("a connection id has at most {} bytes", NGTCP2_MAX_CIDLEN);
    // Resumption and padding both change the ClientHello, so they are set before the transport
    // dials.
    if (options.Ticket) tls_.Resume(options.Ticket->Session);
    if (options.HelloPadding > 0) tls_.PadHello(options.HelloPadding);

    socket_ = TRY(open(options.Local));
    transport_ = std::make_shared<Transport>(loop_, *this, options.Terms, tls_.TakeSession());
    TRY(transport_->Dial(pathOf(*socket_), options.LargestDatagramFrame,
                         options.Ticket ? options.Ticket->Parameters : ""));
    return transport_;
  }

  Result<void> Migrate(const Endpoint& local) {
    auto socket = TRY(open(local));
    TRY(transport_->Migrate(pathOf(*socket)));
    // The old socket is replaced last: if opening the new one or the transport's migration fails,
    // it stays in use.
    socket_ = std::move(socket);
    return {};
  }

  std::optional<std::string> SavedSession() const { return tls_.Saved(); }

  void Send(const Path&, std::string_view packets, std::size_t size) override {
    socket_->SendSegments({.Remote = server_}, packets, size);
  }

  ngtcp2_cid IssueId(std::uint8_t* resetToken) override {
    std::ranges::copy(RandomBytes(NGTCP2_STATELESS_RESET_TOKENLEN), resetToken);
    return RandomId(idSize_);
  }

  // The server isn't trusted earlier, as the library resets the window if early data is refused.
  void Established() override { transport_->Trust(Memory::Large); }

 private:
  Path pathOf(const UdpSocket& socket) const { return {socket.Local(), server_}; }

  Result<std::unique_ptr<UdpSocket>> open(const Endpoint& local) {
    const auto received = [this](const Path& path, std::span<char> packet) {
      // Packets from other senders are dropped. socket_ and transport_ are looked up on arrival,
      // so the callback can be made before either is set.
      if (path.Remote == server_) transport_->Receive(pathOf(*socket_), {packet.data(), packet.size()});
    };
    auto socket = TRY(UdpSocket::Open(loop_, local, {received}));
    // QUIC needs datagrams that are not fragmented on their way, or the probes for a larger packet
    // size would prove nothing.
    socket->ForbidFragments();
    return socket;
  }

  Loop& loop_;
  const Endpoint server_;
  const std::size_t idSize_;
  ClientTls tls_;
  std::unique_ptr<UdpSocket> socket_;
  std::shared_ptr<Transport> transport_;
};

Result<std::unique_ptr<Client>> Client::Connect(Loop& loop, const ClientOptions& options) {
  auto dialer = std::make_unique<Dialer>(loop, options);
  auto transport = TRY(dialer->Dial(options));
  return std::unique_ptr<Client>(new Client(std::move(transport), std::move(dialer)));
}

Client::Client(std::shared_ptr<Transport> transport, std::unique_ptr<Dialer> dialer)
    : Connection(std::move(transport)), dialer_(std::move(dialer)) {}

// The base class keeps the transport longer than this class keeps dialer_, which is its host, so
// the transport is abandoned while the host still exists.
Client::~Client() { transport_->Abandon(); }

Result<void> Client::Migrate(const Endpoint& local) {
  if (Ended()) return Fail("the connection has ended");
  return dialer_->Migrate(local);
}

std::optional<Ticket> Client::Ticket() const {
  // Ended is asked first because saving needs a TLS session that still exists.
  auto session = Ended() ? std::nullopt : dialer_->SavedSession();
  if (!session) return {};
  return quic::Ticket{std::move(*session), transport_->ParametersToSave()};
}

bool Client::EarlyDataAccepted() const { return !Ended() && transport_->Tls().EarlyDataAccepted(); }

}  // namespace net::quic
