/*
 * Runs two engines against each other in memory, on a clock that the tests move, and checks what
 * each one delivers, sends and remembers of its peer. Upload carries a packet from client to
 * server and Download one back, with a handshake where it is needed, and both tell whether it
 * arrived. A datagram can be taken out with intercept before it reaches the server, to be delayed,
 * repeated, changed or sent from another address. The last tests feed in random changes of valid
 * datagrams and IP packets.
 */
#include <random>

#include <gmock/gmock.h>

#include "net/wireguard/ip_packet.h"
#include "net/wireguard/tunnel_fixture.h"

namespace {

using namespace net::wireguard;
using namespace std::chrono_literals;
using test::Tunnel;
using test::TunnelEnd;
using test::UdpPacket;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

const net::Endpoint elsewhere = net::Endpoint::Parse("198.51.100.7:7777").value();

// Returns the last datagram that the client sends for the packet, and keeps it from the server.
std::string intercept(Tunnel& tunnel, const std::string& packet = UdpPacket("10.0.0.2", "10.0.0.1")) {
  tunnel.Client.Engine.Send(packet);
  return tunnel.Client.TakeSent().back().Bytes;
}

TEST(WireguardEngine, AMessageIsAcceptedOnceAndInAnyOrder) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  const std::string first = intercept(tunnel, UdpPacket("10.0.0.2", "10.0.0.1", 50));
  const std::string second = intercept(tunnel, UdpPacket("10.0.0.2", "10.0.0.1", 60));
  // The second message has the higher counter, so the first arrives late but within the window.
  // The repeats of both are dropped.
  for (const std::string& datagram : {second, first, second, first})
    tunnel.Server.Receive(tunnel.Client.Address, datagram);
  EXPECT_THAT(tunnel.Server.Delivered, ElementsAre(SizeIs(60), SizeIs(50)));
}

TEST(WireguardEngine, AForgedCounterDoesNotMoveTheReplayWindow) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  std::string forged = intercept(tunnel);
  // The counter fills bytes 8 to 15 in little-endian order, so this adds 2^32 to it. Had the
  // window followed before authentication failed, the genuine messages after it would be too old.
  forged[12] = 1;
  tunnel.Server.Receive(tunnel.Client.Address, forged);
  EXPECT_TRUE(tunnel.Upload());
}

TEST(WireguardEngine, AReplayedHandshakeGetsSilence) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  // Longer than the 180 seconds that a session lives, so the next upload needs a new handshake.
  tunnel.Pass(200s);
  ASSERT_TRUE(tunnel.Upload());
  tunnel.Pass(1s);
  // The replays come from another address, so an engine that accepted one would also move its peer
  // there, and the last exchange would fail.
  for (const auto& datagram : tunnel.FromClient) tunnel.Server.Receive(elsewhere, datagram.Bytes);
  for (const auto& datagram : tunnel.FromServer) tunnel.Client.Receive(elsewhere, datagram.Bytes);
  EXPECT_THAT(tunnel.Server.Sent, IsEmpty());
  EXPECT_THAT(tunnel.Client.Sent, IsEmpty());
  EXPECT_TRUE(tunnel.Download() && tunnel.Upload());
}

TEST(WireguardEngine, OnlyAnAuthenticMessageMovesThePeer) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  std::string forged = intercept(tunnel);
  // The last byte belongs to the authentication tag.
  forged.back() ^= 1;
  tunnel.Server.Receive(elsewhere, forged);
  // This one is authentic but has been received before, so it must not move the peer either.
  tunnel.Server.Receive(elsewhere, tunnel.FromClient.back().Bytes);
  EXPECT_EQ(tunnel.Server.FirstPeer().Endpoint, tunnel.Client.Address);

  tunnel.Client.Address = elsewhere;
  EXPECT_TRUE(tunnel.Upload() && tunnel.Download());
  // The answer also leaves from the local address that the client wrote to.
  EXPECT_EQ(tunnel.FromServer.back().Path, (net::Path{.Local = tunnel.Server.Address, .Remote = elsewhere}));
}

