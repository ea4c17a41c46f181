/*
 * Drives a running TUIC server from outside, with QUIC clients on one side and a core, echo
 * servers and small scripted targets on the other. A typical test adjusts the settings, logs in as
 * anna or ben, sends connect commands or packets and checks replies, counted traffic or the reason
 * a connection ended with. The settings and client options have to be changed before the server or
 * client that uses them starts. Much of the work happens in the background, so tests wait for a
 * condition with Until instead of assuming that it holds at once.
 */
#include <future>

#include <netinet/in.h>
#include <sys/socket.h>

#include "base/logging/logger.h"
#include "servers/relay/association.h"
#include "servers/tuic/tuic_fixture.h"

namespace servers::tuic {
namespace {

using namespace std::string_literals;
using net::quic::Direction;
using net::quic::Talker;
using testing::ElementsAre;

class TuicServerTest : public TuicTest {
 protected:
  // A target on the test's loop that returns each datagram.
  std::unique_ptr<net::UdpSocket> echoUdp() {
    // The callback finds the socket through udp_, as the socket does not exist yet when the
    // callback is made. udp_ does not own it: the caller must keep the returned pointer for as
    // long as replies are wanted.
    const auto reply = [this](const net::Path& path, std::span<char> datagram) {
      udp_->Send(path, {datagram.data(), datagram.size()});
    };
    auto socket = net::UdpSocket::Open(*loop, {At(0).Ip}, {reply}).Take();
    udp_ = socket.get();
    return socket;
  }

  // When anna was last active, in seconds.
  std::int64_t lastSeen() {
    ClientIPs ips;
    tuic->AddClientIPs(ips);
    return ips.at("anna").at("127.0.0.1");
  }

