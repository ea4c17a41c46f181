/*
 * Checks what goes beyond a single TCP transfer: stacks side by side, UDP with its fragments, the
 * end of a peer or a whole stack, callbacks that destroy their caller, and packets that must not
 * get in. Tests on the fixture act within On and wait with Until. The test with two sites does so
 * for each site, because a stack is used only on the loop of its own site, and packets between
 * sites are posted to the receiver's loop.
 */
#include "net/netstack/ip/bytes.h"
#include "net/netstack/netstack_fixture.h"

namespace net::netstack {
namespace {

using StackTest = NetstackTest;

constexpr std::string_view site = "192.0.2.7:443";

// Changes the client's port on the way, so that the server sees the same path from every client.
void joinThroughOnePort(Site& home, Host& client, Site& away, Host& server) {
  // Shared by both wires, which outlive this function, and atomic because they may run on
  // different loops.
  const auto port = std::make_shared<std::atomic<std::uint16_t>>();
  // The packet is carried as a string, since a view would not last until the posted task runs. By
  // then the receiver may have ended its stack, hence the check.
  const auto carry = [](Site& site, Host& to, std::string packet) {
    site.Loop->Post([&to, packet = std::move(packet)] {
      if (to.Stack) to.Stack->Input(packet);
    });
  };
  home.On([&] {
    client.Wire = [=, &away, &server](std::string_view packet) {
      // In the receiver's view Remote is the client. Its real port is remembered and replaced by
      // 5000.
      Segment segment = *ParseSegment(*ParsePacket(packet));
      *port = std::exchange(segment.Path.Remote.Port, 5000);
      carry(away, server, PacketOf(segment));
    };
  });
  away.On([&] {
    server.Wire = [=, &home, &client](std::string_view packet) {
      Segment segment = *ParseSegment(*ParsePacket(packet));
      // Already set, as the server has nothing to answer before the client's first packet.
      segment.Path.Local.Port = *port;
      carry(home, client, PacketOf(segment));
    };
  });
}

TEST(StacksTest, EqualPathsOnTwoLoopsDoNotMix) {
  constexpr int pairs = 4;
  Site sites[2];
  // Kept while more hosts are added to the same site, so Add must leave the earlier ones where
  // they are.
  Host *clients[pairs], *servers[pairs];
  // The pairs 0 to 3 connect the sites 0-0, 1-0, 0-1 and 1-1, so each loop runs two clients and
  // two servers, and both kinds of way occur: within a loop and across.
  const auto home = [&](int i) -> Site& { return sites[i % 2]; };
  const auto away = [&](int i) -> Site& { return sites[i / 2]; };
  // Eight different texts, numbered 0 to 3 up and 4 to 7 down, so any mix-up shows.
  const auto up = [](int i) { return Noise(500'000, i); };
  const auto down = [](int i) { return Noise(500'000, pairs + i); };
  for (int i = 0; i < pairs; ++i) {
    home(i).On([&] { clients[i] = &home(i).Add(2); });
    away(i).On([&] {
      servers[i] = &away(i).Add(1);
      // Captured by value, as i has moved on when the connection arrives.
      servers[i]->Answer = [=] { return Talker{.Text = down(i)}; };
    });
    joinThroughOnePort(home(i), *clients[i], away(i), *servers[i]);
  }
  for (int i = 0; i < pairs; ++i) home(i).On([&] { clients[i]->Connect(site, {.Text = up(i)}); });
  for (int i = 0; i < pairs; ++i) {
    EXPECT_TRUE(home(i).Until([&] { return clients[i]->Connected[0].IsDone(); }));
    EXPECT_TRUE(away(i).Until([&] { return servers[i]->Accepted.at(0).IsDone(); }));
    home(i).On([&] { EXPECT_TRUE(clients[i]->Connected[0].Heard == down(i)); });
    away(i).On([&] {
      EXPECT_EQ(servers[i]->Accepted.at(0).Path, (Path{EndpointOf(site), EndpointOf("10.8.1.2:5000")}));
      EXPECT_TRUE(servers[i]->Accepted.at(0).Heard == up(i));
    });
  }
  // All stacks end before the first site is destroyed, since the wires refer to hosts and loops of
  // the other site.
  for (int i = 0; i < pairs; ++i) {
    home(i).On([&] { clients[i]->Stack.reset(); });
    away(i).On([&] { servers[i]->Stack.reset(); });
  }
}

TEST_F(StackTest, FragmentsOfTwoStacksNeverJoin) {
  On([&] {
    // Without a wire the two fragments are collected in Sent.
    client->Wire = nullptr;
    EXPECT_TRUE(client->Stack->SendUdp({EndpointOf("10.8.1.2:9"), EndpointOf(site)}, Noise(2000, 1)));
  });
  ASSERT_TRUE(Until([&] { return client->Sent.size() == 2; }));
  On([&] {
    Host& other = Add(1);
    server->Stack->Input(client->Sent[0]);
    other.Stack->Input(client->Sent[1]);
    EXPECT_TRUE(server->Datagrams.empty() && other.Datagrams.empty());
    // The missing half completes the datagram, though it comes last. So the earlier silence was
    // not due to a bad fragment.
    other.Stack->Input(client->Sent[0]);
    EXPECT_EQ(other.Datagrams.size(), 1);
  });
}

TEST_F(StackTest, DatagramsOfEverySizeReachAnyDestinationAndAreAnsweredFromIt) {
  // With an MTU of 1420, 1392 bytes just fit after 20 of IPv4 and 8 of UDP, and 1393 need
  // fragments, as do 1373 over IPv6 with its 40. 65507 and 65527 are the largest possible
  // payloads.
  const std::pair<std::string_view, std::size_t> cases[] = {{site, 0},
                                                            {site, 1392},
                                                            {site, 1393},
                                                            {site, 65507},
                                                            {"[2001:db8::7]:53", 1373},
                                                            {"[2001:db8::7]:53", 65527}};
  for (const auto& [remote, size] : cases) {
    SCOPED_TRACE(size);
    Restart({});
    std::unique_ptr<UdpFlow> flow;
    std::optional<std::string> reply;
    On([&] {
      flow =
          client->Stack->ConnectUdp(EndpointOf(remote), 20s, {[&](std::string_view bytes) { reply = bytes; }})
              .Take();
      EXPECT_TRUE(flow->Send(Noise(size, 1)));
      // One byte more than either maximum must fail. For the smaller sizes it is a second
      // datagram, which is why the checks below look at the first.
      EXPECT_EQ(flow->Send(Noise(size + 1, 1)).has_value(), size < 65507);
    });
    EXPECT_TRUE(Until([&] { return !server->Datagrams.empty(); }));
    On([&] {
      const auto& [path, bytes] = server->Datagrams.at(0);
      EXPECT_EQ(path.Local, EndpointOf(remote));
      EXPECT_TRUE(bytes == Noise(size, 1));
      EXPECT_TRUE(server->Stack->SendUdp(path, Noise(size, 2)));
      // It doesn't match the flow's remote port, so it must end up in the client's Datagrams and
      // not in reply.
      EXPECT_TRUE(server->Stack->SendUdp({{path.Local.Ip, 1}, path.Remote}, "from another port"));
    });
    EXPECT_TRUE(Until([&] { return client->Datagrams.size() == 1 && reply == Noise(size, 2); }));
    // The flow's callback writes to reply, which is destroyed before flow is, so the flow has to
    // go first.
    On([&] { flow.reset(); });
  }
  On([&] { EXPECT_FALSE(server->Stack->SendUdp({EndpointOf(site), EndpointOf("[fd00::2]:53")}, "mixed")); });
}

TEST_F(StackTest, AUdpFlowEndsWhenItIsIdleRefusedOrClosed) {
  // The new stack in the second case has no callback for datagrams, and therefore refuses them.
  const std::pair<const ErrorKind*, std::function<void()>> cases[] = {
      {&TimedOut, [] {}},
      {&Refused, [&] { server->Stack = Stack::Open(*Loop, {}, {.Send = server->Wire}).Take(); }},
      {&Closed, [&] { client->Stack->EndFlowsOf(EndpointOf(site).Ip); }},
      {&Closed, [&] { client->Stack.reset(); }},
  };
  for (const auto& [kind, cause] : cases) {
    Restart({});
    std::unique_ptr<UdpFlow> flow;
    const auto ended = [&](const Error& error) {
      EXPECT_FALSE(flow->Send("late"));
      // The flow is destroyed from its own callback. The error is read after that, so it must not
      // be part of the flow.
      flow.reset();
      EXPECT_TRUE(error.Is(*kind)) << error.Text;
    };
    On([&] {
      // The other cases get 20s, so that idleness can't be what ends them.
      flow = client->Stack->ConnectUdp(EndpointOf(site), kind == &TimedOut ? 20ms : 20s, {.Ended = ended})
                 .Take();
      EXPECT_TRUE(flow->Send("question"));
      cause();
      // Ended must not be called from within the cause, even when that destroys the stack. It
      // comes later, from the loop.
      EXPECT_TRUE(flow);
    });
    ASSERT_TRUE(Until([&] { return !flow; }));
  }
}

TEST_F(StackTest, EndingAPeerFailsItsFlowsAtOnceAndLeavesNothingForItsSuccessor) {
  On([&] {
    server->Answer = [] { return Talker{.Reads = false, .Closes = false}; };
    for (const auto remote : {site, std::string_view("[2001:db8::7]:443")})
      client->Connect(remote, {.Text = "unread"});
  });
  ASSERT_TRUE(
      Until([&] { return server->Accepted.size() == 2 && server->Stack->Used().BufferedBytes > 20'000; }));
  On([&] {
    // Either connection may have been accepted first. The bool serves as an index: if IPv4 came
    // first, ended is 0 and other is 1.
    const bool v4IsFirst = server->Accepted[0].Path.Remote.Ip.IsV4();
    Talker &ended = server->Accepted[!v4IsFirst], &other = server->Accepted[v4IsFirst];
    // Both secrets are accepted just before the end and must never leave the stack.
    EXPECT_EQ(ended.Stream->Write("secret"), 6);
    EXPECT_TRUE(server->Stack->SendUdp(ended.Path, "secret"));
    server->Stack->EndFlowsOf(IpOf("10.8.1.2"));
    EXPECT_TRUE(ended.FailedWith(Closed));
    // Unlike after a reset by the peer, even text that has arrived is gone.
    EXPECT_EQ(ended.Stream->Peek(), "");
    EXPECT_FALSE(ended.Stream->AtEnd());
    EXPECT_EQ(server->Stack->Used().Flows, 1);
    EXPECT_EQ(other.Stream->Write("public"), 6);
  });
  ASSERT_TRUE(Until(
      [&] { return client->Connected[0].FailedWith(Reset) && client->Connected[1].Heard == "public"; }));
  // "public" was written after the secrets, so they would have had their chance to arrive by now.
  On([&] { EXPECT_TRUE(client->Connected[0].Heard.empty() && client->Datagrams.empty()); });
}

TEST_F(StackTest, StreamsOutliveTheirStackAndHearOfItsEndFromTheLoop) {
  On([&] { client->Connect(site, {.Text = Noise(4 << 20, 1), .Closes = false}); });
  ASSERT_TRUE(Until([&] { return !server->Accepted.empty() && !server->Accepted[0].Heard.empty(); }));
  On([&] {
    Talker& talker = client->Connected[0];
    // The handler destroys the very stream that calls it.
    talker.Stream->OnChange([&] { client->Connected.clear(); });
    client->Stack.reset();
    // Set only after the stack has ended: packets sent during its end are allowed, later ones are
    // not.
    client->Wire = [](std::string_view) { ADD_FAILURE() << "sent after the end"; };
    // The handler must not have run within reset(). An ASSERT, because talker would refer to a
    // destroyed element otherwise.
    ASSERT_EQ(client->Connected.size(), 1);
    EXPECT_TRUE(talker.FailedWith(Closed));
    EXPECT_EQ(talker.Stream->Write("late"), 0);
    talker.Stream->CloseWrite();
  });
  EXPECT_TRUE(Until([&] { return client->Connected.empty(); }));
}

// Otherwise it would wait for minutes, as it has nothing to send.
TEST_F(StackTest, APeerThatOnlyListensLearnsAtOnceThatTheStackHasEnded) {
  On([&] {
    server->Answer = [] { return Talker{.Text = "news", .Closes = false}; };
    client->Connect(site, {.Closes = false});
  });
  // The text shows that the connection is up before the stack goes.
  ASSERT_TRUE(Until([&] { return client->Connected[0].Heard == "news"; }));
  On([&] { server->Stack.reset(); });
  EXPECT_TRUE(Until([&] { return client->Connected[0].FailedWith(Reset); }));
}

// Whatever the server's n-th callback is, it does the damage.
TEST_F(StackTest, AnyCallbackMayDestroyTheStreamsOrTheStack) {
  std::vector<std::unique_ptr<TcpStream>> streams;
  const std::function<void()> damages[] = {
      [&] { streams.clear(); },
      [&] { server->Stack.reset(); },
      [&] { server->Stack->EndFlowsOf(IpOf("10.8.1.2")); },
      [&] { server->Stack.reset(), streams.clear(); },
  };
  int callsLeft = 0;
  for (const auto& damage : damages) {
    // With n = 2 the calls find 2, 1 and 0, and the third does the damage. After that the count is
    // negative, so it happens only once.
    const auto count = [&] {
      if (callsLeft-- == 0) damage();
    };
    const auto accept = [&](const Path&, std::unique_ptr<TcpStream> stream) {
      // The reference is to the stream itself, as the pointer is moved away below. It echoes until
      // nothing is left to read or no more is taken. count() comes last because it may destroy the
      // stream and this handler with it.
      stream->OnChange([&, &stream = *stream] {
        while (const std::size_t taken = stream.Write(stream.Peek())) stream.Consume(taken);
        count();
      });
      // Stored before counting, so that the damage can hit this stream too.
      streams.push_back(std::move(stream));
      count();
    };
    const auto send = [&](std::string_view packet) {
      client->Stack->Input(packet);
      count();
    };
    for (int n = 0; n < 25; ++n) {
      Restart({});
      On([&] {
        callsLeft = n;
        server->Stack = Stack::Open(*Loop, {}, {send, count, accept, [&](auto&&...) { count(); }}).Take();
        EXPECT_TRUE(client->Stack->SendUdp({EndpointOf("10.8.1.2:9"), EndpointOf(site)}, Noise(2000, 1)));
        for (int i = 0; i < 2; ++i) client->Connect(site, {.Text = Noise(50'000, 1)});
      });
      // Below zero means that the damage has been done.
      EXPECT_TRUE(Until([&] { return callsLeft < 0; }));
      On([&] {
        // All that still calls the lambdas above has to end before they go out of scope.
        streams.clear();
        server->Stack.reset();
        client->Stack.reset();
      });
    }
  }
}

TEST_F(StackTest, ForgedAndDamagedPacketsAreDropped) {
  const std::string datagram("\0\1\0\2\0\x09\0\0x", 9);
  const auto between = [&](std::string_view source, std::string_view destination) {
    return PacketOf(IpOf(source), IpOf(destination), Protocol::Udp, datagram);
  };
  // Offsets include the IP header of 20 or 40 bytes: 26 and 46 are the UDP checksum, and 28 is the
  // payload over IPv4. No checksum is adjusted.
  const auto changed = [](std::string packet, std::size_t at, std::string_view bytes) {
    return packet.replace(at, bytes.size(), bytes);
  };
  const std::string v4 = between("10.8.1.2", "192.0.2.7"), v6 = between("fd00::2", "2001:db8::7");
  const auto withExtension = [&](char type, std::string_view extension) {
    std::string packet = changed(v6, 6, {&type, 1}).insert(40, extension);
    // The length without the fixed header grows from 9 to 17 with an extension of 8 bytes. The UDP
    // checksum stays right, as it doesn't cover extensions.
    Write16(&packet[4], packet.size() - 40);
    return packet;
  };
  // Its checksum is right for the addresses that it claims.
  const std::string mapped = v6.substr(0, 8) + std::string(10, '\0') + "\xff\xff" + v4.substr(12, 4) +
                             std::string(10, '\0') + "\xff\xff" + v4.substr(16);
  const std::tuple<std::string_view, std::string, bool> cases[] = {
      {"IPv4 with padding", v4 + "pad", true},
      {"IPv4 without a UDP checksum", changed(v4, 26, {"\0\0", 2}), true},
      {"IPv6 with options", withExtension(60, {"\x11\0\1\4\0\0\0\0", 8}), true},
      {"IPv6 without a UDP checksum", changed(v6, 46, {"\0\0", 2}), false},
      {"IPv6 with hops left", withExtension(43, {"\x11\0\0\1\0\0\0\0", 8}), false},
      {"IPv4 addresses in IPv6", mapped, false},
      {"a damaged header", changed(v4, 8, "\1"), false},
      {"a damaged payload", changed(v4, 28, "y"), false},
      {"cut short", v6.substr(0, v6.size() - 1), false},
      {"to loopback", between("10.8.1.2", "127.0.0.1"), false},
      {"to IPv6 loopback", between("fd00::2", "::1"), false},
      {"to nobody", between("10.8.1.2", "0.0.0.0"), false},
      {"to a group", between("fd00::2", "ff02::1"), false},
      {"from everybody", between("255.255.255.255", "192.0.2.7"), false},
  };
  On([&] {
    for (const auto& [name, packet, arrives] : cases) {
      server->Stack->Input(packet);
      // Input delivers before it returns, so there is no need to wait. The exchange empties the
      // list for the next case, and true stands for exactly one datagram.
      EXPECT_EQ(std::exchange(server->Datagrams, {}).size(), arrives) << name;
    }
  });
}

}  // namespace
}  // namespace net::netstack