// An app whose server was away for a moment may have opened another port, where its old session goes on.
TEST(WireguardEngine, AGreetedPeerIsFoundAtItsNewPort) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  const net::Endpoint before = tunnel.Client.Address, moved{before.Ip, 41'000};
  // Has the server's keys but none of its sessions, like a server that was started again.
  TunnelEnd next(tunnel.Time, 2, "192.0.2.1:51820");
  next.Configure(tunnel.ClientAsPeer());
  next.Engine.Greet(next.FirstPeer().PublicKey, {next.Address, before});
  const auto greetedAt = [&] {
    next.Engine.RunTimers();
    const auto sent = next.TakeSent();
    return sent.empty() ? std::nullopt : std::optional(sent.back().Path.Remote);
  };
  EXPECT_EQ(greetedAt(), before);
  // Neither datagram can be decrypted here, as the session is unknown, so only their sources tell
  // something. One is the port that was just greeted and the other a different IP, and neither
  // calls for a greeting.
  next.Receive(before, intercept(tunnel));
  next.Receive(elsewhere, intercept(tunnel));
  EXPECT_EQ(greetedAt(), std::nullopt);
  tunnel.Time.Now += 100ms;
  // The IP is right and the port new, but the peer has already been heard at the greeted port, so
  // that one stands.
  next.Receive(moved, intercept(tunnel));
  EXPECT_EQ(greetedAt(), std::nullopt) << "it was heard at its port";

  TunnelEnd last(tunnel.Time, 2, "192.0.2.1:51820");
  last.Configure(tunnel.ClientAsPeer());
  last.Engine.Greet(last.FirstPeer().PublicKey, {last.Address, before});
  // Here nothing was heard at the old port first, so the new port on the same IP is greeted.
  last.Receive(moved, intercept(tunnel));
  last.Engine.RunTimers();
  EXPECT_EQ(last.Sent.back().Path.Remote, moved);
}

TEST(WireguardEngine, WrongKeysGiveNoSession) {
  // This is the number 1 in little-endian order, a point of low order: X25519 turns it into an
  // all-zero secret whatever the private key, so no session may rest on it.
  const std::string lowOrderPoint = fmt::format("01{:062}", 0);
  // A wrong pre-shared key first matters in the response, which the client then cannot verify.
  // With another public key, the initiation's mac1 already fails at the server.
  for (const std::string& serverAsPeer : {
           fmt::format("public_key={}\npreshared_key={:064}\n", test::TunnelKeys(2).Public, 1),
           fmt::format("public_key={}\n", test::TunnelKeys(3).Public),
           fmt::format("public_key={}\n", lowOrderPoint),
       }) {
    Tunnel tunnel;
    tunnel.Client.Configure(serverAsPeer + "endpoint=192.0.2.1:51820\nallowed_ip=0.0.0.0/0\n");
    EXPECT_FALSE(tunnel.Upload() || tunnel.Download()) << serverAsPeer;
    // An hour of retries must not lead to a session either.
    tunnel.Pass(1h);
    EXPECT_EQ(tunnel.Server.FirstPeer().LastHandshake, 0);
    EXPECT_EQ(tunnel.Client.FirstPeer().LastHandshake, 0);
  }
}

TEST(WireguardEngine, AStrangerWhoKnowsThePublicKeyGetsSilence) {
  Tunnel tunnel;
  tunnel.Client.Keys = test::TunnelKeys(3);
  tunnel.Client.Configure(tunnel.ServerAsPeer());
  EXPECT_FALSE(tunnel.Upload());
  EXPECT_THAT(tunnel.FromServer, IsEmpty());
  EXPECT_THAT(tunnel.Server.Traced, ElementsAre("192.0.2.2:40000: an initiation is from no known peer"));
  // The stranger leaves no timer behind, and so no handshake that waits for him.
  EXPECT_EQ(tunnel.Server.Engine.NextDeadline(), never);
}

TEST(WireguardEngine, AForgedResponseDoesNotSpoilTheHandshake) {
  Tunnel tunnel;
  // The server's response stays in its Sent list and reaches the client only with the later
  // Exchange.
  tunnel.Server.Receive(tunnel.Client.Address, intercept(tunnel));
  Response forged;
  std::ranges::copy(tunnel.Server.Sent.at(0).Bytes, BytesOf(forged).begin());
  forged.Ephemeral[0] ^= 1;
  // A fresh mac1, made with the client's public key, lets the forgery past the first check and
  // into the handshake's own cryptography.
  CookieJar().Stamp(BytesOf(forged), tunnel.Server.FirstPeer().PublicKey, tunnel.Time.Now);
  tunnel.Client.Receive(elsewhere, AsText(BytesOf(forged)));
  EXPECT_THAT(tunnel.Client.Sent, IsEmpty());
  // The failed attempt must have left the pending handshake as it was, or the genuine response
  // could not complete it now.
  tunnel.Exchange();
  EXPECT_THAT(tunnel.Server.Delivered, SizeIs(1));
}