  net::UdpSocket* udp_ = nullptr;
};

TEST_F(TuicServerTest, AClientReachesATargetAndItsBytesAreCounted) {
  const auto client = LogIn();
  EXPECT_EQ(Exchange(*client, At(echo.Port()), "hello\n"), "hello\n");
  EXPECT_EQ(Exchange(*client, {.Name = "localhost", .Port = echo.Port()}, "again\n"), "again\n");
  // Two lines of 6 bytes each way: 24 in all, 12 up and 12 down. The connect commands are not
  // counted.
  EXPECT_EQ(Traffic(anna, 24), "12/12");
  EXPECT_THAT(tuic->GetActiveEmails(30s), ElementsAre("anna"));
  ClientIPs ips;
  tuic->AddClientIPs(ips);
  EXPECT_THAT(ips, ElementsAre(testing::Pair("anna", ElementsAre(testing::Key("127.0.0.1")))));
}

// Each line is waited for, by all clients of the inbound.
TEST_F(TuicServerTest, WhatClientsDoLeavesNoLinesInTheLog) {
  const auto target = echoUdp();
  const auto client = LogIn();
  Exchange(*client, At(echo.Port()), "hello\n");
  ASSERT_TRUE(client->SendDatagram(WritePacket({.Address = At(target->Local().Port), .Data = "hello"})));
  NextPacket(*client);
  const auto tellsOfClients =
      testing::AnyOf(testing::HasSubstr("authenticated"), testing::HasSubstr("relay started"),
                     testing::HasSubstr("association"));
  EXPECT_THAT(logger::GetLogs(1000, "info"), testing::Not(testing::Contains(tellsOfClients)));
}

TEST_F(TuicServerTest, TellsWhenAClientWasLastActive) {
  const auto client = LogIn();
  const auto stream = client->OpenStream(Direction::TwoWay);
  stream->Write(ConnectTo(At(echo.Port())) + "slow");
  Traffic(anna, 4);
  const std::int64_t before = lastSeen();
  // Activity is told in whole seconds, so the clock has to reach the next one before more bytes
  // can show a later time.
  Until([&] { return SystemClock() / 1000 > before; });
  stream->Write("\n");
  Until([&] { return stream->Peek().size() == 5; });
  EXPECT_GT(lastSeen(), before);
}

TEST_F(TuicServerTest, TheHeartbeatsOfAnIdleAppAreNoActivity) {
  const auto client = LogIn();
  Until([&] { return !tuic->GetActiveEmails(1s).empty(); });
  const std::int64_t login = lastSeen();
  // Once anna has dropped out of the last second's active clients, the heartbeat, version 5 and
  // command 4, brings her back there, yet her last activity stays at the login.
  Until([&] { return tuic->GetActiveEmails(1s).empty(); });
  ASSERT_TRUE(client->SendDatagram("\5\4"s));
  Until([&] { return !tuic->GetActiveEmails(1s).empty(); });
  EXPECT_EQ(lastSeen(), login);
}

TEST_F(TuicServerTest, CommandsThatArriveBeforeTheLoginAreKept) {
  const auto target = echoUdp();
  const auto client = Reach();
  Talker early(client->OpenStream(Direction::TwoWay), ConnectTo(At(echo.Port())) + "early\n");
  const std::string packet =
      WritePacket({.AssocID = 0, .Address = At(target->Local().Port), .Data = "first"});
  ASSERT_TRUE(client->SendDatagram(packet));
  // Gives the server 50 ms in which a command obeyed too early would have shown itself.
  Until([&, start = std::chrono::steady_clock::now()] {
    return std::chrono::steady_clock::now() > start + 50ms;
  });
  EXPECT_EQ(early.Received, "");

  Send(*client, LogInWith(BytesOf(anna), TokenOf(*client, anna)), Direction::TwoWay);
  Until([&] { return early.Done(); });
  EXPECT_EQ(early.Received, "early\n");
  EXPECT_EQ(NextPacket(*client).Data, "first");
}

TEST_F(TuicServerTest, ACommandMayArriveInPieces) {
  const auto client = LogIn();
  const auto stream = client->OpenStream(Direction::TwoWay);
  for (const char byte : ConnectTo(At(echo.Port())) + "slow\n") {
    // The pause makes it likely that the bytes travel in separate packets, so that the command is
    // cut at many places, within the address too.
    stream->Write({&byte, 1});
    Until([&, start = std::chrono::steady_clock::now()] {
      return std::chrono::steady_clock::now() > start + 1ms;
    });
  }
  Until([&] { return stream->Peek().size() == 5; });
  EXPECT_EQ(stream->Peek(), "slow\n");
}

TEST_F(TuicServerTest, WhoSaysNothingIsTurnedAway) {
  instance.Server.AuthenticationTimeout = 1;
  const auto silent = Reach();
  EXPECT_EQ(EndOf(*silent), "0x100 tuic: authentication timeout");
}

TEST_F(TuicServerTest, WhoCannotLogInIsTurnedAway) {
  instance.Server.AuthenticationTimeout = 60;  // for slow machines
  const auto forger = Reach();
  // The UUID is right and the token wrong; the stranger below has a UUID that no client owns. Both
  // end with the same words.
  Send(*forger, LogInWith(BytesOf(anna), std::string(32, 'x')));
  EXPECT_EQ(EndOf(*forger), "0x100 tuic: authentication failed");
  const auto stranger = Reach();
  // The text has 17 characters, so the command is cut back to the 50 bytes of a login: 2 of
  // header, 16 of UUID and 32 of token.
  Send(*stranger, LogInWith("sixteen bytes....", std::string(32, 'x')).substr(0, 50));
  EXPECT_EQ(EndOf(*stranger), "0x100 tuic: authentication failed");

  const auto client = LogIn(anna);
  // Repeating one's own login changes nothing, but the login of another client ends the
  // connection.
  Send(*client, LogInWith(BytesOf(anna), TokenOf(*client, anna)));
  EXPECT_EQ(Exchange(*client, At(echo.Port()), "still here\n"), "still here\n");
  Send(*client, LogInWith(BytesOf(ben), TokenOf(*client, ben)));
  EXPECT_EQ(EndOf(*client), "0x100 tuic: authentication failed");
}

TEST_F(TuicServerTest, SomeClientsPutTheTextOfTheUuidIntoTheToken) {
  const auto client = Reach();
  // The label of the exported key is the UUID as text here, not its 16 bytes; the server has to
  // accept either.
  Send(*client, LogInWith(BytesOf(anna), client->ExportKey(anna.UUID, anna.Password, 32).Take()));
  EXPECT_EQ(Exchange(*client, At(echo.Port()), "hello\n"), "hello\n");
}

TEST_F(TuicServerTest, OnlyTheConnectionsOfChangedClientsAreClosed) {
  const auto annas = LogIn(anna);
  const auto bens = LogIn(ben);
  const auto stream = annas->OpenStream(Direction::TwoWay);
  // Half a line is under way while ben is changed, so the rest arrives only if anna's connection
  // was left alone.
  stream->Write(ConnectTo(At(echo.Port())) + "one ");
  EXPECT_EQ(Exchange(*bens, At(echo.Port()), "hello\n"), "hello\n");

  TuicClientSettings changed = ben;
  changed.Password = "new";
  tuic->UpdateUsers(std::vector{anna, changed});
  EXPECT_EQ(EndOf(*bens), "0x100 tuic: user revoked");
  EXPECT_EQ(Traffic(ben, 12), "6/6") << "the last bytes of a removed user are lost";
  const auto returned = LogIn(changed);
  EXPECT_EQ(Exchange(*returned, At(echo.Port()), "hello\n"), "hello\n");

  stream->Write("connection\n");
  // AtEnd ends the wait if the stream was closed; the comparison then shows what is lacking.
  Until([&] { return stream->AtEnd() || stream->Peek().size() == 15; });
  EXPECT_EQ(stream->Peek(), "one connection\n");
}

TEST_F(TuicServerTest, ARenamedClientStaysConnected) {
  const auto client = LogIn(ben);
  EXPECT_EQ(Exchange(*client, At(echo.Port()), "hello\n"), "hello\n");
  // The row and the password stay, and so does the connection; only the name under which ben is
  // listed changes.
  TuicClientSettings renamed = ben;
  renamed.Email = "benjamin";
  tuic->UpdateUsers(std::vector{anna, renamed});
  EXPECT_EQ(Exchange(*client, At(echo.Port()), "hello\n"), "hello\n");
  EXPECT_THAT(tuic->GetActiveEmails(1min), testing::ElementsAre("benjamin"));

  // Whoever has his UUID next isn't he.
  TuicClientSettings another = renamed;
  another.TrafficID = 9;
  tuic->UpdateUsers(std::vector{anna, another});
  EXPECT_EQ(EndOf(*client), "0x100 tuic: user revoked");
}

TEST_F(TuicServerTest, OneOfAClientsAddressesCanBeEnded) {
  const auto annas = LogIn(anna);
  const auto bens = LogIn(ben);
  // Name and address must both match: another address ends nothing, and ben stays although he
  // comes from the same one as anna.
  tuic->EndFrom("anna", "192.0.2.1");
  EXPECT_EQ(Exchange(*annas, At(echo.Port()), "hello\n"), "hello\n");
  tuic->EndFrom("anna", "127.0.0.1");
  EXPECT_EQ(EndOf(*annas), "0x100 tuic: the address is beyond the client's limit");
  EXPECT_EQ(Exchange(*bens, At(echo.Port()), "hello\n"), "hello\n");
}

TEST_F(TuicServerTest, DatagramsTravelOnBothCarriersAndInFragments) {
  instance.Server.MaxUdpRelayPacketSize = 5000;
  const auto target = echoUdp();
  const Address to = At(target->Local().Port);
  const auto client = LogIn();

  // 1703 bytes, sent as 853 and 850 with the second piece first. Only the fragment with id 0 names
  // the target.
  const std::string large = std::string(1700, 'a') + "end";
  ASSERT_TRUE(client->SendDatagram(WritePacket(
      {.AssocID = 1, .PktID = 9, .FragTotal = 2, .FragID = 1, .Data = std::string_view(large).substr(850)})));
  ASSERT_TRUE(client->SendDatagram(WritePacket({.AssocID = 1,
                                                .PktID = 9,
                                                .FragTotal = 2,
                                                .Address = to,
                                                .Data = std::string_view(large).substr(0, 850)})));
  std::string reply;
  for (int i = 0; i < 3; ++i) {
    const Packet packet = NextPacket(*client);
    EXPECT_EQ(packet.FragTotal, 3);
    EXPECT_EQ(packet.FragID, i);
    EXPECT_EQ(packet.Address, i == 0 ? std::optional(to) : std::nullopt);
    reply += packet.Data;
  }
  EXPECT_EQ(reply, large);

  // On a stream the datagram needs no fragments. It goes both ways twice in this test, so 2 * 1703
  // = 3406 bytes are counted, without headers.
  Send(*client, WritePacket({.AssocID = 2, .Address = to, .Data = large}));
  EXPECT_EQ(NextPacket(*client).Data, large);
  const auto deltas = tuic->CollectClientTraffic();
  ASSERT_EQ(deltas.size(), 1U);
  EXPECT_EQ(std::tie(deltas[0].Up, deltas[0].Down), std::tuple(3406, 3406));
  EXPECT_EQ(deltas[0].InboundTag, "in-443-udp");
}

TEST_F(TuicServerTest, AnAssociationAnswersOnItsFirstCarrierUntilItIsDissociated) {
  const auto target = echoUdp();
  const Address to = At(target->Local().Port);
  const auto client = LogIn();
  // PktID counts the replies of one association, so a 1 tells a new association from one that
  // lives on.
  const auto exchange = [&](std::string_view data) {
    Send(*client, WritePacket({.AssocID = 1, .Address = to, .Data = data}));
    return NextPacket(*client).PktID;
  };
  ASSERT_TRUE(client->SendDatagram(WritePacket({.AssocID = 1, .Address = to, .Data = "datagram"})));
  EXPECT_EQ(NextPacket(*client).PktID, 1);
  EXPECT_EQ(exchange("stream"), 2);
  // Version 5, command 3 and association 1: the next packet with this id opens a new association.
  Send(*client, "\5\3\0\1"s);
  EXPECT_EQ(exchange("new"), 1);
}

TEST_F(TuicServerTest, TheAssociationIdleLongestMakesRoomForANewOne) {
  const auto target = echoUdp();
  const auto client = LogIn();
  const auto exchange = [&](std::uint16_t association) {
    const Address to = At(target->Local().Port);
    EXPECT_TRUE(client->SendDatagram(WritePacket({.AssocID = association, .Address = to, .Data = "query"})));
    return NextPacket(*client).PktID;
  };
  // 256 associations fit. After 0 has been used again, 1 is the one idle longest, so 256 replaces
  // it; 0 goes on counting to 3 while 1 begins anew.
  for (std::uint16_t association = 0; association < 256; ++association) exchange(association);
  EXPECT_EQ(exchange(0), 2);
  EXPECT_EQ(exchange(256), 1);
  EXPECT_EQ(exchange(0), 3);
  EXPECT_EQ(exchange(1), 1) << "it was idle longest";
}

TEST_F(TuicServerTest, TheOldestConnectionOfAClientMakesRoomForANewOne) {
  std::vector<std::unique_ptr<Client>> connections;
  while (connections.size() < 67) connections.push_back(LogIn());
  // 67 connections are 3 more than the 64 that one client may hold, so the first 3 are closed and
  // the fourth still works.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(EndOf(*connections[i]), "0x0 tuic: too many connections");
  EXPECT_EQ(Exchange(*connections[3], At(echo.Port()), "hello\n"), "hello\n");
}

TEST_F(TuicServerTest, RepliesWaitForAClientThatAllowsFewStreams) {
  constexpr int packets = 100;
  // The association begins on a stream, so each reply needs a stream of its own, and 100 replies
  // have to pass with 3 allowed at a time.
  clientOptions.Terms.Streams = 3;
  const auto target = echoUdp();
  const auto client = LogIn();
  const auto send = [&] {
    Send(*client, WritePacket({.AssocID = 1, .Address = At(target->Local().Port), .Data = "data"}));
  };
  send();
  EXPECT_EQ(NextPacket(*client).Data, "data");  // so few datagrams wait until the relay has answered
  for (int i = 0; i < packets; ++i) send();
  for (int i = 0; i < packets; ++i) EXPECT_EQ(NextPacket(*client).Data, "data");
}

TEST_F(TuicServerTest, ADownloadOutlivesTheEndOfTheUpload) {
  // 15 pieces at 100 ms each keep the download going for 1.5 s after the target has read the whole
  // "get".
  constexpr int pieces = 15;
  const test::SmallServer slow([](test::Peer& peer) {
    peer.Read(3);
    for (int i = 0; i < pieces; ++i) {
      peer.Write("piece");
      std::this_thread::sleep_for(100ms);  // longer than the core would wait, all in all
    }
  });
  const auto client = LogIn();
  EXPECT_EQ(Exchange(*client, At(slow.Port()), "get").size(), 5 * pieces);
}

// A target that waits for the end of the upload.
class Printer {
 public:
  std::uint16_t Port() const { return server_.Port(); }
  bool HasAll() const { return received_.wait_for(0s) == std::future_status::ready; }
  // A future yields its value once, so call this once only; it blocks until the upload has ended.
  std::string Upload() { return received_.get(); }

