#include <gmock/gmock.h>

#include "net/wireguard/tunnel_fixture.h"

namespace {

using namespace net::wireguard;
using namespace std::chrono_literals;
using test::Tunnel;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::Ge;
using testing::IsEmpty;
using testing::Le;
using testing::SizeIs;

constexpr std::size_t initiation = 148;
constexpr std::size_t keepalive = 32;

// When the datagrams of this size were sent, in seconds since the test began.
std::vector<double> timesOf(std::size_t size, const std::vector<test::Datagram>& log) {
  std::vector<double> times;
  for (const test::Datagram& datagram : log)
    if (datagram.Bytes.size() == size) times.push_back((datagram.At - test::FakeTime().Now) / 1.0s);
  return times;
}

std::vector<double> gapsOf(const std::vector<double>& times) {
  std::vector<double> gaps;
  for (std::size_t i = 1; i < times.size(); ++i) gaps.push_back(times[i] - times[i - 1]);
  return gaps;
}

TEST(WireguardTimers, AnUnansweredInitiationIsRepeatedAndThenGivenUp) {
  const struct {
    const char* settings;
    std::size_t initiations;
    double shortestGap, longestGap;
  } cases[] = {
      {"", 20, 5, 5.334},
      {"rekey_timeout=0\nmax_handshake_attempts=0\n", 20, 5, 5.334},
      {"rekey_timeout=2-9\nmax_handshake_attempts=40\n", 42, 2, 9.334},
  };
  for (const auto& [settings, initiations, shortestGap, longestGap] : cases) {
    SCOPED_TRACE(settings);
    Tunnel tunnel(settings);
    tunnel.Broken = true;
    tunnel.Upload();
    tunnel.Upload();
    tunnel.Pass(1h);
    const std::vector<double> gaps = gapsOf(timesOf(initiation, tunnel.FromClient));
    EXPECT_THAT(gaps, AllOf(SizeIs(initiations - 1), Each(AllOf(Ge(shortestGap), Le(longestGap)))));
    EXPECT_GT(std::ranges::max(gaps) - std::ranges::min(gaps), (longestGap - shortestGap) / 4);
    EXPECT_EQ(tunnel.Client.Engine.NextDeadline(), never);

    tunnel.Broken = false;
    EXPECT_TRUE(tunnel.Upload(200)) << "only the new packet arrives";
  }
}

TEST(WireguardTimers, DataGetsOneKeepaliveAndThenAllIsQuiet) {
  for (const char* settings : {"", "content_padding_addition=16\n"}) {
    Tunnel tunnel(settings);
    ASSERT_TRUE(tunnel.Upload(300));
    tunnel.Pass(1h);
    EXPECT_THAT(timesOf(keepalive + (*settings ? 16 : 0), tunnel.FromServer), ElementsAre(10));
    EXPECT_THAT(tunnel.FromClient, SizeIs(2)) << "a keep-alive, padded or not, is not answered";
    EXPECT_EQ(tunnel.Client.Engine.NextDeadline(), never);
    EXPECT_EQ(tunnel.Server.Engine.NextDeadline(), never);
  }
}

TEST(WireguardTimers, DataWithoutAnAnswerBringsANewHandshake) {
  for (const auto& [settings, after] :
       {std::pair("", 15), {"keepalive_timeout=4-20\nrekey_timeout=3\n", 23}}) {
    Tunnel tunnel(settings);
    ASSERT_TRUE(tunnel.Upload());
    tunnel.Server.Configure("");  // as after a restart
    tunnel.Server.Configure(tunnel.ClientAsPeer());
    tunnel.Pass(2s);
    EXPECT_FALSE(tunnel.Upload());
    tunnel.Pass(30s);
    EXPECT_THAT(timesOf(initiation, tunnel.FromClient), ElementsAre(0, after));
    EXPECT_TRUE(tunnel.Upload());
  }
}

TEST(WireguardTimers, OnlyTheInitiatorRekeysAndNoPacketIsLost) {
  for (const auto& [settings, least, most] :
       {std::tuple("", 120, 120), {"rekey_after_time=30-50\n", 30, 50}}) {
    Tunnel tunnel(settings);
    for (int second = 0; second < 600; ++second) {
      ASSERT_TRUE(tunnel.Upload() && tunnel.Download()) << second;
      tunnel.Pass(1s);
    }
    EXPECT_THAT(gapsOf(timesOf(initiation, tunnel.FromClient)),
                AllOf(SizeIs(Ge(4)), Each(AllOf(Ge(least), Le(most)))));
    EXPECT_THAT(timesOf(initiation, tunnel.FromServer), IsEmpty());
  }
}

TEST(WireguardTimers, AnInitiatorThatReceivesRekeysBeforeTheSessionExpires) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  tunnel.Pass(164s);
  EXPECT_TRUE(tunnel.Download());
  tunnel.Pass(1s);
  EXPECT_TRUE(tunnel.Download());
  EXPECT_THAT(timesOf(initiation, tunnel.FromClient), ElementsAre(0, 165));
}

