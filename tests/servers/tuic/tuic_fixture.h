// A TUIC server between a test's client and a core, through which it reaches targets on loopback. The core is
// the stand-in, or the real one that TEST_REAL_CORE names.
//
// As in QuicTest, the client's loop moves only inside Until and the functions that wait. The server has a
// thread of its own.
#pragma once

#include <gmock/gmock.h>

#include "net/quic/quic_fixture.h"
#include "servers/relay_core_fixture.h"
#include "servers/tuic/server.h"
#include "servers/tuic/wire.h"
#include "support/small_server.h"

namespace servers::tuic {

using namespace std::chrono_literals;

const TuicClientSettings anna{.TrafficID = 7,
                              .UUID = "6f0c1f6e-2d5b-4a55-9a3f-0c8a3ad2b1c4",
                              .Password = "anna's password",
                              .Email = "anna"};
const TuicClientSettings ben{.TrafficID = 8,
                             .UUID = "00000000-0000-4000-8000-000000000001",
                             .Password = "ben's password",
                             .Email = "ben"};

// A target on 127.0.0.1.
Address At(std::uint16_t port);

// The 16 bytes of the client's UUID.
std::string BytesOf(const TuicClientSettings& client);

// Commands as a client writes them.
std::string ConnectTo(const std::optional<Address>& target);
std::string LogInWith(std::string_view uuid, std::string_view token);

class TuicTest : public net::quic::QuicTest {
 protected:
  using Client = net::quic::Client;

  TuicTest();
  ~TuicTest() override;

  // Starts `server` for `instance`, and points later clients to it.
  void Start();

  // Connects a client that has not logged in, on a server that was started if need be.
  std::unique_ptr<Client> Reach();

  // Like Reach, with a login.
  std::unique_ptr<Client> LogIn(const TuicClientSettings& as = anna);

  // The token for this login.
  std::string TokenOf(const Client& client, const TuicClientSettings& as);

  // Sends the bytes and their end on a new stream.
  void Send(Client& client, std::string bytes, net::quic::Direction direction = net::quic::Direction::OneWay);

  // Sends the payload through a TCP connection to the target, and returns all that comes back.
  std::string Exchange(Client& client, const Address& target, std::string payload);

  // Waits for the next packet from the server, on either carrier. Its data lies in `received`.
  Packet NextPacket(Client& client);

  // Waits until the client's connection has ended, and returns "code reason", or "still connected".
  std::string EndOf(Client& client);

  // Waits until the server has counted this much for the user, and returns the sum "up/down".
  std::string Traffic(const TuicClientSettings& of, std::int64_t atLeast);

  RelayCore core;
  Instance instance;
  std::unique_ptr<tuic::Server> tuic;
  std::string received;

  // A target that returns one line and closes.
  test::SmallServer echo{[](test::Peer& peer) { peer.Write(peer.ReadUntil("\n")); }};

 private:
  std::map<std::string, ClientTrafficDelta> traffic_;
};

}  // namespace servers::tuic