TEST(WireguardEngine, MessagesOfThePreviousSessionStillArrive) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  // At 100 seconds the session is still in use. After 20 more it reaches the 120 seconds at which
  // its initiator renews it, so the intercepted message belongs to the session before.
  tunnel.Pass(100s);
  const std::string late = intercept(tunnel);
  tunnel.Time.Now += 20s;
  ASSERT_TRUE(tunnel.Upload());
  // Proves that the upload made a new handshake; otherwise the late message would belong to the
  // current session.
  ASSERT_EQ(tunnel.FromServer.back().Bytes.size(), sizeof(Response));
  tunnel.Server.Receive(tunnel.Client.Address, late);
  EXPECT_THAT(tunnel.Server.Delivered, SizeIs(1));
}

TEST(WireguardEngine, HandshakesThatCrossLoseNoPacket) {
  Tunnel tunnel;
  // An endpoint lets the server initiate too, so both ends send an initiation before either has
  // seen the other's.
  tunnel.Server.Configure(tunnel.ClientAsPeer() + "endpoint=192.0.2.2:40000\n");
  tunnel.Client.Engine.Send(UdpPacket("10.0.0.2", "10.0.0.1"));
  tunnel.Server.Engine.Send(UdpPacket("10.0.0.1", "10.0.0.2"));
  tunnel.Exchange();
  EXPECT_THAT(tunnel.Server.Delivered, SizeIs(1));
  EXPECT_THAT(tunnel.Client.Delivered, SizeIs(1));
  EXPECT_TRUE(tunnel.Upload() && tunnel.Download());
}

TEST(WireguardEngine, TheNewestStagedPacketsLeaveInOrder) {
  Tunnel tunnel;
  std::vector<std::string> packets;
  // Each packet is one byte longer than the one before, so sizes alone would reveal a wrong order.
  for (std::size_t i = 0; i < mostStagedPackets + 10; ++i)
    tunnel.Client.Engine.Send(packets.emplace_back(UdpPacket("10.0.0.2", "10.0.0.1", 100 + i)));
  // Only the first packet brings an initiation; the others wait for the same handshake.
  EXPECT_THAT(tunnel.Client.Sent, SizeIs(1));
  tunnel.Exchange();
  // The ten oldest gave way to newer ones.
  EXPECT_EQ(tunnel.Server.Delivered, std::vector(packets.begin() + 10, packets.end()));
}