TEST(WireguardTimers, ASessionIsRefusedAfterTheUpperEndOfItsTime) {
  for (const auto& [age, delivered] : {std::pair(199s, 1), {200s, 0}}) {
    Tunnel tunnel("reject_after_time=150-200\n");
    ASSERT_TRUE(tunnel.Upload() && tunnel.Download());
    tunnel.Client.Engine.Send(test::UdpPacket("10.0.0.2", "10.0.0.1"));
    const std::string late = tunnel.Client.TakeSent().at(0).Bytes;
    tunnel.Time.Now += age;
    tunnel.Server.Receive(tunnel.Client.Address, late);
    EXPECT_THAT(tunnel.Server.Delivered, SizeIs(delivered));
  }
}

TEST(WireguardTimers, TheServerBeginsAHandshakeWhenItsSessionHasExpired) {
  Tunnel tunnel;
  EXPECT_FALSE(tunnel.Download());
  EXPECT_THAT(tunnel.FromServer, IsEmpty()) << "it doesn't know yet where the client is";
  ASSERT_TRUE(tunnel.Upload());
  tunnel.Pass(180s);
  EXPECT_TRUE(tunnel.Download());
  EXPECT_THAT(timesOf(initiation, tunnel.FromServer), ElementsAre(180));
}

TEST(WireguardTimers, PersistentKeepaliveConnectsAtOnceAndOutlastsAnOutage) {
  Tunnel tunnel;
  tunnel.Client.Configure(tunnel.ServerAsPeer() + "persistent_keepalive_interval=25\n");
  tunnel.Pass(60s);
  EXPECT_THAT(timesOf(keepalive, tunnel.FromClient), ElementsAre(0, 25, 50));

  tunnel.Broken = true;
  tunnel.Pass(1h);
  const UnixMs before = tunnel.Server.FirstPeer().LastHandshake;
  tunnel.Broken = false;
  tunnel.Pass(26s);
  EXPECT_GT(tunnel.Server.FirstPeer().LastHandshake, before);

  tunnel.Client.Configure(tunnel.ServerAsPeer());
  tunnel.FromClient.clear();
  tunnel.Pass(1h);
  EXPECT_THAT(tunnel.FromClient, IsEmpty());
}

TEST(WireguardTimers, AResponderWhoseResponseWasLostInitiatesByItself) {
  Tunnel tunnel;
  tunnel.Client.Engine.Send(test::UdpPacket("10.0.0.2", "10.0.0.1"));
  tunnel.Server.Receive(tunnel.Client.Address, tunnel.Client.TakeSent().at(0).Bytes);
  tunnel.Server.TakeSent();
  tunnel.Client.Configure("");
  tunnel.Client.Configure(tunnel.ServerAsPeer());

  EXPECT_FALSE(tunnel.Download()) << "the session is not confirmed";
  tunnel.Pass(6s);
  EXPECT_THAT(timesOf(initiation, tunnel.FromServer), ElementsAre(5));
  EXPECT_THAT(tunnel.Client.Delivered, SizeIs(1));
}

TEST(WireguardTimers, AWallClockThatIsSetBackLocksNobodyOut) {
  Tunnel tunnel;
  ASSERT_TRUE(tunnel.Upload());
  tunnel.Time.WallOffset -= 24h / 1ms;
  tunnel.Pass(200s);
  EXPECT_TRUE(tunnel.Upload());
}

TEST(WireguardTimers, TheLongestTimesDoNotOverflow) {
  Tunnel tunnel(
      "rekey_after_time=4294967295\nreject_after_time=4294967295\nkeepalive_timeout=4294967295\n"
      "rekey_timeout=4294967295\n");
  ASSERT_TRUE(tunnel.Upload());
  tunnel.Pass(1000h);
  EXPECT_TRUE(tunnel.Upload());
  EXPECT_THAT(timesOf(initiation, tunnel.FromClient), ElementsAre(0));
}

TEST(WireguardTimers, ACorrectedTimeoutHoldsAtOnce) {
  Tunnel tunnel("rekey_timeout=5000\n");
  tunnel.Broken = true;
  tunnel.Upload();
  tunnel.Broken = false;
  tunnel.Client.Configure(tunnel.ServerAsPeer());
  tunnel.Pass(6s);
  EXPECT_THAT(tunnel.Server.Delivered, SizeIs(1));
}

TEST(WireguardTimers, ManyPeersThatAreDueTogetherAreServedInSeveralRuns) {
  Tunnel tunnel;
  std::string peers;
  for (int i = 0; i < 200; ++i)
    peers += fmt::format("public_key={}\nendpoint=192.0.2.9:{}\npersistent_keepalive_interval=25\n",
                         test::TunnelKeys(100 + i).Public, 1000 + i);
  tunnel.Client.Configure(peers);
  tunnel.Client.Engine.RunTimers();
  EXPECT_LT(tunnel.Client.Sent.size(), 200);
  tunnel.Pass(0s);
  EXPECT_THAT(tunnel.FromClient, SizeIs(200));

  tunnel.Client.Configure("");
  EXPECT_EQ(tunnel.Client.Engine.NextDeadline(), never);
}

}  // namespace
