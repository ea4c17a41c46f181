#include "base/random.h"
#include "net/quic/quic_fixture.h"

namespace net::quic {
namespace {

using QuicStreamTest = QuicTest;

// Writes until the stream takes no more, and returns how much it took.
std::size_t fill(Stream& stream) {
  static const std::string block(64 << 10, 'x');
  std::size_t total = 0;
  while (const std::size_t taken = stream.Write(block)) total += taken;
  return total;
}

TEST_F(QuicStreamTest, BytesArriveExactlyDespiteLossAndReordering) {
  for (const Congestion congestion : {Congestion::NewReno, Congestion::Bbr}) {
    Interpose();
    server->SetCongestion(clientOptions.Terms.Congestion = congestion);
    Connect();
    Echo(*served);
    forwarder->Up = Forwarder::Unreliable(0.02);
    forwarder->Down = Forwarder::Unreliable(0.03);
    std::list<Talker> talkers;
    for (const std::size_t size : {0, 1, 511, 512, 513, 40'000, 300'000, 1'000'000})
      talkers.emplace_back(client->OpenStream(Direction::TwoWay), RandomBytes(size));
    Until([&] { return std::ranges::all_of(talkers, &Talker::Done); });
    for (const Talker& talker : talkers)
      EXPECT_TRUE(talker.Received == talker.ToSend) << talker.ToSend.size();
  }
}

TEST_F(QuicStreamTest, ThousandsOfBothKindsOpenAtOnceWithoutWaiting) {
  Connect();
  Echo(*served);
  std::list<Talker> talkers;
  for (const Direction direction : {Direction::OneWay, Direction::TwoWay}) {
    for (int i = 0; i < 4096; ++i) {
      auto stream = client->OpenStream(direction);
      ASSERT_TRUE(stream) << i;
      talkers.emplace_back(std::move(stream), std::string(2000, 'a' + i % 26));
    }
    EXPECT_FALSE(client->OpenStream(direction));
  }
  Until([&] {
    while (!talkers.empty() && talkers.back().Received == talkers.back().ToSend) talkers.pop_back();
    return talkers.size() == 4096;
  });
}

TEST_F(QuicStreamTest, CreditComesBackHoweverAStreamEnds) {
  const std::pair<const char*, void (*)(Stream&)> endings[] = {
      {"a packet without an answer", [](Stream& stream) { stream.Write("packet"), stream.CloseWrite(); }},
      {"only the end", [](Stream& stream) { stream.CloseWrite(); }},
      {"a reset before the first byte", [](Stream&) {}},
      {"a reset with bytes unsent", [](Stream& stream) { stream.Write("packet"); }},
  };
  serverOptions.Terms.Streams = 10;
  for (const Direction direction : {Direction::OneWay, Direction::TwoWay}) {
    for (const auto& [name, use] : endings) {
      SCOPED_TRACE(name);
      Connect();
      Echo(*served);
      int opened = 0;
      client->OnChange([&] {
        for (; auto stream = client->OpenStream(direction); ++opened) use(*stream);
      });
      Until([&] { return opened > 300; });
      client.reset();
    }
  }
}

TEST_F(QuicStreamTest, OnlyThePeersStreamsThatAreDestroyedEarnItCredit) {
  serverOptions.Terms.Streams = 2;
  Connect();
  Echo(*client);
  client->OpenStream(Direction::OneWay)->CloseWrite();
  client->OpenStream(Direction::OneWay)->CloseWrite();
  auto held = NextStream(*served);
  for (int i = 0; i < 5; ++i) {
    served->OpenStream(Direction::OneWay)->CloseWrite();
    EXPECT_EQ(Ask(*served, "ping"), "ping");
  }
  EXPECT_FALSE(client->OpenStream(Direction::OneWay));

  held.reset();
  EXPECT_EQ(Ask(*served, "ping"), "ping");
  EXPECT_TRUE(client->OpenStream(Direction::OneWay));
  EXPECT_FALSE(client->OpenStream(Direction::OneWay));
}

TEST_F(QuicStreamTest, AStalledReaderHoldsBackItsOwnWriterAlone) {
  Connect();
  Talker writer(client->OpenStream(Direction::TwoWay), RandomBytes(3'000'000));
  auto stalled = NextStream(*served);
  Echo(*served);
  const std::string other = RandomBytes(2'000'000);
  EXPECT_TRUE(Ask(*client, other) == other);
  EXPECT_EQ(writer.Sent, 128 << 10);
  EXPECT_EQ(stalled->Peek().size(), writer.Sent);

  Talker reader(std::move(stalled), "");
  Until([&] { return reader.Done(); });
  EXPECT_TRUE(reader.Received == writer.ToSend);
}

TEST_F(QuicStreamTest, UnreadBytesAreBoundedForTheConnectionAndFreedWithTheirStreams) {
  Listen();
  client = Dial();
  Until([&] { return !accepted.empty(); });
  std::vector<std::unique_ptr<Stream>> streams;
  std::size_t written = 0;
  for (int i = 0; i < 200; ++i) {
    Stream& stream = *streams.emplace_back(client->OpenStream(Direction::OneWay));
    stream.OnChange([&] { written += fill(stream); });
    written += fill(stream);
  }
  // A datagram that has been there and back shows that no more credit is on its way.
  const auto settleAt = [&](std::size_t expected) {
    Until([&] { return written >= expected; });
    EXPECT_TRUE(accepted[0]->SendDatagram("ping"));
    NextDatagram(*client);
    EXPECT_EQ(written, expected);
  };
  settleAt(256 << 10);
  accepted[0]->Trust();
  settleAt(16 << 20);

  accepted[0]->OnChange([&] {
    while (accepted[0]->AcceptStream()) continue;
  });
  Until([&] { return streams[0]->Failure().has_value(); });
  Echo(*accepted[0]);
  const std::string more = RandomBytes(1'000'000);
  EXPECT_TRUE(Ask(*client, more) == more);
}

TEST_F(QuicStreamTest, WhatWasWrittenAndClosedArrivesAfterTheStreamIsDestroyed) {
  Interpose();
  Connect();
  forwarder->Up = Forwarder::Unreliable(0.05);
  const std::string bytes = RandomBytes(100'000);
  auto stream = client->OpenStream(Direction::TwoWay);
  ASSERT_EQ(stream->Write(bytes), bytes.size());
  stream->CloseWrite();
  stream.reset();

  // The client has also stopped reading, which must not cost its bytes.
  stream = NextStream(*served);
  Until([&] { return stream->Write("unwanted") == 0 && stream->Peek().size() == bytes.size(); });
  EXPECT_FALSE(stream->Failure());
  Talker reader(std::move(stream), "unwanted");
  Until([&] { return reader.Done(); });
  EXPECT_TRUE(reader.Received == bytes);
  EXPECT_EQ(reader.Stream->Failure().value().Text, "the peer has stopped reading the stream");
}

TEST_F(QuicStreamTest, AStreamDestroyedWithoutItsEndFailsAtThePeer) {
  Connect();
  auto stream = client->OpenStream(Direction::TwoWay);
  fill(*stream);
  Talker peer(NextStream(*served), std::string(5'000'000, 'x'));
  stream.reset();
  Until([&] { return peer.Done(); });
  EXPECT_FALSE(peer.Stream->AtEnd());
  EXPECT_EQ(peer.Stream->Failure().value().Text, "the peer has reset the stream");
  EXPECT_EQ(peer.Stream->Write("x"), 0);
}

TEST_F(QuicStreamTest, OneDirectionGoesOnAfterTheOtherHasEnded) {
  Connect();
  Talker asker(client->OpenStream(Direction::TwoWay), "");
  auto stream = NextStream(*served);
  ASSERT_TRUE(stream->AtEnd());
  Talker answerer(std::move(stream), RandomBytes(2'000'000));
  Until([&] { return asker.Done(); });
  EXPECT_TRUE(asker.Received == answerer.ToSend);
  EXPECT_FALSE(asker.Stream->Failure() || answerer.Stream->Failure());
}

}  // namespace
}  // namespace net::quic
