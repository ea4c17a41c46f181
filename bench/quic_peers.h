// Both ends of a download on one QUIC stream, each on a thread of its own.
#pragma once

#include <latch>

#include <sys/resource.h>

#include "net/quic/client_fixture.h"
#include "net/quic/server.h"

namespace bench {

inline constexpr std::size_t downloadSize = 128 << 20;
inline const std::string block(64 << 10, 'x');

inline const net::Endpoint loopback = net::Endpoint::Parse("127.0.0.1:0").Take();
inline const net::quic::Terms terms{
    .Protocols = {"h3"}, .IdleTimeout = std::chrono::seconds(60), .KeepAlive = std::chrono::seconds(7)};

// Sends what is `left` of the download, as far as there is room.
inline void SendDownload(net::Stream& stream, std::size_t& left) {
  while (const std::size_t taken = stream.Write(std::string_view(block).substr(0, left))) left -= taken;
  if (left == 0) stream.CloseWrite();
}

// A server that answers each stream with a download.
class Origin {
 public:
  Origin() {
    const net::quic::ServerOptions options{
        .Local = loopback, .Keys = net::SelfSigned({"example.com"}).Take(), .Terms = terms};
    loop_->Call([&] {
      server_ = net::quic::Server::Open(*loop_, options, std::bind_front(&Origin::accept, this)).Take();
    });
  }

  ~Origin() {
    loop_->Call([&] {
      stream_.reset();
      connections_.clear();
      server_.reset();
    });
  }

  net::Endpoint Local() const { return server_->Local(); }

 private:
  void accept(std::unique_ptr<net::quic::Connection> accepted) {
    net::quic::Connection& connection = *connections_.emplace_back(std::move(accepted));
    connection.Trust();
    connection.OnChange([this, &connection] {
      if (auto stream = connection.AcceptStream()) serve(std::move(stream));
    });
  }

  void serve(std::unique_ptr<net::Stream> stream) {
    stream_ = std::move(stream);
    stream_->OnChange([this, left = downloadSize]() mutable { SendDownload(*stream_, left); });
  }

  const std::unique_ptr<net::Loop> loop_ = net::Loop::Start("origin").Take();
  std::unique_ptr<net::quic::Server> server_;
  std::vector<std::unique_ptr<net::quic::Connection>> connections_;
  std::unique_ptr<net::Stream> stream_;
};

// Call it before there are many clients: each has a socket of its own.
inline void AllowManyDescriptors() {
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

// Connections to one server.
class Clients {
 public:
  // Called on each connection, with its number, when the handshake is complete.
  using LogIn = std::function<void(net::quic::Client& client, int number)>;

  Clients(
      const net::Endpoint& server, int count, const LogIn& logIn = [](auto&, int) {}) {
    for (int i = 0; i < count; ++i) connect(server, i, logIn);
  }

  ~Clients() {
    loop_->Call([&] { clients_.clear(); });
  }

  // On the first connection. The request must be short.
  std::size_t Download(std::string_view request = "") {
    std::unique_ptr<net::Stream> stream;
    std::size_t received = 0;
    std::latch done(1);
    loop_->Call([&] {
      stream = clients_.front()->OpenStream(net::quic::Direction::TwoWay);
      stream->Write(request);
      if (request.empty()) stream->CloseWrite();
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
  // Each from an address of its own, as a server bounds the handshakes with one address.
  void connect(const net::Endpoint& server, int number, const LogIn& logIn) {
    const auto local = fmt::format("127.1.{}.{}:0", number / 250, 1 + number % 250);
    std::latch done(1);
    loop_->Call([&] {
      const net::quic::ClientOptions options{
          .Server = server, .Local = net::Endpoint::Parse(local).Take(), .Terms = terms};
      net::quic::Client& client = *clients_.emplace_back(net::quic::Client::Connect(*loop_, options).Take());
      client.OnChange([&] {
        if (client.Protocol().empty() && !client.Ended()) return;
        client.OnChange(nullptr);
        if (!client.Ended()) logIn(client, number);
        done.count_down();
      });
    });
    done.wait();
    if (clients_.back()->Protocol().empty()) throw std::runtime_error("the handshake failed");
  }

  const std::unique_ptr<net::Loop> loop_ = net::Loop::Start("clients").Take();
  std::vector<std::unique_ptr<net::quic::Client>> clients_;
};

}  // namespace bench