 private:
  std::promise<std::string> upload_;
  std::future<std::string> received_ = upload_.get_future();
  // Declared last, so that the promise is there before a connection can come and outlives the
  // server.
  const test::SmallServer server_{[this](test::Peer& peer) {
    peer.Write("ready");
    upload_.set_value(peer.Read(1000));
  }};
};

TEST_F(TuicServerTest, ATargetLearnsOfTheEndOfTheUpload) {
  Printer printer;
  const auto client = LogIn();
  const Talker halfClosed(client->OpenStream(Direction::TwoWay), ConnectTo(At(printer.Port())) + "a page");
  Until([&] { return printer.HasAll(); });
  EXPECT_EQ(printer.Upload(), "a page");

  // Here the target's "ready" stays unread, which must not keep the end of the upload from the
  // target forever.
  Printer other;
  Send(*client, ConnectTo(At(other.Port())) + "bye", Direction::TwoWay);  // and reads nothing
  Until([&] { return other.HasAll(); });
  EXPECT_EQ(other.Upload(), "bye");
}

TEST_F(TuicServerTest, AReturningClientMaySendItsCommandsWithTheFirstPacket) {
  auto client = LogIn();
  // The ticket comes some time after the handshake, and the second connection needs it to send
  // early data.
  Until([&] { return client->Ticket().has_value(); });
  clientOptions.Ticket = client->Ticket();
  client = Dial();
  Talker early(client->OpenStream(Direction::TwoWay), ConnectTo(At(echo.Port())) + "early\n");
  // The protocol is known once the handshake is done. The token is derived from the connection's
  // keys, so the login can follow only now, and the early command waits for it.
  Until([&] { return !client->Protocol().empty(); });
  EXPECT_TRUE(client->EarlyDataAccepted());
  Send(*client, LogInWith(BytesOf(anna), TokenOf(*client, anna)));
  Until([&] { return early.Done(); });
  EXPECT_EQ(early.Received, "early\n");
}

TEST_F(TuicServerTest, EachClientReachesTheRelayFromItsOwnAddress) {
  std::mutex mutex;
  std::vector<in_addr_t> sources;
  const test::SmallServer spy([&](test::Peer& peer) {
    sockaddr_in from{};
    socklen_t size = sizeof from;
    getpeername(peer.Descriptor(), reinterpret_cast<sockaddr*>(&from), &size);
    const std::lock_guard lock(mutex);
    sources.push_back(from.sin_addr.s_addr);
  });
  // The spy takes the place of the core and notes where each dial to the relay comes from. The
  // target At(1) does not matter, as nobody passes the request on.
  tuic = tuic::Server::Start(RelayOn(spy.Port(), "secret"), instance).Take();
  clientOptions.Server = tuic->Local();
  for (const TuicClientSettings& of : {anna, anna, ben}) Exchange(*LogIn(of), At(1), "");
  const std::lock_guard lock(mutex);
  ASSERT_EQ(sources.size(), 3U);
  EXPECT_EQ(sources[0], sources[1]);
  EXPECT_NE(sources[0], sources[2]);
}

TEST_F(TuicServerTest, WhoOpensAnAssociationForEachDatagramIsSlowedDown) {
  const auto target = echoUdp();
  const Address to = At(target->Local().Port);
  const auto client = LogIn();
  const auto now = [] { return std::chrono::steady_clock::now(); };
  const auto start = now();
  std::uint16_t opened = 0, answered = 0;
  // Batches of 50 go out until one is not fully answered. A datagram that the limit drops never
  // gets an answer, hence the 2 seconds, and 5000 bounds the loop if nothing is dropped.
  while (answered == opened && opened < 5000) {
    for (int i = 0; i < 50; ++i)
      EXPECT_TRUE(client->SendDatagram(WritePacket({.AssocID = opened++, .Address = to, .Data = "query"})));
    Until([&, sent = now()] {
      while (client->ReceiveDatagram()) ++answered;
      return answered == opened || now() > sent + 2s;
    });
  }
  const std::chrono::duration<double> passed = now() - start;
  EXPECT_LE(answered, AssociationsOfClient.Burst + AssociationsOfClient.PerSecond * passed.count());
}

TEST_F(TuicServerTest, ADialWaitsWhileTheCoreRestarts) {
  core.Stop();
  const auto client = LogIn();
  // The login needs no core. The dial does, and must neither fail nor finish until the core is
  // back on its port.
  Talker talker(client->OpenStream(Direction::TwoWay), ConnectTo(At(echo.Port())) + "patient\n");
  Until([&, start = std::chrono::steady_clock::now()] {
    return std::chrono::steady_clock::now() > start + 50ms;
  });
  EXPECT_FALSE(talker.Done());
  core.Start();
  Until([&] { return talker.Done(); });
  EXPECT_EQ(talker.Received, "patient\n");
}

// mihomo goes on using a connection that was closed, and its user is offline for minutes.
TEST_F(TuicServerTest, AnAppThatCanBeResetBeginsANewConnectionAtOnce) {
  // With ids of 4 bytes the server ends connections by a stateless reset, where other tests get a
  // reason such as "tuic: user revoked".
  clientOptions.IdSize = 4;
  const auto revoked = LogIn(ben);
  const auto staying = LogIn(anna);
  for (auto* client : {&revoked, &staying})
    EXPECT_EQ(Exchange(**client, At(echo.Port()), "hello\n"), "hello\n");
  tuic->UpdateUsers(std::vector{anna});
  EXPECT_EQ(EndOf(*revoked), "0x0 stateless reset");
  const auto refused = LogIn(ben);
  EXPECT_EQ(EndOf(*refused), "0x0 stateless reset");
  EXPECT_EQ(Exchange(*staying, At(echo.Port()), "still here\n"), "still here\n");
  tuic->Close();
  EXPECT_EQ(EndOf(*staying), "0x0 stateless reset");
}

TEST_F(TuicServerTest, AStoppedServerSaysSoAndKeepsTheLastBytes) {
  const auto client = LogIn();
  EXPECT_EQ(Exchange(*client, At(echo.Port()), "hello\n"), "hello\n");
  tuic->Close();
  // A second Close must do nothing, and traffic can still be collected after it.
  tuic->Close();
  EXPECT_EQ(EndOf(*client), "0x0 tuic: server closed");
  EXPECT_EQ(Traffic(anna, 12), "6/6");
}

TEST_F(TuicServerTest, WhatNoServerCanRunWithIsRefused) {
  const auto failure = [&](const Instance& with) {
    return tuic::Server::Start(core.Relay, with).error().Text;
  };
  EXPECT_TRUE(CheckInstance(instance));
  // Each case starts again from the good instance, so that its one change is the sole cause of the
  // error.
  Instance bad = instance;
  bad.Server.ALPN = {std::string(40, 'a')};
  EXPECT_EQ(CheckInstance(bad).error().Text, "ALPN needs 1 to 8 names of 1 to 31 bytes");
  bad = instance;
  bad.Listen = "localhost";
  EXPECT_FALSE(CheckInstance(bad));
  bad = instance;
  bad.Server.PrivateKey.clear();
  EXPECT_EQ(failure(bad), "tuic: certificate or private key missing");
  bad = instance;
  bad.Server.Certificate = "/nonexistent";
  EXPECT_THAT(failure(bad), testing::StartsWith("tuic: load tls certificate: "));
  bad = instance;
  bad.Server.MaxUdpRelayPacketSize = 70000;
  EXPECT_EQ(failure(bad), "tuic: max UDP relay packet size 70000 exceeds 65245");
  bad = instance;
  bad.Clients.push_back(anna);
  EXPECT_EQ(failure(bad), "tuic: duplicate client UUID");
  // A running server takes up a port, which the next instance then asks for as well.
  Start();
  bad = instance;
  bad.Port = tuic->Local().Port;
  EXPECT_THAT(failure(bad), testing::HasSubstr("in use"));
}

}  // namespace
}  // namespace servers::tuic