TEST(WireguardEngine, AllPeersTogetherStageOnlySoMuch) {
  std::size_t total = 0;
  {
    // The block ends the queues' lives before the last check, which shows that they give their
    // bytes back to the shared total.
    std::list<StagedPackets> peers;
    const std::string packet(60'000, 'x');
    // This offers 12,000,000 bytes in all. The last queue stays empty, so the limit turns new
    // packets away and takes nothing from other peers.
    for (int i = 0; i < 200; ++i) peers.emplace_back(total).Push(AsBytes(packet));
    EXPECT_LE(total, mostStagedBytes);
    EXPECT_TRUE(peers.back().Empty());
  }
  EXPECT_EQ(total, 0);
}

TEST(WireguardEngine, APeerCannotSendFromAnotherPeersAddress) {
  Tunnel tunnel;
  tunnel.Server.Configure(tunnel.ClientAsPeer() + "allowed_ip=10.0.0.0/24\n" +
                          fmt::format("public_key={}\nallowed_ip=10.0.0.3/32\n", test::TunnelKeys(3).Public));
  for (const char* source : {"10.0.0.3", "10.0.1.1", "10.0.0.4"})
    tunnel.Client.Engine.Send(UdpPacket(source, "10.0.0.1"));
  tunnel.Exchange();
  EXPECT_THAT(tunnel.Server.Delivered, ElementsAre(UdpPacket("10.0.0.4", "10.0.0.1")));
}

TEST(WireguardEngine, APacketCanBeAnsweredWhileItIsDelivered) {
  Tunnel tunnel;
  const std::string answer = UdpPacket("10.0.0.1", "10.0.0.2", 900);
  std::string asked;
  Engine server({.Transmit =
                     [&](const net::Path& path, std::string_view datagram) {
                       tunnel.Server.Sent.push_back({path, std::string(datagram)});
                     },
                 .Deliver =
                     [&](std::string_view packet) {
                       // The answer is sent before the packet is copied, so the copy shows whether
                       // Send overwrites the bytes still being delivered.
                       server.Send(answer);
                       asked = packet;
                     }},
                tunnel.Server.Random, 1420);
  server.Configure(*ParseConfig("private_key=" + tunnel.Server.Keys.Private + "\n" + tunnel.ClientAsPeer()));
  tunnel.Client.Engine.Send(UdpPacket("10.0.0.2", "10.0.0.1"));
  // The first round carries the initiation and the response, the second the packet and its answer.
  for (int round = 0; round < 2; ++round) {
    server.Receive({.Remote = tunnel.Client.Address}, tunnel.Client.TakeSent().at(0).Bytes);
    tunnel.Client.Receive(tunnel.Server.Address, tunnel.Server.TakeSent().at(0).Bytes);
  }
  EXPECT_EQ(asked, UdpPacket("10.0.0.2", "10.0.0.1"));
  EXPECT_THAT(tunnel.Client.Delivered, ElementsAre(answer));
}

TEST(WireguardEngine, ASessionSurvivesEveryChangeButThatOfItsKeys) {
  const std::string other =
      fmt::format("public_key={}\nallowed_ip=10.0.0.3/32\n", test::TunnelKeys(3).Public);
  // Key pairs follow from their numbers, so these lines also fit the tunnels built below.
  const std::string client = Tunnel().ClientAsPeer();
  const struct {
    std::string lines;
    bool survives;
  } cases[] = {
      {"replace_peers=true\n" + other + client, true},
      {"jc=3\nlisten_port=5\n" + client + "allowed_ip=fd00::2/128\n", true},
      {client + fmt::format("preshared_key={:064}\n", 1), false},
      {"private_key=" + test::TunnelKeys(4).Private + "\n" + client, false},
      {other, false},
  };
  for (const auto& [lines, survives] : cases) {
    Tunnel tunnel;
    ASSERT_TRUE(tunnel.Upload());
    const PeerStatus before = tunnel.Server.FirstPeer();
    tunnel.Server.Configure(lines);
    EXPECT_EQ(tunnel.Download(), survives) << lines;
    EXPECT_EQ(tunnel.Upload(), survives) << lines;
    if (!survives) continue;
    // The client is the last peer named in both cases that survive.
    EXPECT_EQ(tunnel.Server.Engine.Peers().back().LastHandshake, before.LastHandshake);
    // The upload adds one message: a 16-byte header, the packet padded to 112 bytes and a 16-byte
    // tag.
    EXPECT_EQ(tunnel.Server.Engine.Peers().back().ReceivedBytes, before.ReceivedBytes + 144);
  }
}

TEST(WireguardEngine, ANewPrivateKeyWorksOnceThePeerKnowsIt) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  tunnel.Pass(1s);
  tunnel.Server.Keys = test::TunnelKeys(4);
  tunnel.Server.Configure(tunnel.ClientAsPeer());
  // The client has to learn the new public key, since it encrypts its initiation for that key.
  tunnel.Client.Configure(tunnel.ServerAsPeer());
  EXPECT_TRUE(tunnel.Upload() && tunnel.Download());
}

TEST(WireguardEngine, SettingsThatAreNoLongerNamedReturnToTheirDefaults) {
  Tunnel tunnel(
      fmt::format("s1=20\ns2=20\ns3=20\ns4=20\nh1=77\ni1=<r 9>\nheader_protection_key={:064}\n", 1));
  tunnel.Client.Configure(tunnel.ServerAsPeer());
  tunnel.Server.Configure(tunnel.ClientAsPeer());
  EXPECT_TRUE(tunnel.Upload());
  // The very first datagram is a plain initiation of 148 bytes with type 1, so neither a decoy nor
  // padding precedes it.
  EXPECT_THAT(tunnel.FromClient.at(0).Bytes,
              testing::AllOf(SizeIs(148), testing::StartsWith(std::string("\1\0\0\0", 4))));
}

TEST(WireguardEngine, AConfiguredEndpointUndoesRoamingOnlyWhenItChanges) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  // Taken before the server moves, because these lines name its address at the time of the call.
  const std::string asBefore = tunnel.ServerAsPeer();
  tunnel.Server.Address = elsewhere;
  ASSERT_TRUE(tunnel.Download());
  tunnel.Client.Configure(asBefore);
  // The endpoint in the text is the same as last time, so the learned address stays.
  EXPECT_EQ(tunnel.Client.FirstPeer().Endpoint, elsewhere);

  tunnel.Server.Address.Port = 1;
  tunnel.Client.Configure(tunnel.ServerAsPeer());
  EXPECT_TRUE(tunnel.Upload());
}

TEST(WireguardEngine, APrefixThatMovesTakesNoStagedPacketsAlong) {
  Tunnel tunnel;
  tunnel.Client.Engine.Send(UdpPacket("10.0.0.2", "10.0.0.1"));
  // The same prefix is named twice and the later peer gets it. The waiting packet was meant for
  // the server, which may no longer receive it.
  tunnel.Client.Configure(tunnel.ServerAsPeer() +
                          fmt::format("public_key={}\nallowed_ip=0.0.0.0/0\n", test::TunnelKeys(3).Public));
  tunnel.Exchange();
  EXPECT_THAT(tunnel.Client.FirstPeer().AllowedIps, IsEmpty());
  EXPECT_THAT(tunnel.Server.Delivered, IsEmpty());
}

