/*
 * Runs a Sender against a simulated peer and measures in simulated time how long a delivery takes.
 * Deliver lets the sender output and flushes the outbox, whose hook hands packets to carry; the
 * peer's answers wait in answers_ under their time of arrival until Deliver moves now_ there and
 * feeds them back. A Line keeps its state between deliveries, so a test first gives it a history
 * with Trip, Pause, Open or CutFor and then measures one more delivery.
 */
#include "net/netstack/tcp/sender.h"

#include "net/netstack/ip/bytes.h"
#include "net/netstack/netstack_fixture.h"
#include "net/netstack/tcp/receive_buffer.h"

namespace net::netstack {
namespace {

// A sender and its peer. Their time is simulated, so that an hour passes in no time.
class Line {
 public:
  explicit Line(Loop& loop)
      : outbox_(std::make_shared<Outbox>(loop, Outbox::Sizes{1420, 1420},
                                         Outbox::Hooks{[this](auto packet) { carry(packet); }, [] {}})) {
    const Terms terms{.SegmentSize = 1380, .WindowShift = 8, .AllowsSack = true};
    transmitter_.Agree(terms);
    sender_.Start(terms, window_, Trip, 200ms);
  }

  // Returns how long it takes until all is acknowledged, at most an hour.
  Moment::duration Deliver(std::size_t size) {
    const Moment before = now_;
    sender_.Write(Noise(size, 1));
    // The cap ends the loop for a sender that never gets idle. The result is then far above the
    // bounds in the tests, the largest of which is 115 s.
    while (!sender_.IsIdle() && now_ - before < 1h) {
      sender_.Output(now_);
      outbox_->Flush();
      // Comes after the flush and before the answers are read, so that ACKs which arrive during
      // the pause are seen late. The exchange makes it happen once.
      now_ += std::exchange(Pause, 0ms);
      const Moment next = sender_.Deadline();
      // Time jumps to the next event, an answer or the sender's deadline. After a pause both may
      // lie in the past, and max keeps the clock from going back.
      now_ = std::max(now_, answers_.empty() ? next : std::min(next, answers_.begin()->first));
      while (!answers_.empty() && answers_.begin()->first <= now_) {
        const std::string packet = answers_.extract(answers_.begin()).mapped();
        sender_.Input(*ParseSegment(*ParsePacket(packet)), now_);
      }
    }
    return now_ - before;
  }

  // Loses all that is sent from now on for so long.
  void CutFor(Moment::duration time) { restoredAt_ = now_ + time; }

  // The peer tells its window, and from now on drops what exceeds it.
  void Open(std::size_t window) {
    // The news waits in answers_ like any ACK, so the sender learns of it during the next Deliver.
    window_ = window;
    answer();
  }

  Moment::duration Trip = 50ms;
  Moment::duration Pause{};  // for which the sender's process stands still once it has sent something

 private:
  void carry(std::string_view packet) {
    if (now_ < restoredAt_) return;
    const Segment segment = *ParseSegment(*ParsePacket(packet));
    // The first byte of the stream has sequence number 1; the answers add the 1 again.
    const std::uint64_t offset = segment.Sequence - 1, known = received_.Received();
    // A segment that is too large for the window or brings nothing new isn't stored, but still
    // gets an answer.
    if (segment.Payload.size() <= window_ && offset + segment.Payload.size() > known) {
      // Skips what is known already: with 1000 bytes received, a segment of 1000 at offset 500 is
      // stored from 1000 on, without its first 500 bytes.
      latest_ = std::max(offset, known);
      received_.Put(latest_, segment.Payload.substr(latest_ - offset));
      received_.Consume(received_.Readable());
    }
    answer();
  }

