#include "net/quic/quic_fixture.h"

#include <random>

namespace net::quic {

Endpoint At(std::string_view text) { return Endpoint::Parse(text).Take(); }

Forwarder::Forwarder(Loop& loop, const Endpoint& server) : loop_(loop), server_(server) {
  const auto up = [this](const Path& path, std::span<char> packet) {
    client_ = path.Remote;
    for (const std::string& each : Up({packet.data(), packet.size()})) back_->Send({.Remote = server_}, each);
  };
  front_ = UdpSocket::Open(loop, At("127.0.0.1:0"), {up}).Take();
  Rebind();
}

void Forwarder::Rebind() {
  const auto down = [this](const Path&, std::span<char> packet) {
    for (const std::string& each : Down({packet.data(), packet.size()}))
      front_->Send({.Remote = client_}, each);
  };
  back_ = UdpSocket::Open(loop_, At("127.0.0.1:0"), {down}).Take();
}

Forwarder::Tamper Forwarder::Unreliable(double share) {
  return [share, random = std::mt19937(1), delayed = Packets()](std::string packet) mutable -> Packets {
    const double lot = std::uniform_real_distribution()(random);
    if (lot < share) return {};
    if (lot < 2 * share) return {packet, packet};
    delayed.insert(delayed.begin(), std::move(packet));
    return lot < 3 * share ? Packets() : std::exchange(delayed, {});
  };
}

Talker::Talker(std::unique_ptr<quic::Stream> stream, std::string toSend)
    : Stream(std::move(stream)), ToSend(std::move(toSend)) {
  const auto talk = [this] {
    Sent += Stream->Write(std::string_view(ToSend).substr(Sent));
    if (Sent == ToSend.size()) Stream->CloseWrite();
    Received += Stream->Peek();
    Stream->Consume(Stream->Peek().size());
  };
  Stream->OnChange(talk);
  talk();
}

QuicTest::QuicTest() {
  static const KeyPair keys = SelfSigned({"example.com"}).Take();
  // Long timeouts, as a busy machine may keep the loop waiting. Tests that need one to pass set their own.
  const Terms terms{.Protocols = {"h3"}, .HandshakeTimeout = 1min, .IdleTimeout = 1min};
  serverOptions = {.Local = At("127.0.0.1:0"), .Keys = keys, .Terms = terms};
  clientOptions.Terms = terms;
  halt();
  testsTurn_.acquire();
}

QuicTest::~QuicTest() {
  echoing_.clear();
  served.reset();
  client.reset();
  accepted.clear();
  forwarder.reset();
  server.reset();
  loopsTurn_.release();
  loop->Call([] {});  // the semaphores are destroyed before the loop
}

bool QuicTest::ComesTrue(const std::function<bool()>& condition) {
  const Moment deadline = std::chrono::steady_clock::now() + 30s;
  bool holds = condition();
  if (holds) return true;
  Timer check(*loop, [&] {
    holds = condition();
    const Moment now = std::chrono::steady_clock::now();
    if (holds || now > deadline) halt();
    else check.SetAt(now + 200us);
  });
  check.SetAt({});
  loopsTurn_.release();
  testsTurn_.acquire();
  return holds;
}

void QuicTest::Until(const std::function<bool()>& condition, int line) {
  if (!ComesTrue(condition)) throw std::runtime_error(fmt::format("waited in vain in line {}", line));
}

void QuicTest::Listen() {
  server = Server::Open(*loop, serverOptions, [this](auto connection) {
             accepted.push_back(std::move(connection));
           }).Take();
  clientOptions.Server = server->Local();
}

void QuicTest::Interpose() {
  if (!server) Listen();
  forwarder = std::make_unique<Forwarder>(*loop, server->Local());
  clientOptions.Server = forwarder->Local();
}

std::unique_ptr<Client> QuicTest::Dial() { return Client::Connect(*loop, clientOptions).Take(); }

void QuicTest::Connect() {
  if (!server) Listen();
  client = Dial();
  Until([&] { return !accepted.empty(); });
  served = std::move(accepted.front());
  accepted.pop_front();
  served->Trust();
}

void QuicTest::Echo(Connection& connection) {
  connection.OnChange([this, &connection] {
    while (const auto datagram = connection.ReceiveDatagram()) (void)connection.SendDatagram(*datagram);
    while (auto opened = connection.AcceptStream()) {
      Stream& stream = *opened;
      stream.OnChange([this, &stream, place = echoing_.insert(echoing_.end(), std::move(opened))] {
        while (const std::size_t taken = stream.Write(stream.Peek())) stream.Consume(taken);
        if (stream.Direction() == Direction::OneWay) stream.Consume(stream.Peek().size());
        if (stream.AtEnd()) stream.CloseWrite();
        if (stream.AtEnd() || stream.Failure()) echoing_.erase(place);
      });
    }
  });
}

std::string QuicTest::Ask(Connection& connection, std::string bytes) {
  Talker talker(connection.OpenStream(Direction::TwoWay), std::move(bytes));
  Until([&] { return talker.Done(); });
  return talker.Stream->Failure() ? talker.Stream->Failure()->Text : talker.Received;
}

std::unique_ptr<Stream> QuicTest::NextStream(Connection& connection) {
  std::unique_ptr<Stream> stream;
  Until([&] { return (stream = connection.AcceptStream()) != nullptr; });
  return stream;
}

std::string QuicTest::NextDatagram(Connection& connection) {
  std::optional<std::string> datagram;
  Until([&] { return (datagram = connection.ReceiveDatagram()).has_value(); });
  return *datagram;
}

void QuicTest::halt() {
  loop->Post([this] {
    testsTurn_.release();
    loopsTurn_.acquire();
  });
}

}  // namespace net::quic
