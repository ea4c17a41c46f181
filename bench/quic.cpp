// A download on one QUIC stream over loopback, each end on a thread of its own.
#include <latch>

#include <sys/resource.h>
#include <sys/socket.h>

#include "net/io/socket_address.h"
#include "net/quic/client.h"
#include "net/quic/server.h"
#include "table.h"

namespace {

using namespace net;
using namespace std::chrono_literals;

constexpr std::size_t downloadSize = 128 << 20;
constexpr int idleConnections = 1000;

const std::string block(64 << 10, 'x');
const Endpoint loopback = Endpoint::Parse("127.0.0.1:0").Take();
const quic::Terms terms{.Protocols = {"h3"}, .IdleTimeout = 60s, .KeepAlive = 7s};

// A server that answers each stream with a download.
class Origin {
 public:
  Origin() {
    quic::ServerOptions options{
        .Local = loopback, .Keys = SelfSigned({"example.com"}).Take(), .Terms = terms};
    options.Strangers.Handshakes.Calm.Burst = 10 * idleConnections;  // all come from one address
    loop_->Call([&] {
      server_ = quic::Server::Open(*loop_, options, std::bind_front(&Origin::accept, this)).Take();
    });
  }

  ~Origin() {
    loop_->Call([&] {
      stream_.reset();
      connections_.clear();
      server_.reset();
    });
  }

  Endpoint Local() const { return server_->Local(); }

 private:
  void accept(std::unique_ptr<quic::Connection> accepted) {
    quic::Connection& connection = *connections_.emplace_back(std::move(accepted));
    connection.Trust();
    connection.OnChange([this, &connection] {
      if (auto stream = connection.AcceptStream()) serve(std::move(stream));
    });
  }

  void serve(std::unique_ptr<Stream> stream) {
    stream_ = std::move(stream);
    stream_->OnChange([this, left = downloadSize]() mutable {
      while (const std::size_t taken = stream_->Write(std::string_view(block).substr(0, left))) left -= taken;
      if (left == 0) stream_->CloseWrite();
    });
  }

  const std::unique_ptr<Loop> loop_ = Loop::Start("origin").Take();
  std::unique_ptr<quic::Server> server_;
  std::vector<std::unique_ptr<quic::Connection>> connections_;
  std::unique_ptr<Stream> stream_;
};

// Connections to one server.
class Clients {
 public:
  Clients(const Endpoint& server, int count) {
    for (int i = 0; i < count; ++i) connect(server);
  }

  ~Clients() {
    loop_->Call([&] { clients_.clear(); });
  }

  // On the first connection.
  std::size_t Download() {
    std::unique_ptr<Stream> stream;
    std::size_t received = 0;
    std::latch done(1);
    loop_->Call([&] {
      stream = clients_.front()->OpenStream(quic::Direction::TwoWay);
      stream->CloseWrite();
      stream->OnChange([&] {
        received += stream->Peek().size();
        stream->Consume(stream->Peek().size());
        if (!stream->AtEnd() && !stream->Failure()) return;
        stream.reset();
        done.count_down();
      });
    });
    done.wait();
    if (received != downloadSize) throw std::runtime_error("the download broke off");
    return received;
  }

 private:
  void connect(const Endpoint& server) {
    std::latch done(1);
    loop_->Call([&] {
      quic::Client& client =
          *clients_.emplace_back(quic::Client::Connect(*loop_, {.Server = server, .Terms = terms}).Take());
      client.OnChange([&] {
        if (client.Protocol().empty() && !client.Ended()) return;
        client.OnChange(nullptr);
        done.count_down();
      });
    });
    done.wait();
    if (clients_.back()->Protocol().empty()) throw std::runtime_error("the handshake failed");
  }

  const std::unique_ptr<Loop> loop_ = Loop::Start("clients").Take();
  std::vector<std::unique_ptr<quic::Client>> clients_;
};

std::size_t copyOverTcp() {
  SocketAddress address = SocketAddress::Of(loopback);
  socklen_t size = address.Size();
  const Descriptor listener(socket(AF_INET, SOCK_STREAM, 0));
  const Descriptor reader(socket(AF_INET, SOCK_STREAM, 0));
  if (bind(listener.Get(), &address.Any, size) != 0 || listen(listener.Get(), 1) != 0 ||
      getsockname(listener.Get(), &address.Any, &size) != 0 || connect(reader.Get(), &address.Any, size) != 0)
    throw std::runtime_error("no TCP connection over loopback");

  const std::jthread sender([&] {
    const Descriptor writer(accept(listener.Get(), nullptr, nullptr));
    for (std::size_t sent = 0; sent < downloadSize; sent += block.size())
      send(writer.Get(), block.data(), block.size(), 0);
  });
  std::string buffer = block;
  std::size_t received = 0;
  for (ssize_t count; (count = recv(reader.Get(), buffer.data(), buffer.size(), 0)) > 0;) received += count;
  return received;
}

// Each client has a socket of its own.
void allowManyDescriptors() {
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace

int main() {
  allowManyDescriptors();
  const Origin quiet, crowded;
  Clients alone(quiet.Local(), 1), amongMany(crowded.Local(), 1), idle(crowded.Local(), idleConnections);
  const auto download = [&] { return alone.Download(); };

  bool holds = bench::AtMost("128 MB on a QUIC stream, beside plain TCP", 8, download, copyOverTcp);
  holds &= bench::AtMost(
      "128 MB on a QUIC stream with 1,000 idle connections, beside none", 1.25,
      [&] { return amongMany.Download(); }, download);
  return holds ? 0 : 1;
}
