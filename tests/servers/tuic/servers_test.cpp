/*
 * Serves one TUIC inbound through `Servers`, changes its settings, and checks whether a client who
 * logged in before the change is still connected after it. The tests edit `instance` from the
 * fixture and pass it to Serve, mostly inside `survives`, which makes a new connection as anna on
 * each call, so anna has to be a client of the server that runs at that moment. The remaining
 * tests cover what happens when a start fails, and after End.
 */
#include "servers/tuic/servers.h"

#include "base/logging/logger.h"
#include "servers/serving.h"
#include "servers/tuic/tuic_fixture.h"

namespace servers::tuic {
namespace {

class TuicServersTest : public TuicTest {
 protected:
  TuicServersTest() {
    // Port 0 lets the system choose a free port, and the temporary socket is closed at the end of
    // the statement, so the server can bind it. The number is fixed up front because clients must
    // find the server at the same address after a restart.
    instance.Port = net::UdpSocket::Open(*loop, {At(0).Ip}, {}).Take()->Local().Port;
    clientOptions.Server = {At(0).Ip, static_cast<std::uint16_t>(instance.Port)};
  }

  // Whether anna's connection outlives the change.
  bool survives(const std::function<void()>& change) {
    // Dial and not Reach, which would start the fixture's own server as well.
    const auto client = Dial();
    Until([&] { return !client->Protocol().empty(); });
    const std::string token = TokenOf(*client, anna);
    net::quic::Talker login(client->OpenStream(net::quic::Direction::TwoWay),
                            LogInWith(BytesOf(anna), token));
    Until([&] { return login.Done(); });
    change();
    // The client's loop does not move during the change, so an end that the server has sent may
    // not be known here yet. The question below moves the loop, and the second look at Ended gives
    // the answer.
    if (client->Ended()) return false;
    // The server ends a stream whose command it doesn't know.
    net::quic::Talker question(client->OpenStream(net::quic::Direction::TwoWay), "\5\7");
    Until([&] { return question.Done(); });
    return !client->Ended();
  }

  bool survives(const Instance& next) {
    return survives([&] { EXPECT_TRUE(Serve(servers, next)); });
  }

  Servers servers{"secret"};
};

TEST_F(TuicServersTest, OnlyAStructuralChangeInterruptsClients) {
  ASSERT_TRUE(Serve(servers, instance));
  // Serving the same settings again must not restart anything.
  EXPECT_TRUE(survives(instance));
  instance.Tag = "renamed";
  instance.Server.CongestionControl = "new_reno";
  instance.Server.SNI = "a.example";
  EXPECT_TRUE(survives(instance));
  instance.Clients = {anna};
  EXPECT_TRUE(survives(instance));
  // Adding ben, and then only swapping the order of the two, leaves anna connected.
  instance.Clients = {anna, ben};
  EXPECT_TRUE(survives(instance));
  instance.Clients = {ben, anna};
  EXPECT_TRUE(survives(instance));
  // A list that names anna twice makes Serve fail, and the server that already runs keeps her
  // connection.
  instance.Clients = {anna, anna};
  EXPECT_TRUE(survives([&] { EXPECT_FALSE(Serve(servers, instance)); }));
  instance.Clients = {anna};
  // The idle time is the structural change: it ends the connection. Serving the same value once
  // more does not, which also shows that the server came back.
  instance.Server.MaxIdleTime = 20;
  EXPECT_FALSE(survives(instance));
  EXPECT_TRUE(survives(instance));
}

TEST_F(TuicServersTest, ARenewedCertificateInterruptsNobody) {
  ASSERT_TRUE(Serve(servers, instance));
  const net::KeyPair renewed = net::SelfSigned({"renewed"}).value();
  instance.Server.Certificate = renewed.CertificatePem;
  instance.Server.PrivateKey = renewed.KeyPem;
  EXPECT_TRUE(survives(instance));
  // The instance is unchanged this time, but `survives` dials anew, so this handshake happens
  // after the renewal.
  EXPECT_TRUE(survives(instance)) << "a client who comes after the renewal";
}

TEST_F(TuicServersTest, ACertificateThatIsHalfWrittenInterruptsNobodyButThoseWhoLeave) {
  ASSERT_TRUE(Serve(servers, instance));
  Instance next = instance;
  next.Server.Certificate.resize(next.Server.Certificate.size() / 2);
  EXPECT_TRUE(survives([&] { EXPECT_FALSE(Serve(servers, next)); }));
  // The certificate is still cut in half, so Serve fails again, yet anna's removal takes effect on
  // the running server.
  next.Clients = {ben};
  EXPECT_FALSE(survives([&] { EXPECT_FALSE(Serve(servers, next)); }));
  EXPECT_TRUE(servers.HasRunning());
}

TEST_F(TuicServersTest, AnInboundThatIsNotWantedOrHasNoClientsIsStopped) {
  const std::vector wanted{instance};
  Instance empty = instance;
  empty.Clients.clear();
  for (const std::function<void()>& stop : std::initializer_list<std::function<void()>>{
           [&] { ServeNone(servers); }, [&] { Drop(servers, 1); }, [&] { (void)Serve(servers, empty); },
           [&] { servers.StopAll(); }}) {
    // The previous turn has stopped the inbound, so it is started again for the next way to stop
    // it.
    ServeOnly(servers, wanted);
    EXPECT_FALSE(survives(stop));
  }
}

TEST_F(TuicServersTest, TheSameFailureIsLoggedOnce) {
  // Holding this socket keeps the port occupied, so both calls to Serve fail in the same way.
  const auto taken = net::UdpSocket::Open(*loop, clientOptions.Server, {}).Take();
  EXPECT_FALSE(Serve(servers, instance));
  EXPECT_FALSE(Serve(servers, instance));
  const auto isFailure = [&](const std::string& line) {
    return line.contains(fmt::format("failed to start server: tuic: start server on {}", instance.BindTo()));
  };
  EXPECT_EQ(std::ranges::count_if(logger::GetLogs(1000, "warning"), isFailure), 1);
  ASSERT_EQ(servers.Unserved().size(), 1U);
  EXPECT_EQ(servers.Unserved()[0].Tag, instance.Tag);
  ServeNone(servers);
  EXPECT_TRUE(servers.Unserved().empty());
}

TEST_F(TuicServersTest, NothingIsServedAfterTheEnd) {
  ASSERT_TRUE(Serve(servers, instance));
  EXPECT_FALSE(survives([&] { servers.End(); }));
  // After End, Serve still reports success, although nothing is started.
  EXPECT_TRUE(Serve(servers, instance));
  ServeOnly(servers, std::vector{instance});
  EXPECT_FALSE(servers.HasRunning());
}

}  // namespace
}  // namespace servers::tuic
