/*
 * Runs a client and a server TCP stack against each other and checks what their streams deliver,
 * how they fail and what the stacks still hold afterwards. Packets pass between the stacks through
 * a replaceable wire, so a test can lose, count, change or forge them. The usual course is to
 * start something within On, wait for a condition with Until, and check the outcome within On
 * again. A connection shows up as a talker in client->Connected and another in server->Accepted.
 * Several tests play the peer by hand, with segments passed to Input.
 */
#include "net/netstack/netstack_fixture.h"

namespace net::netstack {
namespace {

using StackTcpTest = NetstackTest;

// The block that this address comes from is reserved for documentation. Nothing here sets the
// server up for it, nor for the IPv6 remotes below.
constexpr std::string_view site = "192.0.2.7:443";

TEST_F(StackTcpTest, BytesArriveUnchangedInBothDirectionsOverAnyWire) {
  // The empty transfer shows that a connection opens and closes without a byte in between. 1280 is
  // the smallest MTU that IPv6 permits.
  const struct {
    std::string_view Remote;
    std::size_t Mtu;
    std::size_t Size;
    netstack::Faults Faults;
  } cases[] = {
      {site, 1420, 0, {}},
      {site, 9000, 3 << 20, {}},
      {"[2001:db8::7]:1", 1280, 1 << 20, {.Lost = 0.01}},
      {site, 1420, 1 << 20, {.Delayed = 0.1, .Doubled = 0.05}},
      {site, 576, 200'000, {.Lost = 0.05, .Delayed = 0.05, .Doubled = 0.02, .Seed = 2}},
  };
  for (const auto& test : cases) {
    // The index of the case. It depends on test being a reference into the array, not a copy.
    SCOPED_TRACE(&test - cases);
    Restart({.Mtu = test.Mtu}, test.Faults);
    // The two texts differ, so that an echo or a swap of directions can't pass.
    const std::string up = Noise(test.Size, 1), down = Noise(test.Size, 2);
    On([&] {
      server->Answer = [&] { return Talker{.Text = down}; };
      client->Connect(test.Remote, {.Text = up});
    });
    // Each side must have seen the other's end, or a text might be compared while it is still
    // growing.
    ASSERT_TRUE(Until([&] { return client->Connected[0].IsDone() && server->HasHeardAll(); }));
    On([&] {
      EXPECT_EQ(server->Accepted[0].Path.Local, EndpointOf(test.Remote));
      // Compared within EXPECT_TRUE, since EXPECT_EQ would print megabytes of noise on a failure.
      EXPECT_TRUE(server->Accepted[0].Heard == up);
      EXPECT_TRUE(client->Connected[0].Heard == down);
      EXPECT_FALSE(client->Connected[0].Stream->Failure());
    });
  }
}

TEST_F(StackTcpTest, OnlyLostSegmentsAreSentAgainEvenIfTheyAreLostTwice) {
  std::map<std::uint32_t, int> copies;
  int surplus = 0;
  On([&] {
    client->Wire = [&](std::string_view packet) {
      const Segment segment = *ParseSegment(*ParsePacket(packet));
      // Copies are told apart by their first sequence number, so data sent again with other
      // boundaries counts as a new segment. Segments without payload stay at 0 and pass.
      const int copy = segment.Payload.empty() ? 0 : ++copies[segment.Sequence];
      // For a payload that starts with '!', copies 1 and 2 are dropped, copy 3 passes, and copy 4
      // is the first surplus one. For the others, copy 2 already is.
      const int losses = segment.Payload.starts_with('!') ? 2 : 0;
      if (copy == 0 || copy > losses) server->Stack->Input(packet);
      surplus += copy > losses + 1;
    };
    std::string text(1 << 20, '.');
    // Each run is longer than two full segments, so some segments begin inside it. The first two
    // runs lie close enough together to be missing from the same window.
    for (const int at : {100'000, 110'000, 500'000}) text.replace(at, 4000, 4000, '!');
    client->Connect(site, {.Text = text});
  });
  ASSERT_TRUE(Until([&] { return server->HasHeardAll(); }));
  On([&] {
    EXPECT_TRUE(server->Accepted[0].Heard == client->Connected[0].Text);
    EXPECT_LE(surplus, 5);  // probes, on a slow machine
    // The wire refers to copies and surplus, which are destroyed before the fixture is.
    client->Wire = nullptr;
  });
}

TEST_F(StackTcpTest, AHalfClosedStreamStillReceivesAndADestroyedOneStillDelivers) {
  const std::string reply = Noise(30'000, 1);
  On([&] {
    // The client closes after its request, but this side stays open, which leaves the connection
    // half closed.
    server->Answer = [] { return Talker{.Closes = false}; };
    client->Connect(site, {.Text = "request"});
  });
  ASSERT_TRUE(Until([&] { return server->HasHeardAll(); }));
  On([&] {
    EXPECT_FALSE(client->Connected[0].IsDone());
    // The client has closed its direction, so nothing more is taken.
    EXPECT_EQ(client->Connected[0].Stream->Write("late"), 0);
    EXPECT_EQ(server->Accepted[0].Stream->Write(reply), reply.size());
    // This must come before the stream is destroyed: it makes the end an orderly one, and the
    // stack then delivers the reply without the stream. Without it the client would see a reset.
    server->Accepted[0].Stream->CloseWrite();
    server->Accepted.clear();
  });
  // The client closed first, so no TIME-WAIT is left to the server and its usage can drop to
  // nothing.
  ASSERT_TRUE(Until([&] { return client->Connected[0].IsDone() && server->Stack->Used() == Usage(); }));
  On([&] {
    EXPECT_TRUE(client->Connected[0].Heard == reply);
    EXPECT_FALSE(client->Connected[0].Stream->Failure());
  });
}

TEST_F(StackTcpTest, AStreamDestroyedWithoutCloseWriteResetsItsPeerWhichKeepsWhatHasArrived) {
  On([&] {
    server->Answer = [] { return Talker{.Text = "so far", .Closes = false}; };
    // Unread, the text stays in the client's stream, where the reset must not destroy it.
    client->Connect(site, {.Reads = false});
  });
  ASSERT_TRUE(Until([&] { return !client->Connected[0].Stream->Peek().empty(); }));
  On([&] { server->Accepted.clear(); });
  ASSERT_TRUE(Until([&] { return client->Connected[0].FailedWith(Reset); }));
  On([&] {
    EXPECT_EQ(client->Connected[0].Stream->Peek(), "so far");
    client->Connected[0].Stream->Consume(6);
    // All 6 bytes are consumed, yet a reset is not an end: a reader must be able to tell a cut
    // text from a complete one.
    EXPECT_FALSE(client->Connected[0].Stream->AtEnd());
  });
}

// It hears why, and that nobody reads the rest.
TEST_F(StackTcpTest, APeerWhoseUploadIsRefusedGetsTheAnswerAndThenAReset) {
  const std::string answer = Noise(300'000, 1);
  for (const double lost : {0., 0.05}) {
    Restart({}, {.Lost = lost});
    On([&] {
      server->Answer = [&] { return Talker{.Text = answer, .Reads = false}; };
      // Far more than the buffers hold, so the upload is still under way when the server drops the
      // stream.
      client->Connect(site, {.Text = Noise(60 << 20, 2)});
    });
    // Written counts what the stream has taken, not what has arrived. With losses, parts of the
    // answer may have to be sent again after the stream is gone.
    ASSERT_TRUE(
        Until([&] { return !server->Accepted.empty() && server->Accepted[0].Written == answer.size(); }));
    On([&] { server->Accepted.clear(); });
    ASSERT_TRUE(Until([&] { return client->Connected[0].FailedWith(Reset); }));
    On([&] {
      EXPECT_TRUE(client->Connected[0].Heard == answer);
      // Less than a third of the 60 MiB was taken before the reset stopped the writer.
      EXPECT_LT(client->Connected[0].Written, 20 << 20);
      EXPECT_EQ(server->Stack->Used(), Usage());
    });
  }
}

TEST_F(StackTcpTest, AConnectionIsRefusedOrTimesOut) {
  On([&] {
    // Only Send is given. With no callback to take connections, the client's attempt is refused.
    server->Stack = Stack::Open(*Loop, {}, {.Send = server->Wire}).Take();
    EXPECT_EQ(server->Stack->Connect(EndpointOf(site), 1s).error().Text, "no route to 192.0.2.7:443");
    // Loopback addresses fail at once, without a stream.
    EXPECT_FALSE(client->Stack->Connect(EndpointOf("127.0.0.1:80"), 1s));
    client->Connect(site);
  });
  ASSERT_TRUE(Until([&] { return client->Connected[0].FailedWith(Refused); }));
  // Without a wire no packet reaches the server, so nobody answers, not even with a refusal.
  On([&] {
    client->Wire = nullptr;
    client->Connect(site, {.Text = "early"}, 50ms);
  });
  ASSERT_TRUE(Until([&] { return client->Connected[1].FailedWith(TimedOut); }));
  On([&] {
    EXPECT_FALSE(client->Connected[1].Stream->IsConnected());
    // A stream takes no text before it is connected, so the writer knows that none of it was sent.
    EXPECT_EQ(client->Connected[1].Written, 0);
  });
}

TEST_F(StackTcpTest, AHandshakeThatIsNeverCompletedExpires) {
  Restart({.Timeouts = {.Handshake = 20ms}});
  On([&] {
    // The answer to the SYN goes nowhere, which leaves the handshake half open.
    server->Wire = nullptr;
    // Paths are written as the receiver sees them: Local is the destination of the packet and
    // Remote its source.
    server->Stack->Input(
        PacketOf({.Path = {EndpointOf(site), EndpointOf("10.8.1.2:9")}, .Flags = Segment::Syn}));
    EXPECT_EQ(server->Stack->Used().Handshakes, 1);
  });
  ASSERT_TRUE(Until([&] { return server->Stack->Used() == Usage(); }));
  // A connection is handed over only after its handshake, so the expired one was never seen.
  On([&] { EXPECT_TRUE(server->Accepted.empty()); });
}

TEST_F(StackTcpTest, ADestroyedStreamDoesNotWaitForEverForAPeerThatNeitherReadsNorCloses) {
  // The first text is delivered whole, and the second gets stuck at the peer's window.
  for (const std::size_t size : {10, 1'060'000}) {
    Restart({.Timeouts = {.Linger = 20ms}});
    On([&] {
      server->Answer = [=] { return Talker{.Text = Noise(size, 1)}; };
      client->Connect(site, {.Reads = false, .Closes = false});
    });
    // The stream has taken all of the text, but the client's window ends at 1 MiB: of 1'060'000
    // bytes at least 11'424 are still waiting in the server.
    ASSERT_TRUE(Until([&] { return !server->Accepted.empty() && server->Accepted[0].Written == size; }));
    On([&] { server->Accepted.clear(); });
    // In one case only the peer's end is missing, in the other its window stays shut as well.
    // Linger has to bound both.
    ASSERT_TRUE(Until([&] { return server->Stack->Used() == Usage(); })) << size;
  }
}

TEST_F(StackTcpTest, AConnectionGivesUpOnASilentPeerWhetherItsWindowIsOpenOrClosed) {
  for (const bool isWindowOpen : {true, false}) {
    // With no time allowed, what is left to delay the failure is the number of attempts, which is
    // checked below.
    Restart({.Timeouts = {.Acknowledgement = 0ms}});
    const Path path{EndpointOf(site), EndpointOf("10.8.1.2:9")};
    const std::uint16_t window = isWindowOpen ? 1000 : 0;
    On([&] {
      server->Answer = [] { return Talker{.Text = "anybody there?", .Closes = false}; };
      // Captured by value, because path and window belong to one round of the loop.
      server->Wire = [host = server, path, window](std::string_view packet) {
        const Segment segment = *ParseSegment(*ParsePacket(packet));
        // The peer completes the handshake and then falls silent. Its own SYN had number 0 and
        // used it up, so it goes on with 1.
        if (segment.Has(Segment::Syn))
          host->Stack->Input(PacketOf({path, 1, segment.Sequence + 1, Segment::Ack, window}));
        if (!segment.Payload.empty()) host->Sent.emplace_back(packet);
      };
      server->Stack->Input(PacketOf({.Path = path, .Flags = Segment::Syn}));
    });
    // This peer sends neither text nor an end, so it is the failure that ends the wait.
    ASSERT_TRUE(Until([&] { return server->HasHeardAll(); }));
    On([&] {
      EXPECT_TRUE(server->Accepted[0].FailedWith(TimedOut));
      // Only packets with payload were kept. A closed window is probed with payload too, so the
      // count applies to both cases.
      EXPECT_GE(server->Sent.size(), 12);
      server->Accepted.clear();
      EXPECT_EQ(server->Stack->Used(), Usage());
    });
  }
}

// It takes back a window that it had opened.
TEST_F(StackTcpTest, APeerWithoutMemoryIsWaitedForAsLongAsItAnswers) {
  Restart({.Timeouts = {.Acknowledgement = 0ms}});
  const Path path{EndpointOf(site), EndpointOf("10.8.1.2:9")};
  int refused = 0;
  On([&] {
    server->Answer = [] { return Talker{.Text = "anybody there?", .Closes = false}; };
    server->Wire = [&, host = server, first = 0u](std::string_view packet) mutable {
      const Segment segment = *ParseSegment(*ParsePacket(packet));
      const bool isGreeting = segment.Has(Segment::Syn);
      // The number of the first byte of text. Acknowledging it again and again says that the peer
      // is alive but has taken nothing.
      if (isGreeting) first = segment.Sequence + 1;
      else if (segment.Payload.empty()) return;
      else ++refused;
      // 1000 in the handshake lets the text out, and 0 in every later answer takes the window
      // back.
      const std::uint16_t window = isGreeting ? 1000 : 0;
      host->Stack->Input(PacketOf({path, 1, first, Segment::Ack, window}));
    };
    server->Stack->Input(PacketOf({.Path = path, .Flags = Segment::Syn}));
  });
  // A failure also ends the wait, through HasHeardAll, and is then caught by the check below.
  ASSERT_TRUE(Until([&] { return refused > 16 || server->HasHeardAll(); }));
  On([&] {
    EXPECT_FALSE(server->Accepted[0].Stream->Failure());
    server->Wire = nullptr;
  });
}

TEST_F(StackTcpTest, AStalledReaderStopsTheWriterAndLosesNothingThoughItsWindowUpdateIsLost) {
  const std::string text = Noise(4 << 20, 1);
  int window = -1;
  On([&] {
    server->Answer = [] { return Talker{.Reads = false}; };
    server->Wire = [&](std::string_view packet) {
      // Drops the packet that reopens a closed window. Of the windows 5, 0, 7, 7 the first 7 is
      // lost and the second gets through, so the writer has to ask again by itself.
      const int before = std::exchange(window, ParseSegment(*ParsePacket(packet))->Window);
      if (before != 0 || window == 0) client->Stack->Input(packet);
    };
    client->Connect(site, {.Text = text});
  });
  ASSERT_TRUE(Until([&] { return window == 0; }));
  On([&] {
    const Talker& writer = client->Connected[0];
    // At most 1.5 MiB of the 4 MiB is taken: what the reader's stack holds and a backlog on this
    // side.
    EXPECT_LT(writer.Written, 3 << 19);
    // Written less Undelivered is what the server has acknowledged. It fills the window of 1 MiB
    // almost completely but never exceeds it.
    EXPECT_LE(writer.Written - writer.Stream->Undelivered(), 1 << 20);
    EXPECT_GT(writer.Written - writer.Stream->Undelivered(), 1'000'000);
    EXPECT_GT(server->Stack->Used().BufferedBytes, 1'000'000);
    server->Accepted[0].Reads = true;
    // Reading has to be started by hand, as nothing new can arrive through a closed window to set
    // it off.
    server->Accepted[0].Pump();
  });
  ASSERT_TRUE(Until([&] { return server->Accepted[0].IsDone(); }));
  On([&] {
    EXPECT_TRUE(server->Accepted[0].Heard == text);
    EXPECT_EQ(server->Stack->Used().BufferedBytes, 0);
  });
  // The last ACKs pass through the wire too, so it may only be taken away after this.
  EXPECT_TRUE(Until([&] { return client->Connected[0].Stream->Undelivered() == 0; }));
  On([&] { server->Wire = nullptr; });
}

// With 256 bytes at a time the text needs at least 118 windows. A sender that waited for room for
// a full segment would never go on.
TEST_F(StackTcpTest, AWindowSmallerThanASegmentLetsEverythingThroughAndTheEndComesLast) {
  const std::string text = Noise(30'000, 1);
  On([&] {
    server->Wire = [&](std::string_view packet) {
      Segment segment = *ParseSegment(*ParsePacket(packet));
      segment.Window = 1;  // one byte in the handshake, and 256 once it is scaled
      client->Stack->Input(PacketOf(segment));
    };
    client->Connect(site, {.Text = text});
  });
  ASSERT_TRUE(Until([&] { return server->HasHeardAll(); }));
  On([&] { EXPECT_TRUE(server->Accepted[0].Heard == text); });
}

TEST_F(StackTcpTest, APeerAtItsLimitOfBytesSlowsDownButStallsNeitherItsOtherFlowsNorOtherPeers) {
  // The bound at the end comes to 262'144 + 327'680 + 10 * 40'960 = 999'424 bytes, while the ten
  // unread uploads alone amount to 3'000'000.
  constexpr std::size_t limit = 256 << 10, stalled = 10;
  Restart({.PeerLimit = {.Flows = 100, .Handshakes = 100, .BufferedBytes = limit}});
  const std::string text = Noise(300'000, 1);
  On([&] {
    server->Answer = [&] { return Talker{.Text = Noise(2 << 20, 2), .Reads = false}; };
    for (std::size_t i = 0; i < stalled; ++i) client->Connect(site, {.Text = text, .Reads = false});
  });
  ASSERT_TRUE(Until(
      [&] { return server->Accepted.size() == stalled && server->Stack->Used().BufferedBytes >= limit; }));
  On([&] {
    // Applies to connections accepted from now on. The ten stalled ones keep their talkers.
    server->Answer = [&] { return Talker{.Text = text}; };
    client->Connect(site, {.Text = text});
    // Over IPv6 the client has another address, and so counts as another peer.
    client->Connect("[2001:db8::7]:443", {.Text = text});
  });
  // The two may be accepted in either order, which doesn't matter as both carry the same text.
  for (const std::size_t i : {stalled, stalled + 1}) {
    ASSERT_TRUE(
        Until([&] { return client->Connected[i].Heard == text && server->Accepted.at(i).Heard == text; }));
  }
  // One write of the longest backlog may overshoot.
  On([&] { EXPECT_LT(server->Stack->Used().BufferedBytes, limit + (320 << 10) + stalled * (40 << 10)); });
}

TEST_F(StackTcpTest, ItTakesSeveralPeersToReachTheTotalLimitOfBytes) {
  Restart({.PeerLimit = {.Flows = 100, .Handshakes = 100, .BufferedBytes = 20'000},
           .TotalLimit = {.Flows = 100, .Handshakes = 100, .BufferedBytes = 30'000}});
  On([&] {
    server->Answer = [] { return Talker{.Reads = false, .Closes = false}; };
    for (int i = 0; i < 10; ++i) client->Connect(site, {.Text = "unread"});
  });
  // Ten texts of 6 bytes count as more than 160'000, so the limits apply to the memory held, not
  // to the text in it.
  ASSERT_TRUE(Until([&] { return server->Stack->Used().BufferedBytes > 160'000; }));
  On([&] {
    for (const auto otherPeer : {"10.8.1.3:80", "10.8.1.4:80"}) server->Connect(otherPeer, {.Closes = false});
  });
  ASSERT_TRUE(Until([&] {
    return server->Connected[0].Stream->IsConnected() && server->Connected[1].Stream->IsConnected();
  }));
  On([&] {
    const std::string text = Noise(15'000, 1);
    // The client alone is far beyond the total limit, yet doesn't shut out this peer. Only after
    // these 15'000 bytes does the next one feel the total, well below its own limit of 20'000.
    EXPECT_EQ(server->Connected[0].Stream->Write(text), text.size());
    EXPECT_LT(server->Connected[1].Stream->Write(text), 5000);
  });
}

TEST_F(StackTcpTest, HandshakesAndFlowsAreLimitedForEachPeerAndInAll) {
  Restart({.PeerLimit = {.Flows = 5, .Handshakes = 3, .BufferedBytes = 1 << 20},
           .TotalLimit = {.Flows = 100, .Handshakes = 7, .BufferedBytes = 1 << 20}});
  On([&] {
    const auto wire = std::exchange(server->Wire, nullptr);
    // Of 49 SYNs from each peer, 3 are kept, then 3 more, and then just one, because 9 would
    // exceed the total of 7.
    for (const auto& [peer, expected] : {std::pair("10.8.1.5", 3), {"10.8.1.6", 6}, {"10.8.1.7", 7}}) {
      for (std::uint16_t port = 1; port < 50; ++port)
        server->Stack->Input(
            PacketOf({.Path = {EndpointOf(site), {IpOf(peer), port}}, .Flags = Segment::Syn}));
      EXPECT_EQ(server->Stack->Used().Handshakes, expected);
    }
    for (const auto peer : {"10.8.1.5", "10.8.1.6", "10.8.1.7"}) server->Stack->EndFlowsOf(IpOf(peer));
    EXPECT_EQ(server->Stack->Used(), Usage());

    // Five succeed although the limit of handshakes is 3: that one concerns only connections
    // opened by the peer.
    for (int i = 0; i < 5; ++i) server->Connect("10.8.1.2:80");
    EXPECT_FALSE(server->Stack->Connect(EndpointOf("10.8.1.2:80"), 1s));
    // Connections in both directions share the limit of flows, so this SYN finds no room either.
    server->Stack->Input(
        PacketOf({.Path = {EndpointOf(site), EndpointOf("10.8.1.2:9")}, .Flags = Segment::Syn}));
    EXPECT_EQ(server->Stack->Used().Flows, 5);
    // Destroying a stream that never connected frees its place at once.
    server->Connected.pop_back();
    EXPECT_TRUE(server->Stack->Connect(EndpointOf("10.8.1.2:80"), 1s));
  });
}

TEST_F(StackTcpTest, ANewConnectionTakesOverAPathInTimeWait) {
  // The client stays open so that the server closes first, which puts TIME-WAIT on the server's
  // side.
  On([&] { client->Connect(site, {.Closes = false}); });
  ASSERT_TRUE(Until([&] { return client->Connected[0].IsDone(); }));
  On([&] { client->Connected[0].Stream->CloseWrite(); });
  ASSERT_TRUE(Until([&] { return server->Accepted[0].IsDone(); }));
  On([&] {
    const Path path = server->Accepted[0].Path;
    server->Accepted.clear();
    // The stream is gone, but the stack still keeps the path.
    EXPECT_EQ(server->Stack->Used(), Usage{.Flows = 1});
    // The count of flows stays at 1: the new handshake replaces the old entry instead of joining
    // it.
    server->Stack->Input(PacketOf({.Path = path, .Flags = Segment::Syn}));
    EXPECT_EQ(server->Stack->Used().Flows, 1);
    EXPECT_EQ(server->Stack->Used().Handshakes, 1);
  });
}

// The ACKs of all that it has sent were lost.
TEST_F(StackTcpTest, APeerThatRepeatsItsLastSegmentsInTimeWaitIsAnswered) {
  const Path path{EndpointOf(site), EndpointOf("10.8.1.2:9")};
  std::uint32_t next = 0;
  int answers = 0;
  const auto send = [&](std::uint32_t sequence, int flags, std::string_view payload) {
    On([&] {
      // Reset before the segment goes in, so that the waits below see only what came after it.
      answers = 0;
      server->Stack->Input(PacketOf({.Path = path,
                                     .Sequence = sequence,
                                     .Acknowledged = next,
                                     .Flags = static_cast<std::uint8_t>(flags),
                                     .Window = 1000,
                                     .Payload = payload}));
    });
  };
  On([&] {
    server->Wire = [&](std::string_view packet) {
      const Segment segment = *ParseSegment(*ParsePacket(packet));
      // The server sends no text here, so only SYN and FIN use up numbers.
      next = segment.Sequence + segment.Has(Segment::Syn) + segment.Has(Segment::Fin);
      ++answers;
    };
  });
  send(0, Segment::Syn, "");
  ASSERT_TRUE(Until([&] { return answers > 0; }));
  // Once connected, the server closes at once. The wait is for its FIN, which the next segments
  // acknowledge.
  send(1, Segment::Ack, "");
  ASSERT_TRUE(Until([&] { return answers > 0; }));
  send(1, Segment::Ack, "bye");
  // "bye" takes the numbers 1 to 3, so the FIN has 4.
  send(4, Segment::Ack | Segment::Fin, "");
  // Each round first waits for the answer to the segment before it. The answer to the last repeat
  // is awaited after the loop.
  for (const auto& [sequence, flags, payload] : {std::tuple(1, 0, "bye"), {4, int(Segment::Fin), ""}}) {
    ASSERT_TRUE(Until([&] { return answers > 0; }));
    send(sequence, Segment::Ack | flags, payload);
  }
  EXPECT_TRUE(Until([&] { return answers > 0; }));
  On([&] { server->Wire = nullptr; });
}

// It has restarted, for example, and its next SYN has a number far from those of the old connection.
TEST_F(StackTcpTest, APeerThatHasForgottenAConnectionOpensANewOneFromTheSamePort) {
  const Path path{EndpointOf(site), EndpointOf("10.8.1.2:9")};
  const auto open = [&](std::uint32_t sequence) {
    On([&] { server->Stack->Input(PacketOf({.Path = path, .Sequence = sequence, .Flags = Segment::Syn})); });
  };
  On([&] {
    // A FIN from the server would draw a reset from the wire below, and end the connection before
    // the second SYN.
    server->Answer = [] { return Talker{.Closes = false}; };
    server->Wire = [host = server, path](std::string_view packet) {
      const Segment segment = *ParseSegment(*ParsePacket(packet));
      // The peer knows only its latest SYN. Whatever else the server sends about the old
      // connection is answered with a reset, at the very number the server expects next.
      const auto reply = segment.Has(Segment::Syn) ? Segment::Ack : Segment::Rst;
      host->Stack->Input(PacketOf({path, segment.Acknowledged, segment.Sequence + 1, reply, 1000}));
    };
  });
  open(0);
  ASSERT_TRUE(Until([&] { return server->Accepted.size() == 1; }));
  open(1 << 30);
  ASSERT_TRUE(Until([&] { return server->Accepted[0].FailedWith(Reset); }));
  // The SYN before it only brought the old connection down. Repeated, as TCP does without an
  // answer, it finds the path free.
  open(1 << 30);
  ASSERT_TRUE(Until([&] { return server->Accepted.size() == 2; }));
}

// It gave up the first connection, or a router has given its port to somebody else.
TEST_F(StackTcpTest, ANewHandshakeFromTheSamePortDoesNotWaitForTheOldOneToExpire) {
  const Path path{EndpointOf(site), EndpointOf("10.8.1.2:9")};
  const auto open = [&](std::uint32_t sequence) {
    On([&] {
      server->Wire = [host = server, path, next = sequence + 1](std::string_view packet) {
        const Segment segment = *ParseSegment(*ParsePacket(packet));
        // An answer to the old SYN acknowledges 1 and gets a reset. One to the new SYN
        // acknowledges (1 << 30) + 1 and completes the handshake.
        const auto reply = segment.Acknowledged == next ? Segment::Ack : Segment::Rst;
        host->Stack->Input(PacketOf({path, segment.Acknowledged, segment.Sequence + 1, reply, 1000}));
      };
      server->Stack->Input(PacketOf({.Path = path, .Sequence = sequence, .Flags = Segment::Syn}));
    });
  };
  On([&] { server->Wire = [](std::string_view) {}; });
  On([&] { server->Stack->Input(PacketOf({.Path = path, .Flags = Segment::Syn})); });
  On([] {});  // its answer is lost
  // The first of the two may do no more than clear the old handshake away.
  for (int i = 0; i < 2; ++i) open(1 << 30);
  EXPECT_TRUE(Until([&] { return server->Accepted.size() == 1; }));
  On([&] { server->Wire = nullptr; });
}

// The way from the client may be too narrow for what its own MTU allows.
TEST_F(StackTcpTest, PeersSendNoLargerPacketsThanTheyAreAskedTo) {
  for (const char* remote : {site.data(), "[2001:db8::7]:443"}) {
    Restart({.LargestFromPeers = 1100});
    std::size_t up = 0, down = 0;
    On([&] {
      client->Wire = [&](std::string_view packet) {
        up = std::max(up, packet.size());
        server->Stack->Input(packet);
      };
      server->Wire = [&](std::string_view packet) {
        down = std::max(down, packet.size());
        client->Stack->Input(packet);
      };
      server->Answer = [] { return Talker{.Text = Noise(100'000, 1)}; };
      client->Connect(remote, {.Text = Noise(100'000, 2)});
    });
    ASSERT_TRUE(Until([&] { return client->Connected[0].IsDone() && server->HasHeardAll(); }));
    // Exactly 1100, as the limit should also be used to the full. It covers the headers, so IPv6
    // leaves 20 bytes less for TCP than IPv4. The way down keeps its full size.
    EXPECT_EQ(up, 1100);
    EXPECT_EQ(down, 1420);
  }
}

TEST_F(StackTcpTest, AnIpv6RouteWithASmallerMtuIsLearntFromItsRouter) {
  const std::string text = Noise(100'000, 1);
  On([&] {
    client->Wire = [&](std::string_view packet) {
      if (packet.size() <= 1300) return server->Stack->Input(packet);
      // The length is spelt out because the literal contains zero bytes. The quoted 100 bytes
      // include the IPv6 and TCP headers, which tell the client which connection is meant.
      const std::string tooBig =
          std::string("\x02\0\0\0\0\0\x05\x14", 8) + std::string(packet.substr(0, 100));
      // The report comes from the router's address, not from that of the server.
      client->Stack->Input(PacketOf(IpOf("2001:db8::1"), IpOf("fd00::2"), Protocol::Icmp6, tooBig));
    };
    client->Connect("[2001:db8::7]:443", {.Text = text});
  });
  EXPECT_TRUE(Until([&] { return !server->Accepted.empty() && server->Accepted[0].Heard == text; }));
}

}  // namespace
}  // namespace net::netstack
