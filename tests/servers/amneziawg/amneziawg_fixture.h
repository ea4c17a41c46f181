// An AmneziaWG server between the devices of its clients and a stand-in core, which connects to loopback
// whatever address they ask for.
#pragma once

#include <deque>
#include <list>

#include <gmock/gmock.h>

#include "net/io/tcp_socket.h"
#include "net/wireguard/device_fixture.h"
#include "servers/amneziawg/server.h"
#include "servers/amneziawg/tunnel.h"
#include "servers/relay_core_fixture.h"
#include "support/small_server.h"

namespace servers::amneziawg {

using namespace std::chrono_literals;

// The clients anna and ben, whose keys are TunnelKeys(2) and (3), and whose addresses end with .2 and .3.
Instance TwoClients();

// A client's machine at the other end of the tunnel. All waiting ends after 30 s. Whoever connects to it or
// sends it a datagram gets back what he says.
class Visitor {
 public:
  // `server` is where the instance is served on loopback. The key is TunnelKeys(number), and the address in
  // the tunnel ends with the number too, unless another end is given.
  Visitor(const Instance& instance, int number, std::uint16_t server, int addressEnd = 0);
  ~Visitor();

  // Connects to this port of some host on the internet.
  void Connect(std::uint16_t port);

  // Waits until the server has taken the connection, whether or not the core is there.
  void AwaitServer();

  // Sends the text on the connection, and returns as many bytes as have come back; fewer if it has ended.
  std::string Say(const std::string& text);

  // Ends the sending side, and returns all that comes until the end.
  std::string HearAll();

  // Sends a datagram from one port to another, and returns the next one that arrives there.
  std::string Ask(std::uint16_t port, const std::string& text);

  // Calls the function with the tunnel on its own thread.
  void With(const std::function<void(Tunnel&)>& function);

 private:
  void read(std::string& heard);
  void wait(const std::function<bool()>& done);
  void notify();

  const std::unique_ptr<net::Loop> loop_;
  std::mutex mutex_;
  std::condition_variable changed_;
  int changes_ = 0;
  std::unique_ptr<Tunnel> tunnel_;
  std::unique_ptr<net::netstack::TcpStream> stream_;
  std::unique_ptr<net::netstack::UdpFlow> flow_;
  std::deque<std::string> datagrams_;
  std::list<std::unique_ptr<net::netstack::TcpStream>> callers_;
};

// An app that knows nothing of tunnels.
class App {
 public:
  explicit App(const net::Endpoint& target);
  ~App();

  // Returns as many bytes as were sent; fewer if the connection ends.
  std::string Say(const std::string& text);

 private:
  void run();

  const std::unique_ptr<net::Loop> loop_;
  std::unique_ptr<net::TcpSocket> socket_;
  std::string unsent_;
  std::string heard_;
  std::size_t wanted_ = 0;
  std::promise<void>* done_ = nullptr;
};

// Returns each datagram to its sender.
class UdpEcho {
 public:
  UdpEcho();
  ~UdpEcho();

  std::uint16_t Port() const { return socket_->Local().Port; }

 private:
  const std::unique_ptr<net::Loop> loop_;
  std::unique_ptr<net::UdpSocket> socket_;
};

// Returns what it gets; for SmallServer.
void Echo(test::Peer& peer);

class AmneziaWGTest : public testing::Test {
 protected:
  // Starts the server of `instance`.
  void Start();

  std::uint16_t Port() { return server->Diagnose({}).ListenPort; }

  RelayCore core;
  Server::Options options{.Relay = core.Relay, .Listen = net::Ip::Parse("127.0.0.1").Take()};
  Instance instance = TwoClients();
  std::unique_ptr<Server> server;

  test::SmallServer echo{Echo};
};

}  // namespace servers::amneziawg
