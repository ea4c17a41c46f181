// Servers, clients and a tampering network between them, all on one loop.
//
// The loop stands still while a test's own code runs, so a test may use the loop's objects directly. It moves
// only inside ComesTrue and Until.
#pragma once

#include <deque>
#include <semaphore>

#include <gtest/gtest.h>

#include "net/io/udp_socket.h"
#include "net/quic/client_fixture.h"
#include "net/quic/server.h"

namespace net::quic {

using namespace std::chrono_literals;

Endpoint At(std::string_view text);

// Stands between one client and a server.
class Forwarder {
 public:
  using Packets = std::vector<std::string>;

  // Returns what goes on in place of the packet.
  using Tamper = std::function<Packets(std::string packet)>;

  Forwarder(Loop& loop, const Endpoint& server);

  Endpoint Local() const { return front_->Local(); }

  // From now on the server sees another port, as when a NAT has forgotten the client.
  void Rebind();

  Tamper Up = Pass;
  Tamper Down = Pass;

  static Packets Pass(std::string packet) { return {std::move(packet)}; }
  static Packets Drop(std::string) { return {}; }

  // Loses, delays and duplicates this share of the packets, each.
  static Tamper Unreliable(double share);

 private:
  Loop& loop_;
  const Endpoint server_;
  Endpoint client_;
  std::unique_ptr<UdpSocket> front_;
  std::unique_ptr<UdpSocket> back_;
};

// Sends bytes and their end on a stream, and collects what comes. It acts only when the stream reports a
// change.
struct Talker {
  Talker(std::unique_ptr<quic::Stream> stream, std::string toSend);

  bool Done() const { return Stream->AtEnd() || Stream->Failure(); }

  std::unique_ptr<quic::Stream> Stream;
  std::string ToSend;
  std::size_t Sent = 0;
  std::string Received;
};

class QuicTest : public testing::Test {
 protected:
  QuicTest();
  ~QuicTest() override;

  // Runs the loop until the condition holds. Returns false if it still doesn't after 30 seconds.
  [[nodiscard]] bool ComesTrue(const std::function<bool()>& condition);

  // Does the same, but throws after that time, which ends the test.
  void Until(const std::function<bool()>& condition, int line = __builtin_LINE());

  // Opens `server` with `serverOptions`, and points `clientOptions` to it. Connections go to `accepted`.
  void Listen();

  // Puts `forwarder` between the server and later clients.
  void Interpose();

  std::unique_ptr<Client> Dial();

  // Makes `client` and `served`, the two ends of a trusted connection. It listens first if that wasn't done.
  void Connect();

  // From now on the connection returns what comes on two-way streams and in datagrams. It drops one-way
  // streams.
  void Echo(Connection& connection);

  // Returns what comes back for the bytes on a new stream.
  std::string Ask(Connection& connection, std::string bytes);

  std::unique_ptr<Stream> NextStream(Connection& connection);
  std::string NextDatagram(Connection& connection);

  const std::unique_ptr<Loop> loop = Loop::Start("test").Take();
  ServerOptions serverOptions;
  ClientOptions clientOptions;
  std::unique_ptr<Server> server;
  std::unique_ptr<Forwarder> forwarder;
  std::deque<std::unique_ptr<Connection>> accepted;
  std::unique_ptr<Client> client;
  std::unique_ptr<Connection> served;

 private:
  void halt();

  std::list<std::unique_ptr<Stream>> echoing_;
  std::binary_semaphore testsTurn_{0};
  std::binary_semaphore loopsTurn_{0};
};

}  // namespace net::quic
