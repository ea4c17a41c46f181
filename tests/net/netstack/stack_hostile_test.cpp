// Peers that break the rules. These tests find most under the address sanitizer; --gtest_random_seed varies
// them.
#include <set>

#include "net/netstack/ip/bytes.h"
#include "net/netstack/netstack_fixture.h"

namespace net::netstack {
namespace {

class StackHostileTest : public NetstackTest {
 protected:
  std::uint32_t below(std::uint32_t limit) { return random_() % limit; }
  std::uint32_t oneOf(std::initializer_list<std::uint32_t> values) {
    return values.begin()[below(values.size())];
  }

  std::string mutated(std::string packet) {
    for (int changes = 1 + below(3); changes > 0; --changes)
      packet[below(std::min<std::size_t>(packet.size(), 80))] ^= oneOf({1u << below(8), below(256)});
    if (below(8) == 0) packet.resize(below(packet.size() + 20));

    // Most get their checksums right, or they would all end at the first test.
    auto parsed = ParseQuotedPacket(packet);
    if (!parsed || below(4) == 0) return packet;
    if (!parsed->Fragment)
      return PacketOf(parsed->Source, parsed->Destination, parsed->Protocol, std::string(parsed->Payload));
    std::string mended;
    AppendPacket(mended, *parsed, 0);
    return mended;
  }

  void expectServerStillWorksAndLeaksNothing() {
    On([&] {
      client = &Add(9);
      Join(*client, *server);
      server->Answer = [] { return Talker{.Text = "alive"}; };
      client->Connect("192.0.2.9:80");
    });
    EXPECT_TRUE(Until([&] { return client->Connected[0].Heard == "alive"; }));
    On([&] {
      peers.insert(IpOf("10.8.1.9"));
      for (const Ip& peer : peers) server->Stack->EndFlowsOf(peer);
      EXPECT_EQ(server->Stack->Used(), Usage());
    });
  }

  std::set<Ip> peers;

