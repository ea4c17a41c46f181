#include <random>

#include "base/process/child_process.h"
#include "base/random.h"
#include "net/quic/quic_fixture.h"

namespace net::quic {
namespace {

using Cause = Ending::Cause;

bool isRetry(std::string_view packet) { return (packet[0] & 0xb0) == 0xb0; }

class QuicServerTest : public QuicTest {
 protected:
  ~QuicServerTest() override { probe_.reset(); }

  // Sends a datagram from a socket that collects the answers.
  void Send(std::string_view datagram) { SendTo(server->Local(), datagram); }

  void SendTo(const Endpoint& target, std::string_view datagram) {
    const auto collect = [this](const Path&, std::span<char> answer) {
      answers.emplace_back(answer.data(), answer.size());
    };
    if (!probe_) probe_ = UdpSocket::Open(*loop, At("127.0.0.2:0"), {collect}).Take();
    probe_->Send({.Remote = target}, datagram);
  }

  // Returns the first packet of a client that is never heard of again.
  std::string FirstPacket() {
    Forwarder trap(*loop, server->Local());
    std::string first;
    trap.Up = [&](std::string packet) { return Forwarder::Drop(first = packet); };
    ClientOptions options = clientOptions;
    options.Server = trap.Local();
    const auto lost = Client::Connect(*loop, options).Take();
    Until([&] { return !first.empty(); });
    return first;
  }

  std::vector<std::string> answers;

