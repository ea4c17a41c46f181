// Real connections to another process, some of which end.
#include "core/connections/run_connections.h"

#include <atomic>
#include <list>

#include <gmock/gmock.h>
#include <sys/fsuid.h>

#include "base/threads/context.h"
#include "core/connections/core_sockets.h"
#include "core/connections/echo_process.h"
#include "model/ports.h"
#include "support/temporary_folder.h"

namespace {

using test::EchoClient;
using testing::IsEmpty;
using testing::SizeIs;

constexpr int soon = 100;  // ms, for datagrams that are dropped

class RunConnectionsTest : public testing::Test {
 protected:
  core::Door DoorAt(std::int64_t port, unsigned transports) const {
    return {.Tag = "in", .Protocol = "vless", .Port = port, .Transports = transports};
  }

  void Log(const std::string& email, const std::string& source, const std::string& tag = "in") {
    connections_.Hear(fmt::format("2026/01/02 15:04:05.279923 from {} accepted tcp:a:1 [{} -> out] email: {}",
                                  source, tag, email));
  }
  void Log(const std::string& email, const EchoClient& client) { Log(email, client.Source()); }

  const test::TemporaryFolder folder_;
  const std::string path_ = folder_ / "socket";
  const test::EchoProcess core_{path_};
  const core::Door tcp_ = DoorAt(core_.Port(), Tcp);
  const core::Door udp_ = DoorAt(core_.Port(), Udp);
  std::atomic<UnixMs> now_ = 1;
  core::RunConnections connections_{core::CoreSockets::Of(core_.Id()), [this] { return now_.load(); }};
};

TEST_F(RunConnectionsTest, OnlyTheOneWhoLeavesIsCutOffBehindOneAddress) {
  ASSERT_EQ(connections_.Obstacle(), "");
  for (const char* host : {"127.0.0.1", "::1"}) {
    const EchoClient ann(host, core_.Port(), SOCK_STREAM);
    const EchoClient bob(host, core_.Port(), SOCK_STREAM);
    const EchoClient annAgain(host, core_.Port(), SOCK_STREAM);
    Log("ann", ann);
    Log("ann", annAgain);
    Log("bob", bob);
    EXPECT_THAT(connections_.End(std::vector<core::Leaver>{{"ann", tcp_}, {"nobody", tcp_}}), IsEmpty());
    EXPECT_FALSE(ann.IsServed());
    EXPECT_FALSE(annAgain.IsServed());
    EXPECT_TRUE(bob.IsServed());
    EXPECT_TRUE(EchoClient(host, core_.Port(), SOCK_STREAM).IsServed());
  }
}

// As behind a router, which uses its ports again.
// The server that sends them knows where they are, and from how many addresses.
TEST_F(RunConnectionsTest, ClientsOfRelaysAreNowhere) {
  for (int flow = 0; flow < 2000; ++flow) Log("ann", fmt::format("tcp:127.7.8.9:{}", 30000 + flow));
  EXPECT_THAT(connections_.TakeSightings({"ann"}), IsEmpty());
  EXPECT_EQ(connections_.TakeGreediest(0).Name, "");
  Log("ann", "198.51.100.7:1");
  EXPECT_THAT(connections_.TakeSightings({"ann"}), SizeIs(1));
}

TEST_F(RunConnectionsTest, WhoHadThePortEarlierTakesNobodyAlong) {
  for (const core::Door& door : {tcp_, udp_}) {
    const EchoClient bob("127.0.0.1", core_.Port(), door.Transports == Tcp ? SOCK_STREAM : SOCK_DGRAM);
    Log("ann", bob);
    Log("bob", bob);
    connections_.End(std::vector<core::Leaver>{{"ann", door}});
    EXPECT_TRUE(bob.IsServed());
    // A proxy may have put both into one connection.
    connections_.End(std::vector<core::Leaver>{{.Name = "ann", .Door = door, .IsMissed = true}});
    EXPECT_FALSE(bob.IsServed(soon));
  }
}

// So few in any five minutes that only those which are still open tell.
TEST_F(RunConnectionsTest, WhoOpensManyFlowsSlowlyStandsOutForAsLongAsHeHasThem) {
  std::optional<EchoClient> ann(std::in_place, "127.0.0.1", core_.Port(), SOCK_STREAM);
  const EchoClient bob("127.0.0.1", core_.Port(), SOCK_STREAM);
  const auto openSlowly = [&] {
    for (int i = 0; i < 300; ++i, now_ += 2'000) Log("ann", *ann);
    for (int i = 0; i < 20; ++i) Log("bob", bob);
  };
  openSlowly();
  EXPECT_EQ(connections_.TakeGreediest(0).Name, "ann");
  EXPECT_EQ(connections_.TakeGreediest(0).Name, "");
  openSlowly();
  ann.reset();
  EXPECT_EQ(connections_.TakeGreediest(0).Name, "");
}

TEST_F(RunConnectionsTest, ARemovedInboundTakesItsConnectionsAndNoOthers) {
  const test::EchoProcess other;
  const EchoClient ann("127.0.0.1", core_.Port(), SOCK_STREAM);
  const EchoClient local(path_);
  const EchoClient elsewhere("127.0.0.1", other.Port(), SOCK_STREAM);
  connections_.End(std::vector<core::Leaver>{{"", tcp_}});
  EXPECT_FALSE(ann.IsServed());
  EXPECT_TRUE(local.IsServed());
  EXPECT_TRUE(elsewhere.IsServed());
  connections_.End(std::vector<core::Leaver>{{"", {.Tag = "in", .SocketPath = path_, .Transports = Tcp}}});
  EXPECT_FALSE(local.IsServed());
}

TEST_F(RunConnectionsTest, BehindAProxyThatHidesHisPortAllOfHisInboundEnd) {
  const EchoClient proxy("127.0.0.1", core_.Port(), SOCK_STREAM);
  const EchoClient local(path_);
  const core::Door onSocket{.Tag = "local", .Protocol = "vless", .SocketPath = path_, .Transports = Tcp};
  const std::vector<core::Leaver> ann = {{"ann", tcp_}, {"ann", onSocket}};
  Log("ann", "198.51.100.7:0");
  Log("ann", "@", "local");
  now_ = 3'600'000;
  connections_.End(ann);
  EXPECT_TRUE(proxy.IsServed());  // he left long ago
  EXPECT_TRUE(local.IsServed());
  Log("ann", "198.51.100.7:0");
  Log("ann", "@", "local");
  connections_.End(std::vector<core::Leaver>{{"ann", tcp_, {"198.51.100.7"}}});
  EXPECT_TRUE(proxy.IsServed());  // only one of his addresses was to leave
  connections_.End(ann);
  EXPECT_FALSE(proxy.IsServed());
  EXPECT_FALSE(local.IsServed());
}

TEST_F(RunConnectionsTest, AFallbackWithTheProxyProtocolIsFoundAtTheInboundInFront) {
  const EchoClient ann("127.0.0.1", core_.Port(), SOCK_STREAM);
  const EchoClient bob("127.0.0.1", core_.Port(), SOCK_STREAM);
  Log("ann", ann);
  core::Door behind = DoorAt(1, Tcp);
  connections_.End(std::vector<core::Leaver>{{"ann", behind}});
  EXPECT_TRUE(ann.IsServed());
  behind.AcceptsProxyProtocol = true;
  connections_.End(std::vector<core::Leaver>{{"ann", behind}});
  EXPECT_FALSE(ann.IsServed());
  EXPECT_TRUE(bob.IsServed());
}

// As nginx and HAProxy do it, which run as users of their own.
TEST_F(RunConnectionsTest, WhoComesByAProxyWithTheProxyProtocolIsCutOffThere) {
  if (::geteuid() != 0 || !core::DiagnoseSockets()) GTEST_SKIP() << "needs root, and INET_DIAG_DESTROY";
  ::setfsuid(33);
  const test::EchoProcess proxy;
  ::setfsuid(0);
  const test::EchoProcess remoteLogin;
  const EchoClient ann("127.0.0.1", proxy.Port(), SOCK_STREAM);
  const EchoClient bob("127.0.0.1", proxy.Port(), SOCK_STREAM);
  const EchoClient admin("127.0.0.1", remoteLogin.Port(), SOCK_STREAM);
  Log("ann", ann);
  Log("ann", admin);  // which she has told the inbound herself, past the proxy
  core::Door behind = tcp_;
  behind.AcceptsProxyProtocol = true;
  const std::vector<core::Leaver> surplus{{"ann", behind, {"127.0.0.1"}}};
  EXPECT_THAT(connections_.End(surplus), IsEmpty());
  EXPECT_FALSE(ann.IsServed());
  EXPECT_TRUE(bob.IsServed());
  EXPECT_TRUE(admin.IsServed());
  EXPECT_THAT(connections_.End(surplus), SizeIs(1)) << "she may be connected to a proxy elsewhere";
  EXPECT_THAT(connections_.End(std::vector<core::Leaver>{{"ann", behind}}), IsEmpty())
      << "the core is asked later whether she has gone";
}

TEST_F(RunConnectionsTest, DatagramsAreDroppedForAMinute) {
  std::list<EchoClient> clients;
  for (const char* host : {"127.0.0.1", "::1"}) {
    const EchoClient& ann = clients.emplace_back(host, core_.Port(), SOCK_DGRAM);
    const EchoClient& bob = clients.emplace_back(host, core_.Port(), SOCK_DGRAM);
    const EchoClient& eve = clients.emplace_back(host, core_.Port(), SOCK_DGRAM);
    Log("ann", ann);
    Log("bob", bob);
    Log("eve", eve);
    EXPECT_THAT(connections_.End(std::vector<core::Leaver>{{"ann", udp_}}), IsEmpty());
    EXPECT_FALSE(ann.IsServed(soon));
    EXPECT_TRUE(bob.IsServed());
    now_ += 30'000;
    EXPECT_THAT(connections_.End(std::vector<core::Leaver>{{"bob", udp_}}), IsEmpty());
    now_ += 29'999;
    connections_.Tidy();
    EXPECT_FALSE(ann.IsServed(soon));
    now_ += 1;
    connections_.Tidy();
    EXPECT_TRUE(ann.IsServed());
    EXPECT_FALSE(bob.IsServed(soon));
    EXPECT_TRUE(eve.IsServed());
    now_ += 30'000;
    connections_.Tidy();
    EXPECT_TRUE(bob.IsServed());
  }
}

TEST_F(RunConnectionsTest, WhoIsServedAgainNeedNotWait) {
  const EchoClient ann("127.0.0.1", core_.Port(), SOCK_DGRAM);
  const EchoClient bob("127.0.0.1", core_.Port(), SOCK_DGRAM);
  Log("ann", ann);
  Log("bob", bob);
  connections_.End(std::vector<core::Leaver>{{"ann", udp_, {}, 1}, {"bob", udp_, {}, 2}});
  const core::Door other = DoorAt(core_.Port() + 1, Udp);
  connections_.Readmit(std::vector<core::Leaver>{{"ann", other, {}, 1}, {"ann", udp_, {}, 3}});
  EXPECT_FALSE(ann.IsServed(soon)) << "back on another inbound, and here with a new password";
  connections_.Readmit(std::vector<core::Leaver>{{"ann", udp_, {}, 1}});
  EXPECT_TRUE(ann.IsServed());
  EXPECT_FALSE(bob.IsServed(soon));
}

TEST_F(RunConnectionsTest, ACrowdOnUdpEndsTogether) {
  const EchoClient ann("127.0.0.1", core_.Port(), SOCK_DGRAM);
  const EchoClient bob("127.0.0.1", core_.Port(), SOCK_DGRAM);
  std::vector<core::Leaver> crowd{{"ann", udp_}};
  for (int i = 1; i <= 250; ++i) {
    crowd.push_back({std::to_string(i), udp_});
    Log(crowd.back().Name, fmt::format("198.51.100.{}:{}", i, 40'000 + i));
  }
  Log("ann", ann);
  EXPECT_THAT(connections_.End(crowd), IsEmpty());
  EXPECT_FALSE(ann.IsServed(soon));
  EXPECT_TRUE(bob.IsServed());
}

TEST_F(RunConnectionsTest, TheAddressesNarrowWhoIsMeant) {
  for (const core::Door& door : {tcp_, udp_}) {
    const int type = door.Transports == Tcp ? SOCK_STREAM : SOCK_DGRAM;
    const EchoClient ann("127.0.0.1", core_.Port(), type);
    const EchoClient annAtHome("::1", core_.Port(), type);
    const EchoClient bob("127.0.0.1", core_.Port(), type);
    Log("ann", ann);
    Log("ann", annAtHome);
    const std::vector<std::string> addresses{"127.0.0.1", "[2001:db8::7]"};
    connections_.End(std::vector<core::Leaver>{{"ann", door, addresses}});
    EXPECT_FALSE(ann.IsServed(soon));
    EXPECT_TRUE(annAtHome.IsServed());
    EXPECT_TRUE(bob.IsServed());
    connections_.End(std::vector<core::Leaver>{{"", door, addresses}});
    EXPECT_TRUE(annAtHome.IsServed());
    EXPECT_FALSE(bob.IsServed(soon));
  }
}

// Addresses that are no more than an entry in the log have no open connections.
TEST_F(RunConnectionsTest, AConnectionIsHeardWhileItIsInUse) {
  const EchoClient ann("127.0.0.1", core_.Port(), SOCK_STREAM, "127.0.0.2");
  Log("ann", ann);
  Log("ann", "198.51.100.7:40000");
  Log("ann", "127.0.0.1:40000");  // a proxy on this machine
  Log("bob", "[2001:db8::7]:40000");
  const auto heard = [this](const std::vector<std::string>& watched) {
    std::vector<std::string> names;
    for (const core::Sighting& one : connections_.TakeSightings(watched))
      if (one.Ago.count() < 1000) names.push_back(one.Name + " " + one.Address);
    return names;
  };
  EXPECT_THAT(heard({}), testing::ElementsAre("ann 127.0.0.2", "ann 198.51.100.7", "bob [2001:db8::7]"));
  EXPECT_THAT(heard({}), IsEmpty());
  EXPECT_TRUE(ann.IsServed());
  EXPECT_THAT(heard({"ann", "bob"}), testing::ElementsAre("ann 127.0.0.2"));
}

// Each port that the log names for a client who hops is barred, and nobody else's.
TEST_F(RunConnectionsTest, WhoHasNoRightToBeThereIsEndedAsSoonAsHeComes) {
  connections_.Watch([this](const core::Arrival& arrival) -> std::vector<core::Leaver> {
    if (arrival.Name != "ann" || arrival.Address != "127.0.0.2") return {};
    return {{"ann", tcp_}, {"ann", udp_}};
  });
  for (const int type : {SOCK_STREAM, SOCK_DGRAM})
    for (int hop = 0; hop < 2; ++hop) {
      const EchoClient ann("127.0.0.1", core_.Port(), type, "127.0.0.2");
      const EchoClient bob("127.0.0.1", core_.Port(), type, "127.0.0.2");
      EXPECT_TRUE(ann.IsServed());
      Log("bob", bob);
      Log("ann", ann);
      const Context patience = Context().WithTimeout(std::chrono::seconds(10));
      while (ann.IsServed(soon)) ASSERT_TRUE(patience.Sleep(std::chrono::milliseconds(1)));
      EXPECT_TRUE(bob.IsServed());
    }
}

TEST_F(RunConnectionsTest, WhereAProxyHidesHisPortHeTakesNobodyAlongWheneverHeComes) {
  std::atomic<int> judged = 0;
  core::RunConnections connections(core::CoreSockets::Of(core_.Id()));
  connections.Watch([&](const core::Arrival& arrival) -> std::vector<core::Leaver> {
    ++judged;
    return {{arrival.Name, tcp_}};
  });
  const EchoClient bob("127.0.0.1", core_.Port(), SOCK_STREAM, "127.0.0.2");
  const Context patience = Context().WithTimeout(std::chrono::seconds(10));
  for (int visit = 1; visit <= 3; ++visit) {
    connections.Hear(
        "2026/01/02 15:04:05.279923 from 198.51.100.7:0 accepted tcp:a:1 [in -> out] email: ann");
    while (judged < visit) ASSERT_TRUE(patience.Sleep(std::chrono::milliseconds(1)));
    EXPECT_TRUE(bob.IsServed());
  }
}

TEST_F(RunConnectionsTest, WhatIsInUseWithoutANameEndsAtTheSecondLook) {
  core::Door door = tcp_;
  door.NamesAll = true;
  const EchoClient nameless("127.0.0.1", core_.Port(), SOCK_STREAM, "127.0.0.2");
  const EchoClient bob("127.0.0.1", core_.Port(), SOCK_STREAM, "127.0.0.2");
  const EchoClient proxy("127.0.0.1", core_.Port(), SOCK_STREAM);
  Log("bob", bob);
  const auto look = [&](const core::Door& at) {
    EXPECT_TRUE(bob.IsServed());
    EXPECT_TRUE(proxy.IsServed());
    const bool isServed = nameless.IsServed();
    connections_.EndNameless(std::vector{at});
    now_ += 6'000;
    return isServed;
  };
  EXPECT_TRUE(look(tcp_) && look(tcp_) && look(tcp_)) << "honest connections may have no name there";
  EXPECT_TRUE(look(door) && look(door));
  EXPECT_FALSE(look(door));
}

// The core drops records while its queue for them is full.
TEST_F(RunConnectionsTest, WhoseRecordMayHaveBeenLostIsNotTakenForNameless) {
  core::Door door = tcp_;
  door.NamesAll = true;
  const EchoClient early("127.0.0.1", core_.Port(), SOCK_STREAM, "127.0.0.2");
  for (int i = 0; i < 128; ++i) Log("mia", "127.0.0.3:7");
  const auto look = [&](const EchoClient& client) {
    const bool isServed = client.IsServed();
    connections_.EndNameless(std::vector{door});
    now_ += 6'000;
    return isServed;
  };
  EXPECT_TRUE(look(early) && look(early) && look(early) && look(early));
  const EchoClient late("127.0.0.1", core_.Port(), SOCK_STREAM, "127.0.0.2");
  for (int i = 0; i < 128; ++i, now_ += 5) Log("mia", "127.0.0.3:7");
  EXPECT_TRUE(look(late) && look(late));
  EXPECT_FALSE(look(late)) << "a log without gaps";
  EXPECT_TRUE(early.IsServed());
}

TEST_F(RunConnectionsTest, WhereTheSocketsAreOutOfReachTheKernelEndsConnectionsOverTcp) {
  auto sockets = core::DiagnoseSockets();
  if (!sockets) GTEST_SKIP() << "needs CAP_NET_ADMIN, and a kernel with INET_DIAG_DESTROY";
  core::RunConnections connections(std::move(sockets));
  EXPECT_EQ(connections.Obstacle(), "onlyTcp");
  for (const char* host : {"127.0.0.1", "::1"}) {
    const EchoClient ann(host, core_.Port(), SOCK_STREAM);
    const EchoClient bob(host, core_.Port(), SOCK_STREAM);
    connections.Hear(
        fmt::format("2026/01/02 15:04:05 from {} accepted tcp:a:1 [in -> out] email: ann", ann.Source()));
    EXPECT_THAT(connections.End(std::vector<core::Leaver>{{"ann", tcp_}}), IsEmpty());
    EXPECT_FALSE(ann.IsServed());
    EXPECT_TRUE(bob.IsServed());
    EXPECT_THAT(connections.End(std::vector<core::Leaver>{{"ann", udp_}, {"bob", udp_}}), SizeIs(1));
  }
}

}  // namespace
