#include "servers/amneziawg/server.h"

#include <set>

#include "servers/amneziawg/amneziawg_fixture.h"
#include "servers/relay/association.h"
#include "support/until.h"
#include "support/warnings.h"

namespace servers::amneziawg {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

std::string noise(std::size_t size) {
  std::string bytes(size, '\0');
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(i * i >> 7);
  return bytes;
}

TEST_F(AmneziaWGTest, CarriesConnectionsAndDatagramsIntoTheCore) {
  Start();
  Visitor anna(instance, 2, Port());
  anna.Connect(echo.Port());
  EXPECT_TRUE(anna.Say(noise(1 << 20)) == noise(1 << 20));
  const UdpEcho udp;
  for (const std::string& datagram : {std::string("a"), noise(5000), std::string("b")})
    EXPECT_TRUE(anna.Ask(udp.Port(), datagram) == datagram) << datagram.size();

  ClientIPs present, later;
  const UnixMs handshake = server->Diagnose(instance.Peers).Clients.at(0).LastHandshake;
  server->AddClientIPs(present, handshake + 170'000);
  server->AddClientIPs(later, handshake + 190'000);
  const Sightings annas{{"127.0.0.1", handshake / 1000}};
  EXPECT_THAT(present, testing::ElementsAre(testing::Pair("anna", annas)));
  EXPECT_THAT(later, testing::IsEmpty());
}

// As when a file sharer starts. Their first packets wait until the core has opened so many associations. A
// packet may be lost on the way, but no flow may be deaf.
TEST_F(AmneziaWGTest, HundredsOfFlowsMayOpenAtOnce) {
  constexpr std::size_t count = 900;
  Start();
  const UdpEcho udp;
  Visitor anna(instance, 2, Port());
  ASSERT_EQ(anna.Ask(udp.Port(), "the tunnel is open"), "the tunnel is open");
  const net::Endpoint target{net::Ip::Parse("192.0.2.7").Take(), udp.Port()};
  std::map<std::size_t, std::unique_ptr<net::netstack::UdpFlow>> deaf;
  std::vector<std::unique_ptr<net::netstack::UdpFlow>> answered;
  std::set<std::size_t> heard;
  anna.With([&](Tunnel& tunnel) {
    for (std::size_t i = 0; i < count; ++i)
      deaf[i] =
          tunnel.Inside().ConnectUdp(target, 30s, {[&, i](std::string_view) { heard.insert(i); }}).Take();
  });
  for (const Context patience = Context().WithTimeout(60s); !deaf.empty() && patience.Sleep(1s);)
    anna.With([&](Tunnel&) {
      for (const std::size_t i : std::exchange(heard, {}))
        if (const auto flow = deaf.extract(i)) answered.push_back(std::move(flow.mapped()));
      for (const auto& [i, flow] : deaf) EXPECT_TRUE(flow->Send(noise(1200)));
    });
  EXPECT_EQ(deaf.size(), 0);
  anna.With([&](Tunnel&) {
    deaf.clear();
    answered.clear();
  });
}

TEST_F(AmneziaWGTest, WhoOpensAFlowForEachDatagramIsSlowedDown) {
  Start();
  const UdpEcho udp;
  Visitor anna(instance, 2, Port());
  const net::Endpoint target{net::Ip::Parse("192.0.2.7").Take(), udp.Port()};
  std::vector<std::unique_ptr<net::netstack::UdpFlow>> flows;
  std::atomic<int> answered = 0;
  const auto start = std::chrono::steady_clock::now();
  while (answered == std::ssize(flows) && flows.size() < 3000) {
    anna.With([&](Tunnel& tunnel) {
      for (int i = 0; i < 100; ++i) {
        const auto received = [&](std::string_view) { ++answered; };
        flows.push_back(tunnel.Inside().ConnectUdp(target, 30s, {received}).Take());
        EXPECT_TRUE(flows.back()->Send("query"));
      }
    });
    const Context patience = Context().WithTimeout(2s);
    while (answered < std::ssize(flows) && patience.Sleep(5ms)) continue;
  }
  const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - start;
  EXPECT_LE(answered, AssociationsOfClient.Burst + AssociationsOfClient.PerSecond * passed.count());
  anna.With([&](Tunnel&) { flows.clear(); });
}

TEST_F(AmneziaWGTest, EachClientEntersTheCoreByItsOwnName) {
  instance.Peers[1].Email = "nobody";  // has no account
  Start();
  Visitor anna(instance, 2, Port()), ben(instance, 3, Port());
  ben.Connect(echo.Port());
  EXPECT_EQ(ben.HearAll(), "");
  anna.Connect(echo.Port());
  EXPECT_EQ(anna.Say("hello"), "hello");
}

TEST_F(AmneziaWGTest, AConnectionOutlivesTheKeysOfItsTunnel) {
  instance.Server.RekeyAfterTime = instance.Server.RekeyTimeout = "1";
  Start();
  Visitor anna(instance, 2, Port());
  anna.Connect(echo.Port());
  std::set<UnixMs> handshakes;
  EXPECT_TRUE(test::Until([&] {
    EXPECT_TRUE(anna.Say(noise(100'000)) == noise(100'000));
    handshakes.insert(server->Diagnose(instance.Peers).Clients.at(0).LastHandshake);
    return handshakes.size() == 4;
  })) << "the keys stay the same";
}

TEST_F(AmneziaWGTest, ChangesOfOneClientAreNoticedByNoOther) {
  Start();
  Visitor anna(instance, 2, Port()), ben(instance, 3, Port());
  for (Visitor* visitor : {&anna, &ben}) {
    visitor->Connect(echo.Port());
    EXPECT_EQ(visitor->Say("hello"), "hello");
  }
  const auto annasHandshake = [&] { return server->Diagnose(instance.Peers).Clients.at(0).LastHandshake; };
  const UnixMs first = annasHandshake();

  const Peer before = instance.Peers[1];
  for (const auto& change : std::initializer_list<std::function<void()>>{
           [&] { instance.Peers.pop_back(); },
           [&] { instance.Peers.push_back(before); },
           [&] { instance.Peers[1].PublicKey = test::TunnelKeys(4).Public; },
           [&] { instance.Server.Jc = 1; },
       }) {
    change();
    ASSERT_TRUE(server->Update(instance));
    EXPECT_EQ(anna.Say("still here"), "still here");
  }
  EXPECT_EQ(annasHandshake(), first);
}

TEST_F(AmneziaWGTest, ARenamedClientStaysConnected) {
  instance.Peers[0].TrafficID = 7;
  Start();
  Visitor anna(instance, 2, Port());
  anna.Connect(echo.Port());
  EXPECT_EQ(anna.Say("hello"), "hello");
  std::ignore = server->CollectTraffic();
  instance.Peers[0].Email = "anna b";
  ASSERT_TRUE(server->Update(instance));
  EXPECT_EQ(anna.Say("still here"), "still here");
  const auto traffic = server->CollectTraffic();
  ASSERT_EQ(traffic.size(), 1u);
  EXPECT_EQ(traffic[0].Email, "anna b");
}

TEST_F(AmneziaWGTest, TheNextOwnerOfAnAddressInheritsNothing) {
  std::atomic<bool> hasEnded = false;
  test::SmallServer target([&](test::Peer& peer) {
    peer.Write("hello");
    peer.Read(100);
    hasEnded = true;
  });
  Start();
  Visitor ben(instance, 3, Port());
  ben.Connect(target.Port());
  EXPECT_EQ(ben.Say("12345"), "hello");

  instance.Peers[1].PublicKey = test::TunnelKeys(4).Public;
  ASSERT_TRUE(server->Update(instance));
  EXPECT_TRUE(test::Until([&] { return hasEnded.load(); })) << "the former owner stays connected";
  Visitor next(instance, 4, Port(), 3);
  next.Connect(echo.Port());
  EXPECT_EQ(next.Say("hello"), "hello");
}

TEST_F(AmneziaWGTest, AClientThatCannotBeUsedShutsOutNoOther) {
  test::NewWarnings();
  instance.Peers.insert(
      instance.Peers.begin(),
      {{.Email = "bad", .PublicKey = "no key", .AllowedIPs = {"10.8.1.9/32"}},
       {.Email = "", .PublicKey = test::TunnelKeys(5).Public},
       {.Email = "wide", .PublicKey = test::TunnelKeys(6).Public, .AllowedIPs = {"x", "10.8.1.2"}}});
  instance.Peers.push_back(
      {.Email = "thief", .PublicKey = test::TunnelKeys(7).Public, .AllowedIPs = {"10.8.1.2/32"}});
  Start();
  Visitor anna(instance, 2, Port());
  anna.Connect(echo.Port());
  EXPECT_EQ(anna.Say("hello"), "hello");
  EXPECT_THAT(test::NewWarnings(),
              testing::ElementsAre(HasSubstr("inbound 1: peer \"bad\": invalid public key"),
                                   HasSubstr("peer \"\": the client has no email"),
                                   HasSubstr("peer \"thief\": 10.8.1.2/32 belongs to an earlier peer")));
}

TEST_F(AmneziaWGTest, StrangersGetSilence) {
  Start();
  test::RunningSocket scanner("127.0.0.1:0");
  Visitor stranger(instance, 9, Port());
  stranger.Connect(echo.Port());
  for (const std::size_t size : {0, 1, 32, 148, 148 + 60, 1400})
    scanner.Send(fmt::format("127.0.0.1:{}", Port()), noise(size));
  Visitor anna(instance, 2, Port());
  anna.Connect(echo.Port());
  EXPECT_EQ(anna.Say("hello"), "hello");
  stranger.With([](Tunnel& tunnel) { EXPECT_EQ(tunnel.Outside().Peers().at(0).ReceivedBytes, 0); });
  scanner.Send(scanner.Local().Text(), "the first that it hears");
  EXPECT_EQ(scanner.Next(), "the first that it hears");
}

TEST_F(AmneziaWGTest, APortThatIsTakenKeepsNobodyConnected) {
  Start();
  Visitor anna(instance, 2, Port()), ben(instance, 3, Port());
  for (Visitor* visitor : {&anna, &ben}) {
    visitor->Connect(echo.Port());
    EXPECT_EQ(visitor->Say("hello"), "hello");
  }
  std::optional<test::RunningSocket> taken("127.0.0.1:0");
  const std::uint16_t port = taken->Local().Port;
  const Instance before = instance;
  instance.Port = port;
  instance.Peers.pop_back();
  for (int attempt = 0; attempt < 2; ++attempt)
    EXPECT_THAT(server->Update(instance).error().Text, StartsWith("amneziawgnet: reconfigure inbound 1: "));
  const auto isKnown = [&](std::size_t peer) {
    return server->Diagnose(before.Peers).Clients.at(peer).Connected();
  };
  EXPECT_EQ(anna.Say("hello again"), "hello again");
  EXPECT_TRUE(isKnown(0));
  EXPECT_FALSE(isKnown(1));
  taken.reset();
  EXPECT_TRUE(server->Update(instance));
  EXPECT_EQ(Port(), port);
  ASSERT_TRUE(server->Update(before));
  EXPECT_FALSE(isKnown(1));
}

TEST_F(AmneziaWGTest, IPv6EndsWithItsSwitch) {
  instance.Peers[0].AllowedIPs.push_back("fd00::2/128");
  Start();
  Visitor anna(instance, 2, Port());
  const auto send = [&](const net::Path& path, std::string_view text) {
    anna.With([&](Tunnel& tunnel) { EXPECT_TRUE(tunnel.Inside().SendUdp(path, text)); });
  };
  test::RunningSocket target("127.0.0.1:0");
  const std::uint16_t port = target.Local().Port;
  send({*net::Endpoint::Parse("[fd00::2]:7"), {*net::Ip::Parse("2001:db8::1"), port}}, "IPv6");
  send({*net::Endpoint::Parse("10.8.1.2:7"), {*net::Ip::Parse("192.0.2.1"), port}}, "IPv4");
  EXPECT_EQ(target.Next(), "IPv4");
}

TEST_F(AmneziaWGTest, AFailedChangeLeavesAllAsItWas) {
  Start();
  Visitor anna(instance, 2, Port());
  anna.Connect(echo.Port());
  EXPECT_EQ(anna.Say("hello"), "hello");
  Instance changed = instance;
  changed.Peers.clear();
  changed.Server.S4 = 99999;
  EXPECT_THAT(server->Update(changed).error().Text, StartsWith("amneziawgnet: reconfigure inbound 1: "));
  EXPECT_EQ(anna.Say("hello again"), "hello again");
}

TEST_F(AmneziaWGTest, TellsWhoIsConnected) {
  Start();
  Visitor anna(instance, 2, Port());
  anna.Connect(echo.Port());
  EXPECT_EQ(anna.Say("hello"), "hello");
  instance.Peers.push_back(
      {.Email = "cara", .PublicKey = test::TunnelKeys(4).Public, .AllowedIPs = {"a", "b"}});
  instance.Peers.push_back({.Email = "dan", .PublicKey = "no key"});
  const Diagnostics diagnostics = server->Diagnose(instance.Peers);
  std::string all;
  for (const ClientDiagnostic& client : diagnostics.Clients)
    all += fmt::format("{} {} {} {} {}\n", client.Email, client.Connected(), client.RxBytes > 0,
                       client.Endpoint.substr(0, 10), client.AllowedIPs);
  EXPECT_EQ(all,
            "anna true true 127.0.0.1: 10.8.1.2/32\nben false false  10.8.1.3/32\ncara false false  a, b\n");
}

}  // namespace
}  // namespace servers::amneziawg