 private:
  std::unique_ptr<UdpSocket> probe_;
};

TEST_F(QuicServerTest, RefusesOptionsThatCannotWork) {
  Listen();
  const std::pair<std::function<void(ServerOptions&)>, std::string> cases[] = {
      {[](auto& options) { options.Keys = {}; }, "certificate and key: "},
      {[](auto& options) { std::swap(options.Keys.KeyPem, options.Keys.CertificatePem); },
       "certificate and key: "},
      {[](auto& options) { options.Keys.KeyPem = SelfSigned({"other"})->KeyPem; }, "certificate and key: "},
      {[](auto& options) { options.Terms.Protocols = {}; }, "ALPN needs"},
      {[](auto& options) {
         options.Terms.Protocols = {"h3", ""};
       },
       "ALPN needs"},
      {[](auto& options) { options.Terms.Protocols = {std::string(32, 'x')}; }, "ALPN needs"},
      {[&](auto& options) { options.Local = server->Local(); }, "listen udp 127.0.0.1:"},
  };
  for (const auto& [spoil, expected] : cases) {
    ServerOptions options = serverOptions;
    spoil(options);
    const auto opened = Server::Open(*loop, options, nullptr);
    ASSERT_FALSE(opened) << expected;
    EXPECT_TRUE(opened.error().Text.starts_with(expected)) << opened.error().Text;
  }
}

TEST_F(QuicServerTest, TakesAKeyWithoutItsPublicPart) {
  const auto openssl = [](std::vector<std::string> arguments, std::string input) {
    return RunCommand({},
                      {.Program = "openssl", .Arguments = std::move(arguments), .Input = std::move(input)})
        ->Output;
  };
  const std::string bare = openssl({"ec", "-no_public"}, serverOptions.Keys.KeyPem);
  serverOptions.Keys.KeyPem = openssl({"pkcs8", "-topk8", "-nocrypt"}, bare);  // as Java writes it
  Connect();
}

TEST_F(QuicServerTest, ChoosesItsPreferredProtocolAndRefusesOthers) {
  serverOptions.Terms.Protocols = {"h3", "spdy/3.1"};
  clientOptions.Terms.Protocols = {"other", "spdy/3.1", "h3"};
  Connect();
  EXPECT_EQ(served->Protocol(), "h3");
  EXPECT_EQ(client->Protocol(), "h3");

  clientOptions.Terms.Protocols = {"other"};
  client = Dial();
  Until([&] { return client->Ended().has_value(); });
  EXPECT_EQ(client->Ended()->By, Cause::Fault);
  EXPECT_EQ(client->Ended()->Code, 0x178);
  EXPECT_TRUE(accepted.empty());
}

TEST_F(QuicServerTest, AnswersFromTheAddressThatWasAsked) {
  serverOptions.Local = {};
  Listen();
  clientOptions.Server.Ip = Ip::Parse("127.0.0.7").Take();
  Connect();
  Echo(*served);
  EXPECT_EQ(Ask(*client, "ping"), "ping");
}

TEST_F(QuicServerTest, AsksForARetryWhenTheSecondHalfOfAHelloComesFirst) {
  clientOptions.HelloPadding = 1200;
  for (const bool firstIsLost : {false, true}) {
    Interpose();
    std::string first;
    int seen = 0, retries = 0;
    forwarder->Up = [&](std::string packet) -> Forwarder::Packets {
      if (++seen == 1) return Forwarder::Drop(first = packet);
      if (seen == 2 && !firstIsLost) return {packet, first};
      return {packet};
    };
    forwarder->Down = [&](std::string packet) { return retries += isRetry(packet), Forwarder::Pass(packet); };
    Connect();
    EXPECT_GE(retries, 1);
  }
}

TEST_F(QuicServerTest, ForgedHellosTakeOnlyHalfOfThePlaces) {
  serverOptions.Strangers.Total = 8;
  Listen();
  std::vector<std::string> hellos;
  while (hellos.size() < 20) hellos.push_back(FirstPacket());
  for (const std::string& hello : hellos) Send(hello);
  Connect();
  EXPECT_EQ(std::ranges::count_if(answers, isRetry), 16);
}

TEST_F(QuicServerTest, AForgedHelloLosesItsPlaceAfterAWhile) {
  serverOptions.Strangers.Total = 2;
  serverOptions.Strangers.Handshakes.Calm.PerSecond = 1'000'000;
  serverOptions.Terms.HandshakeTimeout = 300ms;
  Listen();
  const std::string first = FirstPacket(), second = FirstPacket();
  const auto admitsSecond = [&](const std::string& answer) {
    return !isRetry(answer) && answer.contains(second.substr(23, 8));  // its id
  };
  Send(first);
  Until([&] { return Send(second), std::ranges::any_of(answers, admitsSecond); });
  EXPECT_TRUE(std::ranges::any_of(answers, isRetry));
}

TEST_F(QuicServerTest, HellosThatFailAtOnceCountAsLoadAndOthersStillConnect) {
  serverOptions.Strangers.Handshakes.Calm = {.PerSecond = 1, .Burst = 5};
  Listen();
  std::string hello = FirstPacket();
  hello.back() ^= 1;
  for (int i = 0; i < 50; ++i) Send(hello);
  Connect();
  EXPECT_GT(std::ranges::count_if(answers, isRetry), 30);
}

TEST_F(QuicServerTest, UnderLoadOneNetworkGetsOnlyItsShareOfHandshakes) {
  serverOptions.Strangers.Handshakes.Calm = {.Burst = 0};
  serverOptions.Strangers.Handshakes.Source = {.PerSecond = 1, .Burst = 2};
  Listen();
  const Moment start = std::chrono::steady_clock::now();
  const std::unique_ptr<Client> crowd[] = {Dial(), Dial(), Dial()};
  Until([&] { return accepted.size() == 3; });
  EXPECT_GE(std::chrono::steady_clock::now() - start, 1s);
}

TEST_F(QuicServerTest, AResetFromOneAddressIsWorthlessAtAnother) {
  serverOptions.Local = At("0.0.0.0:0");
  Listen();
  for (const char* address : {"127.0.0.1", "127.0.0.7"})
    SendTo({Ip::Parse(address).Take(), server->Local().Port}, std::string(30, 'A'));
  Until([&] { return answers.size() == 2; });
  EXPECT_NE(answers[0].substr(13), answers[1].substr(13));  // the tokens
}

TEST_F(QuicServerTest, OneNetworksStrangersWaitUntilOthersAreTrusted) {
  serverOptions.Strangers.PerNetwork = 2;
  Listen();
  const std::unique_ptr<Client> crowd[] = {Dial(), Dial()};
  Until([&] { return accepted.size() == 2; });
  const auto third = Dial();
  clientOptions.Local = At("127.0.0.3:0");
  const auto elsewhere = Dial();
  Until([&] { return accepted.size() == 3; });
  Echo(*accepted[2]);
  EXPECT_EQ(Ask(*elsewhere, "ping"), "ping");
  EXPECT_EQ(accepted.size(), 3);
  EXPECT_EQ(third->Protocol(), "");

  accepted[0]->Trust();
  Until([&] { return accepted.size() == 4; });
}

TEST_F(QuicServerTest, TheOldestStrangerMakesRoomButNoTrustedConnection) {
  serverOptions.Strangers = {.Total = 2, .Grace = 0s};
  Connect();
  std::vector<std::unique_ptr<Client>> strangers;
  while (strangers.size() < 3) {
    strangers.push_back(Dial());
    Until([&] { return accepted.size() == strangers.size(); });
  }
  EXPECT_TRUE(accepted[0]->Ended());
  EXPECT_FALSE(served->Ended() || accepted[1]->Ended() || accepted[2]->Ended());
}

TEST(StrangersTest, ANetworkIsOneIpv6PrefixAndTheYoungAreNotEvicted) {
  const auto ip = [](std::string_view text) { return Ip::Parse(text).Take(); };
  Strangers strangers({.Total = 2, .PerNetwork = 1, .Grace = 2s});
  strangers.Add(ip("2001:db8::1"), {}, nullptr);
  EXPECT_FALSE(strangers.MakeRoom(ip("2001:db8::ffff:0:0:2"), {}));
  EXPECT_TRUE(strangers.MakeRoom(ip("2001:db8:0:1::1"), {}));
  strangers.Add(ip("192.0.2.1"), {}, nullptr);
  EXPECT_FALSE(strangers.MakeRoom(ip("192.0.2.2"), Moment(1s)));
}

TEST_F(QuicServerTest, AStrangerThatTakesTooMuchMemoryIsClosed) {
  Listen();
  client = Dial();
  Until([&] { return !accepted.empty(); });
  for (const Direction direction : {Direction::OneWay, Direction::TwoWay})
    while (const auto stream = client->OpenStream(direction)) stream->CloseWrite();
  Until([&] { return client->Ended().has_value(); });
  EXPECT_EQ(accepted[0]->Ended().value().Reason, "the connection takes too much memory");
}

TEST_F(QuicServerTest, AfterARestartItResetsTheClientsOfItsFormerSelf) {
  Interpose();
  Connect();
  Echo(*served);
  EXPECT_EQ(Ask(*client, "ping"), "ping");
  serverOptions.Local = server->Local();
  forwarder->Rebind();  // so that the client misses the close, as after a crash
  server.reset();
  Listen();
  EXPECT_EQ(Ask(*client, "anybody there?"), "the connection has ended");
  EXPECT_EQ(client->Ended()->Reason, "stateless reset");
}

TEST_F(QuicServerTest, RenewedKeysHoldForThoseWhoComeLater) {
  Interpose();
  Connect();
  Echo(*served);
  serverOptions.Keys.KeyPem = "half of a key";
  EXPECT_FALSE(server->SetKeys(serverOptions));
  serverOptions.Keys = SelfSigned({"renewed"}).Take();
  EXPECT_TRUE(server->SetKeys(serverOptions));
  EXPECT_EQ(Ask(*client, "ping"), "ping");
  served->Drop(0x100, "gone");
  Until([&] { return client->Ended().has_value(); });
  EXPECT_EQ(client->Ended()->Reason, "stateless reset");

  Connect();
  serverOptions.Local = server->Local();
  forwarder->Rebind();  // so that the client misses the close, as after a crash
  server.reset();
  Listen();
  EXPECT_EQ(Ask(*client, "anybody there?"), "the connection has ended");
  EXPECT_EQ(client->Ended()->Reason, "stateless reset") << "its server had the renewed key";
}

TEST_F(QuicServerTest, ADroppedClientIsResetAlsoIfItMissesTheFirstReset) {
  Interpose();
  Connect();
  bool isLost = false;
  forwarder->Down = [&](std::string) { return isLost = true, Forwarder::Packets(); };
  served->Drop(0x100, "gone");
  EXPECT_EQ(served->Ended()->Reason, "gone");
  Until([&] { return isLost; });
  forwarder->Down = Forwarder::Pass;
  EXPECT_EQ(Ask(*client, "anybody there?"), "the connection has ended");
  EXPECT_EQ(client->Ended()->Reason, "stateless reset");
}

TEST_F(QuicServerTest, NamesItsVersionsButAmplifiesNothing) {
  Listen();
  std::string hello = FirstPacket();
  Send(hello.substr(0, 1199));
  hello.replace(1, 4, "\x1a\x2a\x3a\x4a");
  Send(hello.substr(0, 1199));
  Send(std::string(21, 'A'));
  Send(std::string(1501, 'A'));
  Send(std::string(30, 'A'));
  Send(hello);
  Until([&] { return answers.size() >= 2; });
  EXPECT_EQ(answers[0].size(), 29);
  EXPECT_EQ(answers[1].substr(1, 4), std::string(4, '\0'));
  EXPECT_TRUE(answers[1].contains(std::string("\0\0\0\1", 4)));
}

TEST_F(QuicServerTest, GarbageAndMutatedPacketsDisturbNoTransfer) {
  std::mt19937 random(GTEST_FLAG_GET(random_seed));
  const auto mutated = [&](std::string packet) {
    const std::size_t reach = random() % 2 ? packet.size() : std::min<std::size_t>(packet.size(), 50);
    packet[random() % reach] ^= 1 + random() % 255;
    if (random() % 3 == 0) packet.resize(random() % (packet.size() + 100));
    return packet;
  };
  Interpose();
  const std::string hello = FirstPacket();
  Connect();
  Echo(*served);
  forwarder->Down = [&](std::string packet) { return Forwarder::Packets{mutated(packet), packet}; };
  forwarder->Up = [&](std::string packet) {
    Send(random() % 2 ? mutated(hello) : RandomBytes(random() % 1400));
    return Forwarder::Packets{mutated(packet), packet};
  };
  const std::string bytes = RandomBytes(1'000'000);
  EXPECT_TRUE(Ask(*client, bytes) == bytes);
  clientOptions.Server = server->Local();
  Connect();
}

TEST_F(QuicServerTest, MayBeDestroyedWhileItHandsOverAConnection) {
  server = Server::Open(*loop, serverOptions, [&](auto connection) {
             server.reset();
             served = std::move(connection);
           }).Take();
  clientOptions.Server = server->Local();
  const std::unique_ptr<Client> clients[] = {Dial(), Dial()};
  Until([&] { return clients[0]->Ended() && clients[1]->Ended(); });
  EXPECT_TRUE(served->Ended());
}

}  // namespace
}  // namespace net::quic