 private:
  std::mt19937 random_{1u + GTEST_FLAG_GET(random_seed)};
};

TEST_F(StackHostileTest, MutatedPacketsOfLiveConversationsDoNoHarm) {
  int mutations = 0;
  On([&] {
    server->Answer = [] { return Talker{.Text = Noise(20'000, 1)}; };
    for (const auto& [from, to] : {std::pair(client, server), std::pair(server, client)}) {
      from->Wire = [&, to](std::string_view packet) {
        // Replies to mutants are not mutated without end.
        for (int i = below(5) / 2; i > 0 && mutations < 20'000 && (to == server || below(4) == 0);
             --i, ++mutations) {
          const std::string mutant = mutated(std::string(packet));
          if (const auto parsed = ParsePacket(mutant)) peers.insert(parsed->Source);
          to->Stack->Input(mutant);
        }
        to->Stack->Input(packet);
      };
    }
  });
  const auto converse = [&] {
    const auto [own, remote] =
        below(2) ? std::pair("10.8.1.2:9", "192.0.2.7:53") : std::pair("[fd00::2]:9", "[2001:db8::7]:53");
    const Path path{EndpointOf(own), EndpointOf(remote)};
    peers.insert(path.Local.Ip);
    client->Connect(remote, {.Text = Noise(20'000, 2)});
    if (client->Connected.size() > 50) client->Connected.pop_front();
    EXPECT_TRUE(client->Stack->SendUdp(path, Noise(below(5000), 3)));
    const Protocol icmp = path.Local.Ip.IsV4() ? Protocol::Icmp : Protocol::Icmp6;
    const std::string quoted = PacketOf({.Path = path, .Flags = Segment::Ack});
    client->Wire(
        PacketOf(path.Local.Ip, path.Remote.Ip, icmp, char(oneOf({1, 2, 3, 8, 128})) + Noise(7, 4) + quoted));
  };
  // In steps, so that the deadline of Until is for progress and not for the whole work.
  for (int goal = 1000; goal <= 20'000; goal += 1000) {
    ASSERT_TRUE(Until([&] {
      converse();
      return mutations >= goal;
    }));
  }
  On([&] { client->Wire = [](std::string_view) {}; });
  expectServerStillWorksAndLeaksNothing();
}

// The peer's numbers are close enough to the truth to be believed: tiny and shrinking windows,
// acknowledgements of parts of segments, false SACK blocks, options at the wrong time. It falls silent for
// long enough to let timeouts and window probes happen.
TEST_F(StackHostileTest, APeerThatLiesAboutItsConnectionsDoesNoHarm) {
  struct Known {
    std::uint32_t Expected = 0;  // by the server
    std::uint32_t Begin = 0;  // of the server's latest segment
    std::uint32_t End = 0;
    bool IsOpen = false;
    int SilentUntil = 0;  // a round
  };
  Restart({.Timeouts = {.Acknowledgement = 1ms}});
  std::vector<Known> known(200);
  const std::string noise = Noise(3000, 1);
  const auto lie = [&](std::uint16_t port, const Known& state) {
    std::string options("\x02\x04..\x03\x03.\x01\x04\x02\x05\x0a........", 20);
    Write16(&options[2], oneOf({0, 1, 300, 1460, 65535}));
    options[6] = oneOf({0, 0, 7, 255});
    if (below(3) == 0) options.replace(8, 2, "\1\1");
    Write32(&options[12], state.Begin - oneOf({0, below(9000), 1u << 31}));
    Write32(&options[16], state.End + oneOf({0, 0, 1, 1u << 31}));
    const bool opens = !state.IsOpen || below(50) == 0;
    server->Stack->Input(PacketOf({
        .Path = {EndpointOf("192.0.2.7:80"), {IpOf("10.8.1.2"), port}},
        .Sequence = state.Expected + oneOf({0, 0, 0, 0, -1u, below(9000) - 3000, 1 << 20, 1u << 31}),
        .Acknowledged =
            oneOf({state.End, state.End, state.Begin, state.Begin + 1, state.End - below(9000), 0}),
        .Flags = std::uint8_t(opens       ? oneOf({Segment::Syn})
                              : below(30) ? oneOf({Segment::Ack})
                                          : below(24)),
        .Window = std::uint16_t(oneOf({0, 0, 1, below(3000), 65535})),
        .Options = below(4) ? options : std::string_view(),
        .Payload = std::string_view(noise).substr(0, oneOf({0, 0, 1, below(3000)})),
    }));
  };
  peers.insert(IpOf("10.8.1.2"));
  On([&] {
    server->Answer = [&] {
      return Talker{.Text = Noise(oneOf({0, 1, 2, 3000, 50'000}), 2), .Reads = below(2) == 0};
    };
    server->Wire = [&](std::string_view packet) {
      const Segment segment = *ParseSegment(*ParsePacket(packet));
      Known& state = known.at(segment.Path.Local.Port - 1);
      const std::uint32_t size =
          segment.Payload.size() + segment.Has(Segment::Syn) + segment.Has(Segment::Fin);
      if (size > 0) state.End = (state.Begin = segment.Sequence) + size;
      if (segment.Has(Segment::Ack)) state.Expected = segment.Acknowledged;
      state.IsOpen = !segment.Has(Segment::Rst);
    };
  });
  for (int round = 0; round < 300; ++round) {
    On([&] {
      for (Known& state : known) {
        if (round < state.SilentUntil) continue;
        lie(&state - known.data() + 1, state);
        if (below(20) == 0) state.SilentUntil = round + 30;
      }
      if (server->Accepted.size() > known.size()) server->Accepted.pop_front();
    });
  }
  On([&] { EXPECT_FALSE(server->Accepted.empty()); });
  expectServerStillWorksAndLeaksNothing();
}

// Only the address sanitizer sees the fault.
TEST_F(StackHostileTest, AnOptionThatIsCutOffIsNotReadBeyondTheHeader) {
  On([&] {
    server->Wire = nullptr;
    std::uint16_t port = 0;
    for (const std::string_view options : {"\1\1\1\2", "\1\1\1\3", "\1\1\1\4", "\1\1\1\xfe"}) {
      const Path path{EndpointOf("192.0.2.7:80"), {IpOf("10.8.1.2"), ++port}};
      server->Stack->Input(PacketOf({.Path = path, .Flags = Segment::Syn, .Options = options}));
    }
    EXPECT_EQ(server->Stack->Used().Handshakes, port);
  });
}

TEST_F(StackHostileTest, ASegmentWithGuessedNumbersDoesNotCloseTheWindowForGood) {
  const std::pair<std::uint32_t, std::uint32_t> errors[] = {
      {1 << 30, 0}, {1000, 1 << 30}, {1000, -(1 << 30)}};
  for (const auto& [sequenceError, ackError] : errors) {
    Restart({});
    Segment latest;
    On([&] {
      server->Answer = [] { return Talker{.Closes = false}; };
      client->Wire = [&](std::string_view packet) {
        latest = *ParseSegment(*ParsePacket(packet));
        server->Stack->Input(packet);
      };
      client->Connect("192.0.2.7:80", {.Closes = false});
    });
    EXPECT_TRUE(Until([&] { return !server->Accepted.empty(); }));
    On([&] {
      Join(*client, *server);
      server->Stack->Input(PacketOf({.Path = latest.Path,
                                     .Sequence = latest.Sequence + sequenceError,
                                     .Acknowledged = latest.Acknowledged + ackError,
                                     .Flags = Segment::Ack,
                                     .Window = 0}));
      server->Accepted.at(0).Stream->Write("still open");
    });
    ASSERT_TRUE(Until([&] { return client->Connected[0].Heard == "still open"; }));
  }
}

// The peer lets the congestion window grow. From then on it acknowledges only the last segment of each burst,
// which declares all others lost.
TEST_F(StackHostileTest, APeerCannotHaveTheWholeWindowResentForEachAck) {
  constexpr std::uint32_t honestBytes = 300'000;
  const Path path{EndpointOf("192.0.2.7:80"), EndpointOf("10.8.1.2:9")};
  std::optional<std::uint32_t> first;
  std::uint32_t acknowledged = 0;
  SackBlock last;
  int segments = 0;
  On([&] {
    server->Answer = [] { return Talker{.Text = Noise(3 * honestBytes, 1)}; };
    server->Wire = [&](std::string_view packet) {
      const Segment segment = *ParseSegment(*ParsePacket(packet));
      if (segment.Has(Segment::Syn)) first = acknowledged = segment.Sequence + 1;
      if (segment.Payload.empty()) return;
      ++segments;
      last = {segment.Sequence, std::uint32_t(segment.Sequence + segment.Payload.size())};
      if (last.Begin == acknowledged && acknowledged - *first < honestBytes) acknowledged = last.End;
    };
    const std::string_view options = "\2\4\5\x64\3\3\7\1\4\2\1\1";  // MSS 1380, window scale 7, SACK
    server->Stack->Input(PacketOf({.Path = path, .Flags = Segment::Syn, .Options = options}));
  });
  const auto acknowledge = [&] {
    std::string sack = "\1\1\5\x0a........";
    Write32(&sack[4], last.Begin);
    Write32(&sack[8], last.End);
    server->Stack->Input(PacketOf({path, 1, acknowledged, Segment::Ack, 65535, sack}));
  };
  EXPECT_TRUE(Until([&] {
    if (first) acknowledge();
    return first && acknowledged - *first >= honestBytes;
  }));
  int acks = 0;
  EXPECT_TRUE(Until([&] {
    acknowledge();
    return ++acks == 100;
  }));
  On([&] {
    EXPECT_LT(segments, 3000);
    server->Wire = nullptr;
  });
}

// It has many small segments sent at once, and then acknowledges all but the last byte. The records of the
// others are kept.
TEST_F(StackHostileTest, WhatAPeerMakesTheStackHoldCountsAgainstItsLimit) {
  constexpr std::uint32_t size = 600'000;
  const Path path{EndpointOf("192.0.2.7:80"), EndpointOf("10.8.1.2:9")};
  constexpr std::uint32_t segmentSize = 257;
  std::uint32_t first = 0, end = 0, acknowledged = 0;
  const auto acknowledge = [&](std::uint32_t until, std::string_view options = {}) {
    acknowledged = until;
    server->Stack->Input(PacketOf({path, 1, until, Segment::Ack, 65535, options}));
  };
  // Claims to lack one segment. A slow machine, too, sends all others then.
  const auto acknowledgeOthers = [&] {
    std::string options{1, 1, 5, 10};
    options.resize(12);
    Write32(&options[4], acknowledged + segmentSize);
    Write32(&options[8], first + end);
    acknowledge(acknowledged, options);
  };
  // At once, as a while later the stack takes the segment for lost, and forgets what it has sent.
  std::size_t held = 0;
  const auto finish = [&] {
    acknowledge(first + size - 1);
    held = server->Stack->Used().BufferedBytes;
    server->Wire = nullptr;
  };
  On([&] {
    server->Answer = [] { return Talker{.Text = Noise(size, 1), .Closes = false}; };
    server->Wire = [&](std::string_view packet) {
      const Segment segment = *ParseSegment(*ParsePacket(packet));
      const std::uint32_t before = end;
      if (segment.Has(Segment::Syn)) first = segment.Sequence + 1;
      else end = std::max<std::uint32_t>(end, segment.Sequence - first + segment.Payload.size());
      if (end == size && before < size) Loop->Post(finish);
      if (end <= size / 2) acknowledge(first + end);
      else if (first + end > acknowledged + segmentSize) acknowledgeOthers();
    };
    const std::string_view options = "\2\4\1\1\3\3\7\1\4\2\1\1";  // MSS 257, window scale 7, SACK
    server->Stack->Input(PacketOf({.Path = path, .Flags = Segment::Syn, .Options = options}));
  });
  EXPECT_TRUE(Until([&] { return held > 0; }));
  EXPECT_GT(held, 100'000);
}

}  // namespace
}  // namespace net::netstack