TEST(WireguardEngine, ServesOneAmongTheMostPeers) {
  Tunnel tunnel;
  std::string peers;
  for (std::size_t i = 1; i < mostPeers; ++i)
    peers += fmt::format("public_key={:064x}\nallowed_ip=10.1.{}.{}/32\n", i, i / 256, i % 256);
  tunnel.Server.Configure(peers += tunnel.ClientAsPeer());
  EXPECT_TRUE(tunnel.Upload() && tunnel.Download());
  // Each peer takes two lines, so 65,536 of them fill 131,072, and the next key stands on the line
  // after.
  EXPECT_EQ(ParseConfig(peers + "public_key=" + std::string(64, 'f')).error().Text,
            "line 131073: public_key: more than 65536 peers");
}

// Changes a few bytes, or the length.
std::string mutated(std::string bytes, std::mt19937& random) {
  const std::string original = bytes;
  // Two flips can cancel out and a new length can equal the old one, so it repeats until something
  // differs.
  while (bytes == original) {
    // The new length runs from 0 to 39 above the old one, so a datagram can also become empty.
    if (random() % 4 == 0) bytes.resize(random() % (bytes.size() + 40), static_cast<char>(random()));
    for (int flips = random() % 4; flips > 0 && !bytes.empty(); --flips)
      bytes[random() % bytes.size()] ^= 1 << random() % 8;
  }
  return bytes;
}

TEST(WireguardEngine, MutatedDatagramsHaveNoEffect) {
  // The four header ranges together cover all 32-bit values, so a changed type still falls into
  // some range and the datagram gets further into the engine.
  const std::string everything = fmt::format(
      "jc=2\njmin=10\njmax=200\ns1=12\ns2=40\ns3=25\ns4=17\nh1=0-999999999\nh2=1000000000-1999999999\n"
      "h3=2000000000-2999999999\nh4=3000000000-4294967295\nrandom_trailers=true\nheader_protection_key={:064}"
      "\n",
      1);
  // Running with the same --gtest_random_seed repeats the same changes.
  std::mt19937 random(GTEST_FLAG_GET(random_seed));
  for (const std::string& settings : {std::string(), everything}) {
    Tunnel tunnel(settings);
    ASSERT_TRUE(tunnel.Upload() && tunnel.Download());
    const auto attack = [&](TunnelEnd& end, const std::vector<test::Datagram>& seen) {
      const std::string before = FormatStatus({}, end.Engine.Peers());
      for (int i = 0; i < 20'000; ++i) {
        // This makes 40 seconds for each end and 80 in all, so the session is still below the age
        // of 120 seconds at the final exchange.
        tunnel.Time.Now += 2ms;
        const std::string bytes = mutated(seen[random() % seen.size()].Bytes, random);
        const std::vector exact(bytes.begin(), bytes.end());  // so that a sanitizer sees a read past the end
        end.Receive(elsewhere, {exact.data(), exact.size()});
      }
      EXPECT_THAT(end.Sent, IsEmpty());
      EXPECT_THAT(end.Delivered, IsEmpty());
      EXPECT_EQ(FormatStatus({}, end.Engine.Peers()), before);
    };
    attack(tunnel.Server, tunnel.FromClient);
    attack(tunnel.Client, tunnel.FromServer);
    EXPECT_TRUE(tunnel.Upload() && tunnel.Download());
  }
}

TEST(WireguardEngine, AMutatedIpPacketIsNeverReadPastItsEnd) {
  std::mt19937 random(GTEST_FLAG_GET(random_seed));
  for (int i = 0; i < 20'000; ++i) {
    // These are the sizes of bare headers, 20 or 40 bytes for IP and 8 for UDP, so each cut or
    // flip hits a header.
    const std::string bytes =
        mutated(i % 2 ? UdpPacket("10.0.0.2", "10.0.0.1", 28) : UdpPacket("fd00::2", "fd00::1", 48), random);
    const std::vector<std::uint8_t> exact(bytes.begin(), bytes.end());
    const auto packet = ReadIpPacket(exact);
    // Refusing a packet is a fine result; only one that is accepted must keep within its bytes.
    if (!packet) continue;
    ASSERT_LE(packet->Whole.size(), exact.size());
    ASSERT_LE(packet->Destination.end(), packet->Whole.end());
  }
}

}  // namespace
