/*
 * Tests QUIC connections from end to end, with client and served as the two ends of one
 * connection. Options are set and a forwarder is interposed before Connect, and then a test acts
 * on one end and waits with Until for the effect, often at the other. The subjects are exported
 * keys, closing and timeouts, changes of address, datagrams and their queues, and what callbacks
 * may do.
 */
#include "base/random.h"
#include "net/quic/quic_fixture.h"

namespace net::quic {
namespace {

using QuicConnectionTest = QuicTest;
using Cause = Ending::Cause;

TEST_F(QuicConnectionTest, BothEndsExportTheSameKeyForLabelsOfAnyBytes) {
  Connect();
  // The length is given because the label contains zero bytes: 5 special bytes and 11 letters make
  // 16, while without it the string would end after the first byte.
  const std::string label("\1\0\2\xff\0twelve more", 16);
  const std::string key = served->ExportKey(label, "password", 32).Take();
  EXPECT_EQ(key.size(), 32);
  EXPECT_EQ(client->ExportKey(label, "password", 32).value(), key);
  // Differs in the last byte alone, behind the zeros, so a label cut off at a zero would give the
  // same key.
  EXPECT_NE(client->ExportKey(label.substr(0, 15) + "!", "password", 32).value(), key);
  EXPECT_NE(client->ExportKey(label, "Password", 32).value(), key);
  const std::string text = NewUuid(), context(5000, 'p');
  EXPECT_EQ(client->ExportKey(text, context, 32).value(), served->ExportKey(text, context, 32).value());
  EXPECT_EQ(client->ExportKey(text, "", 32).value(), served->ExportKey(text, "", 32).value());
  // A connection that has just been dialled has not finished its handshake, so there is no key to
  // export yet.
  EXPECT_FALSE(Dial()->ExportKey(label, "password", 32));
}

TEST_F(QuicConnectionTest, CodeAndReasonArriveEvenIfTheFirstCloseIsLost) {
  Interpose();
  Connect();
  bool lost = false;
  served->Close(0x100, "authentication failed" + std::string(2000, '.'));
  forwarder->Down = [&](std::string packet) {
    // Packets are encrypted, so the close is told by its size: 256 bytes of the long reason are
    // sent, plus some overhead.
    const bool isClose = packet.size() > 256 && packet.size() < 400;
    // The exchange is true from the second time on, so the first close is dropped and later ones
    // pass.
    return isClose && !std::exchange(lost, true) ? Forwarder::Packets() : Forwarder::Pass(packet);
  };
  // The question is also what brings the close back: an end that has closed answers further
  // packets by repeating it.
  EXPECT_EQ(Ask(*client, "anybody there?"), "the connection has ended");
  EXPECT_TRUE(lost);
  EXPECT_EQ(client->Ended()->By, Cause::Peer);
  EXPECT_EQ(client->Ended()->Code, 0x100);
  EXPECT_EQ(client->Ended()->Reason, served->Ended()->Reason.substr(0, 256));
  EXPECT_EQ(served->Ended()->By, Cause::Us);
}

TEST_F(QuicConnectionTest, SilenceEndsItUnlessItIsKeptAlive) {
  serverOptions.Terms.IdleTimeout = 2s;
  serverOptions.Terms.KeepAlive = 50ms;
  Interpose();
  Connect();
  const Moment start = std::chrono::steady_clock::now();
  // Longer than the idle timeout of 2 s, so the connection is still there only because of the
  // packets that keep it alive.
  Until([&] { return std::chrono::steady_clock::now() > start + 2300ms; });
  EXPECT_FALSE(served->Ended() || client->Ended());

  forwarder->Up = forwarder->Down = Forwarder::Drop;
  Until([&] { return served->Ended() && client->Ended(); });
  EXPECT_EQ(served->Ended()->By, Cause::Timeout);
}

TEST_F(QuicConnectionTest, ATransferSurvivesAChangeOfAddress) {
  const std::function<void()> moves[] = {
      [&] { EXPECT_TRUE(client->Migrate(At("127.0.0.9:0"))); },
      [&] { forwarder->Rebind(); },
  };
  for (const auto& move : moves) {
    // Compares addresses to find the first move, which changes the client's own socket. The second
    // needs a forwarder that can rebind.
    if (&move != moves) Interpose();
    Connect();
    Echo(*served);
    const Endpoint before = served->Remote();
    Talker talker(client->OpenStream(Direction::TwoWay), RandomBytes(2'000'000));
    // Once something has come back, the transfer is under way, and the move falls into the middle
    // of it.
    Until([&] { return !talker.Received.empty(); });
    move();
    Until([&] { return talker.Done(); });
    EXPECT_TRUE(talker.Received == talker.ToSend);
    EXPECT_NE(served->Remote(), before);
  }
}

TEST_F(QuicConnectionTest, DatagramsPassUpToTheLimitOfPathAndPeer) {
  const struct {
    std::size_t IdSize, LargestFrame, Largest;
  } cases[] = {{20, 65535, 1400}, {0, 65535, 1420}, {4, 1279, 1276}};
  for (const auto& each : cases) {
    clientOptions.IdSize = each.IdSize;
    clientOptions.LargestDatagramFrame = each.LargestFrame;
    Connect();
    EXPECT_GE(served->LargestDatagram(), 1156);
    // The limit starts lower and grows as larger packets prove to get through, so it has to be
    // waited for.
    Until([&] { return served->LargestDatagram() == each.Largest; });
    EXPECT_TRUE(served->SendDatagram(std::string(each.Largest + 1, 'x')).error().Is(DatagramTooLarge));
    for (const std::string& datagram : {RandomBytes(each.Largest), std::string(), std::string("x")}) {
      EXPECT_TRUE(served->SendDatagram(datagram));
      EXPECT_TRUE(NextDatagram(*client) == datagram);
    }
  }
  // With frames refused altogether, even an empty datagram is too large.
  clientOptions.LargestDatagramFrame = 0;
  Connect();
  EXPECT_TRUE(served->SendDatagram("").error().Is(DatagramTooLarge));
}

TEST_F(QuicConnectionTest, ADatagramThatNoLongerFitsBlocksNoOther) {
  Connect();
  // 1400 bytes fit only after the path has been probed. Migration starts with a smaller size
  // again, so the datagram at the head of the queue no longer fits and must not hold up the next.
  Until([&] { return client->LargestDatagram() > 1400; });
  EXPECT_TRUE(client->SendDatagram(std::string(1400, 'x')));
  EXPECT_TRUE(client->SendDatagram("small"));
  ASSERT_TRUE(client->Migrate(At("127.0.0.1:0")));
  EXPECT_EQ(NextDatagram(*served), "small");
}

TEST_F(QuicConnectionTest, DatagramQueuesAreBoundedAndStarveNoStream) {
  Connect();
  const std::string datagram(1000, 'x');
  int sent = 0;
  const auto flood = [&] {
    while (client->SendDatagram(datagram)) ++sent;
  };
  flood();
  EXPECT_LT(sent, 600);
  EXPECT_TRUE(client->SendDatagram(datagram).error().Is(DatagramQueueFull));

  Talker talker(client->OpenStream(Direction::OneWay), RandomBytes(1'000'000));
  Talker reader(NextStream(*served), "");
  // The queue is filled again at each check, so the stream has to get through beside a constant
  // flood. More than 3000 datagrams show that these keep moving too.
  Until([&] { return flood(), reader.Done() && sent > 3000; });
  int kept = 0;
  while (served->ReceiveDatagram()) ++kept;
  // None was read until now, so the receiving queue had to drop what exceeds its bound.
  EXPECT_GT(kept, 500);
  EXPECT_LT(kept, 1100);
}

TEST_F(QuicConnectionTest, AnythingMayBeDestroyedInAnyCallback) {
  std::unique_ptr<Stream> first, second;
  const std::function<void()> victims[] = {[&] { first.reset(); }, [&] { second.reset(); },
                                           [&] { served.reset(); }, [&] { server.reset(); }};
  // The bits choose the victims: 5 is binary 101 and destroys first and served. From 1 to 15 that
  // covers every combination but the empty one, each in a callback of a stream and of the
  // connection.
  for (int chosen = 1; chosen < 16; ++chosen) {
    for (const bool inStream : {true, false}) {
      Connect();
      Talker one(client->OpenStream(Direction::TwoWay), "one"),
          two(client->OpenStream(Direction::TwoWay), "two");
      first = NextStream(*served);
      second = NextStream(*served);
      bool called = false;
      const auto destroy = [&] {
        for (int i = 0; i < 4; ++i)
          if (chosen >> i & 1) victims[i]();
        called = true;
      };
      if (inStream) first->OnChange(destroy);
      else served->OnChange(destroy);
      second->OnChange([] {});
      Until([&] { return called; });
      // Destroys whatever is left; resetting an empty pointer does nothing. The client must then
      // see an end made by its peer, whatever went first.
      for (const auto& victim : victims) victim();
      Until([&] { return client->Ended().has_value(); });
      EXPECT_EQ(client->Ended()->By, Cause::Peer);
    }
  }
}

TEST_F(QuicConnectionTest, ConnectionAndStreamsLearnOfTheServersEndAndStayHarmless) {
  Connect();
  Talker talker(client->OpenStream(Direction::TwoWay), "last words");
  const auto stream = NextStream(*served);
  bool connectionKnows = false, streamKnows = false;
  served->OnChange([&] { connectionKnows = served->Ended().has_value(); });
  stream->OnChange([&] { streamKnows = stream->Failure().has_value(); });
  server.reset();
  // No callback may run inside the destruction of the server; they follow later, while Until
  // waits.
  EXPECT_FALSE(connectionKnows || streamKnows);
  Until([&] { return connectionKnows && streamKnows; });

  served->Trust();
  served->Close(1, "again");
  // The second close changes nothing: the code stays 0, from the end of the server, and doesn't
  // become 1.
  EXPECT_EQ(served->Ended()->Code, 0);
  EXPECT_FALSE(served->OpenStream(Direction::OneWay) || served->SendDatagram("x") ||
               served->ExportKey("a", "b", 32));
  EXPECT_EQ(served->Remote().Ip.Text(), "127.0.0.1");
  served.reset();
  // The stream outlives both server and connection: bytes that had arrived can still be read,
  // while a write takes none.
  EXPECT_EQ(stream->Peek(), "last words");
  stream->Consume(4);
  stream->CloseWrite();
  EXPECT_EQ(stream->Write("x"), 0);
}

TEST_F(QuicConnectionTest, AnExceptionInACallbackStallsNothing) {
  Connect();
  Echo(*served);
  client->OnChange([] { throw std::runtime_error("thrown on purpose"); });
  EXPECT_EQ(Ask(*client, "ping"), "ping");
}

}  // namespace
}  // namespace net::quic