  void answer() {
    ReceiveBuffer::Range island[1];
    std::string sack;
    if (received_.Islands(latest_, island)) {
      // Two bytes of padding, then a SACK option (kind 5) of 10 bytes: its own two and one range,
      // whose two ends overwrite the dots at 4 and 8.
      sack = "\1\1\5\x0a........";
      Write32(&sack[4], island[0].Begin + 1);
      Write32(&sack[8], island[0].End + 1);
    }
    answers_.emplace(now_ + Trip, PacketOf({.Path = path_,
                                            .Acknowledged = std::uint32_t(received_.Received() + 1),
                                            .Flags = Segment::Ack,
                                            .Window = std::uint16_t(window_ >> 8),
                                            .Options = sack}));
  }

  const Path path_{EndpointOf("192.0.2.7:443"), EndpointOf("10.8.1.2:9")};
  const std::shared_ptr<Outbox> outbox_;
  Transmitter transmitter_{*outbox_, path_};
  Sender sender_{transmitter_};
  // Later than the default of restoredAt_, so nothing is lost before CutFor is called.
  Moment now_ = Moment() + 1h;
  Moment restoredAt_;
  ReceiveBuffer received_;  // by the peer
  std::uint64_t latest_ = 0;  // the offset that arrived last
  std::size_t window_ = 8 << 20;
  std::multimap<Moment, std::string> answers_;
};

class SenderTest : public testing::Test, public Site {};

TEST_F(SenderTest, ATripThatHasBecomeLongerThanTheTimeoutIsLearnt) {
  On([&] {
    Line line(*Loop);
    line.Deliver(20'000);
    line.Trip = 600ms;
    for (int i = 0; i < 5; ++i) line.Deliver(20'000);
    EXPECT_LT(line.Deliver(20'000), 2 * line.Trip);
  });
}

TEST_F(SenderTest, AfterAnOutageTheRestFollowsSoonWhateverTheTripIsNow) {
  On([&] {
    for (const Moment::duration outage : {200ms, 100'000ms}) {
      for (const auto& [before, after] : {std::pair(50ms, 50ms), {50ms, 600ms}, {150ms, 20ms}}) {
        Line line(*Loop);
        line.Trip = before;
        line.Deliver(4 << 20);
        // The outage begins at the moment from which Deliver measures, so the time it takes is
        // part of the result and of the bound.
        line.CutFor(outage);
        line.Trip = after;
        EXPECT_LT(line.Deliver(400'000), outage + 15s) << outage << ", " << before << ", " << after;
      }
    }
  });
}

// Otherwise the next loss would cost up to a minute.
TEST_F(SenderTest, ALossIsNoticedSoonWhateverHasHappenedBefore) {
  const std::pair<std::string_view, std::function<void(Line&)>> cases[] = {
      {"the process stood still",
       [](Line& line) {
         line.Pause = 10min;
         // The ACKs are due after 50 ms but read after ten minutes. Taken for the time of a trip,
         // that would make the timeout huge.
         line.Deliver(3000);
       }},
      {"the peer had no memory",
       [](Line& line) {
         line.Open(0);
         // Lasts until the cap of an hour, as the peer takes no byte. The 3000 bytes remain to be
         // sent and add to the delivery that is measured.
         line.Deliver(3000);
         line.Open(8 << 20);
       }},
  };
  On([&] {
    for (const auto& [name, happen] : cases) {
      Line line(*Loop);
      line.Deliver(3000);
      happen(line);
      // Time stands still while the sender outputs, so a millisecond is enough to lose the first
      // flight, while what is repeated later gets through.
      line.CutFor(1ms);
      EXPECT_LT(line.Deliver(300), 1s) << name;
    }
  });
}

TEST_F(SenderTest, APeerThatTakesBackAPartOfItsWindowGetsSmallerSegments) {
  On([&] {
    Line line(*Loop);
    line.Deliver(3000);
    // The peer now drops payloads above 512 bytes, though segments of 1380 were agreed. The 3000
    // bytes arrive only if they are cut into at least six pieces.
    line.Open(512);
    EXPECT_LT(line.Deliver(3000), 10s);
  });
}

}  // namespace
}  // namespace net::netstack
