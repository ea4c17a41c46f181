/*
 * Feeds a Receiver batches of hand-made segments and checks the acknowledgements that leave as
 * packets. AcksOf plays one round on the loop: input, consumption, output, an ACK if one is still
 * due, then a flush, upon which the outbox's hook puts packets into packets_ to be parsed back
 * into segments. The connection's state lasts from call to call within a test, so sequence numbers
 * have to go on from what earlier calls delivered.
 */
#include "net/netstack/tcp/receiver.h"

#include "net/netstack/ip/bytes.h"
#include "net/netstack/netstack_fixture.h"

namespace net::netstack {
namespace {

// Receives segments that arrive together, as in one round of a loop, and collects its ACKs.
class ReceiverTest : public testing::Test {
 protected:
  ReceiverTest() {
    transmitter_.Received.Window = 0xffff;  // as told in the handshake
    transmitter_.Agree({.WindowShift = 8, .AllowsSack = true, .Timestamp = 1});
    receiver_.Start({});
  }

  std::vector<Segment> AcksOf(const std::vector<Segment>& segments) {
    packets_.clear();
    loop_->Call([&] {
      for (const Segment& segment : segments) receiver_.Input(segment, Memory::Plenty);
      receiver_.ConsumeAll();
      receiver_.PrepareOutput(Memory::Plenty, {}, 50ms);
      // Runs once a round, so the three ACKs that the first test expects for three segments can't
      // all come from here.
      if (transmitter_.Received.IsAckDue) transmitter_.SendAck();
      outbox_->Flush();
    });
    std::vector<Segment> acks;
    for (const std::string& packet : packets_) acks.push_back(*ParseSegment(*ParsePacket(packet)));
    return acks;
  }

  // In the last ACK, behind the headers and our own timestamp.
  std::uint32_t ReturnedTimestamp() const { return Read32(packets_.back(), 20 + Segment::HeaderSize + 8); }

 private:
  // The order of the members matters: the outbox uses the loop and writes to packets_, the
  // transmitter uses the outbox, and the receiver the transmitter. Destruction goes the other way
  // round.
  const std::unique_ptr<Loop> loop_ = Loop::Start("receiver").Take();
  std::vector<std::string> packets_;
  const std::shared_ptr<Outbox> outbox_ = std::make_shared<Outbox>(
      *loop_, Outbox::Sizes{1420, 1420},
      Outbox::Hooks{[this](std::string_view packet) { packets_.emplace_back(packet); }, [] {}});
  const Path path_{EndpointOf("192.0.2.7:80"), EndpointOf("10.8.1.2:9")};
  Transmitter transmitter_{*outbox_, path_};
  Receiver receiver_{transmitter_};
};

TEST_F(ReceiverTest, AFewSegmentsHaveAnAckEachAndManyShareThem) {
  // A segment carries one byte, so sequence numbers count segments: upload(3, 60) covers 3 to 62,
  // and the last ACK must be 63.
  const auto upload = [](std::uint32_t from, std::uint32_t count) {
    std::vector<Segment> segments;
    for (std::uint32_t i = 0; i < count; ++i) segments.push_back({.Sequence = from + i, .Payload = "."});
    return segments;
  };
  const std::vector<Segment> few = AcksOf(upload(0, 3));
  ASSERT_EQ(few.size(), 3);
  for (std::uint32_t i = 0; i < few.size(); ++i) EXPECT_EQ(few[i].Acknowledged, i + 1);
  const std::vector<Segment> many = AcksOf(upload(3, 60));
  EXPECT_LT(many.size(), 8);
  EXPECT_EQ(many.back().Acknowledged, 63);
}

TEST_F(ReceiverTest, ANeedlessRetransmissionIsReportedBeforeWhatLiesBeyondGaps) {
  // Leaves a gap: 0 to 3 and 8 to 11 have arrived, 4 to 7 have not. The repeated bytes 2 and 3
  // must then come first, as the block 2 to 4, and the island 8 to 12 second.
  AcksOf({{.Payload = "abcd"}, {.Sequence = 8, .Payload = "ijkl"}});
  const std::vector<Segment> acks = AcksOf({{.Sequence = 2, .Payload = "cd"}});
  ASSERT_EQ(acks.size(), 1);
  EXPECT_TRUE(acks[0].ReportsDuplicate());
  const auto blocks = acks[0].SackBlocks();
  EXPECT_EQ(std::pair(blocks[0].Begin, blocks[0].End), std::pair(2u, 4u));
  EXPECT_EQ(std::pair(blocks[1].Begin, blocks[1].End), std::pair(8u, 12u));
}

TEST_F(ReceiverTest, APeerLearnsHowLongItsSegmentsTakeAlsoOnceItHasSentThemAgain) {
  // Segment 8 lies beyond a gap, so 20 is still returned instead of 30. The repeated segment 0
  // brings the newer 40, which the older 35 doesn't replace. Segment 4 continues the data and
  // brings 50.
  const struct {
    std::uint32_t Sequence, Timestamp, Returned;
  } cases[] = {{0, 20, 20}, {8, 30, 20}, {0, 40, 40}, {0, 35, 40}, {4, 50, 50}};
  for (const auto& test : cases) {
    AcksOf({{.Sequence = test.Sequence, .Payload = "data", .Timestamp = test.Timestamp}});
    EXPECT_EQ(ReturnedTimestamp(), test.Returned);
  }
}

// It asks whether the connection still lives, with an empty segment before the next byte.
TEST_F(ReceiverTest, APeerThatStopsInTheMiddleOfAnUploadIsMadeToProbeItsWindow) {
  const auto windowAfter = [this](const Segment& segment) { return AcksOf({segment}).at(0).Window; };
  // The byte before the next one is already acknowledged, so the empty segment brings nothing new
  // and yet must get an ACK; at(0) throws if there is none.
  const auto ask = [&](std::uint32_t next) { return windowAfter({.Sequence = next - 1}); };
  windowAfter({.Payload = "half", .IsPushed = false});
  EXPECT_EQ(ask(4), 0);
  EXPECT_GT(windowAfter({.Sequence = 3, .Payload = "f"}), 0);

  windowAfter({.Sequence = 4, .Payload = "more", .IsPushed = false});
  // A window of zero is told once; the next probe finds it open again.
  EXPECT_EQ(ask(8), 0);
  EXPECT_GT(ask(8), 0);

  windowAfter({.Sequence = 8, .Payload = "end", .IsPushed = true});
  EXPECT_GT(ask(11), 0);

  // The last segment arrived before one that had to be sent again.
  windowAfter({.Sequence = 15, .Payload = "last", .IsPushed = true});
  // Fills 11 to 14, so that data is complete up to 19. This segment has no push flag, but the one
  // that ends the data had it, and that must count.
  windowAfter({.Sequence = 11, .Payload = "lost", .IsPushed = false});
  EXPECT_GT(ask(19), 0);
}

}  // namespace
}  // namespace net::netstack
