// A download through a TUIC server. Something that sends it takes the place of the core.
#include "base/encoding/uuid.h"
#include "net/io/tcp_listener.h"
#include "quic_peers.h"
#include "servers/tuic/server.h"
#include "servers/tuic/wire.h"
#include "table.h"

namespace {

using namespace bench;
using namespace std::string_literals;
using servers::tuic::TuicClientSettings;

// Measures how fast a download passes through a TUIC server. A client logs in over QUIC and sends
// the request; the server relays it to Core, which answers and then streams the download back. One
// row sets this beside bare QUIC, the other sets a server with 10,000 users beside one with a
// single user. Core is made before the servers, since they need the port it listens on.
constexpr const char* password = "password";
constexpr const char* secret = "secret";
// The suffix keeps all nine bytes; a plain C string would end at the first zero, after four.
const std::string request = "\5\1\1\x7f\0\0\1\0\x50"s;  // Connect

// One connection at a time.
class Core {
 public:
  Core() {
    const auto accept = [this](std::unique_ptr<net::TcpSocket> connection, const net::Endpoint&) {
      connection_ = std::move(connection);
      // The state lives in the handler, so each new connection starts unasked and with the full
      // downloadSize left.
      connection_->OnChange([this, isAsked = false, left = downloadSize]() mutable {
        if (!isAsked) isAsked = answer();
        if (isAsked) SendDownload(*connection_, left);
      });
    };
    loop_->Call([&] { listener_ = net::TcpListener::Open(*loop_, loopback, accept).Take(); });
  }

  ~Core() {
    // The sockets are used on the loop's thread, so they are closed there too, while loop_ still
    // runs.
    loop_->Call([&] {
      connection_.reset();
      listener_.reset();
    });
  }

  servers::Relay Relay() const { return servers::RelayOn(listener_->Local().Port, secret); }

 private:
  // Returns whether the client has made its request.
  bool answer() {
    if (connection_->Peek().empty()) return false;
    connection_->Consume(connection_->Peek().size());
    return connection_->Write({"\0\0", servers::VlessAnswerSize}) > 0;
  }

  const std::unique_ptr<net::Loop> loop_ = net::Loop::Start("core").Take();
  std::unique_ptr<net::TcpListener> listener_;
  std::unique_ptr<net::TcpSocket> connection_;
};

TuicClientSettings user(int number) {
  // user(7) gets a UUID ending in 000000000007. The server's list and logIn both use this
  // function, so a number means the same user on both sides.
  return {.UUID = fmt::format("00000000-0000-4000-8000-{:012}", number),
          .Password = password,
          .Email = fmt::format("user{}", number)};
}

// An inbound with this many users, some of them connected.
class Server {
 public:
  Server(const Core& core, int users, int connected)
      : server_(start(core, users)), clients_(server_->Local(), connected, logIn) {}

  std::size_t Download() { return clients_.Download(request); }

 private:
  static std::unique_ptr<servers::tuic::Server> start(const Core& core, int users) {
    const net::KeyPair keys = net::SelfSigned({"example.com"}).Take();
    servers::tuic::Instance instance{.Listen = "127.0.0.1"};
    instance.Server.Certificate = keys.CertificatePem;
    instance.Server.PrivateKey = keys.KeyPem;
    instance.Server.CongestionControl = "new_reno";  // as the bare layer
    instance.Server.LogLevel = "error";
    for (int i = 0; i < users; ++i) instance.Clients.push_back(user(i));
    return servers::tuic::Server::Start(core.Relay(), instance).Take();
  }

  static void logIn(net::quic::Client& client, int number) {
    const std::string uuid = ParseUuid(user(number).UUID).value();
    // The token comes from the keys of this TLS session, so it can be made only after the
    // handshake and differs for each connection.
    const std::string token = client.ExportKey(uuid, password, 32).Take();
    const auto stream = client.OpenStream(net::quic::Direction::OneWay);
    stream->Write("\5\0"s + uuid + token);
    stream->CloseWrite();
  }

  // Declared before clients_, which connects to its address and is destroyed first.
  const std::unique_ptr<servers::tuic::Server> server_;
  Clients clients_;
};

}  // namespace

int main() {
  AllowManyDescriptors();
  const Origin origin;
  Clients bare(origin.Local(), 1);
  const Core core;
  Server small(core, 1, 1), large(core, 10'000, 1'000);
  const auto download = [&] { return small.Download(); };

  bool holds = AtLeast("speed of a TUIC stream, beside the bare QUIC layer", 0.7, download,
                       [&] { return bare.Download(); });
  // With &= this row runs even if the first one fell short. The small server is the yardstick
  // here.
  holds &= AtLeast(
      "speed of a TUIC stream with 10,000 clients, 1,000 connected, beside one", 0.8,
      [&] { return large.Download(); }, download);
  return holds ? 0 : 1;
}
