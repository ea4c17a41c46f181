#include "net/netstack/tcp/sender.h"

#include "net/netstack/netstack_fixture.h"

namespace net::netstack {
namespace {

// A sender and a peer that acknowledges what arrives in order. Their time is simulated, so that an hour
// passes in no time.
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
    while (!sender_.IsIdle() && now_ - before < 1h) {
      sender_.Output(now_);
      outbox_->Flush();
      now_ += std::exchange(Pause, 0ms);
      const Moment next = sender_.Deadline();
      now_ = std::max(now_, answers_.empty() ? next : std::min(next, answers_.begin()->first));
      while (!answers_.empty() && answers_.begin()->first <= now_)
        sender_.Input(answers_.extract(answers_.begin()).mapped(), now_);
    }
    return now_ - before;
  }

  // Loses all that is sent from now on for so long.
  void CutFor(Moment::duration time) { restoredAt_ = now_ + time; }

  // The peer tells its window, and from now on drops what exceeds it.
  void Open(std::size_t window) {
    window_ = window;
    answer();
  }

  Moment::duration Trip = 50ms;
  Moment::duration Pause{};  // for which the sender's process stands still once it has sent something

 private:
  void carry(std::string_view packet) {
    const Segment segment = *ParseSegment(*ParsePacket(packet));
    if (now_ < restoredAt_) return;
    const std::size_t size = segment.Payload.size();
    if (segment.Sequence == expected_ && size <= window_) expected_ += size;
    answer();
  }

  void answer() {
    answers_.emplace(now_ + Trip, Segment{.Path = path_,
                                          .Acknowledged = expected_,
                                          .Flags = Segment::Ack,
                                          .Window = static_cast<std::uint16_t>(window_ >> 8)});
  }

  const Path path_{EndpointOf("192.0.2.7:443"), EndpointOf("10.8.1.2:9")};
  const std::shared_ptr<Outbox> outbox_;
  Transmitter transmitter_{*outbox_, path_};
  Sender sender_{transmitter_};
  Moment now_ = Moment() + 1h;
  Moment restoredAt_;
  std::size_t window_ = 8 << 20;
  std::uint32_t expected_ = 1;
  std::multimap<Moment, Segment> answers_;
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
    for (const auto& [before, after] : {std::pair(50ms, 50ms), {50ms, 600ms}, {600ms, 50ms}}) {
      Line line(*Loop);
      line.Trip = before;
      line.Deliver(4 << 20);
      line.CutFor(100s);
      line.Trip = after;
      EXPECT_LT(line.Deliver(4 << 20), 120s) << before << " " << after;
    }
  });
}

// Otherwise the next loss would cost up to a minute.
TEST_F(SenderTest, ALossIsNoticedSoonWhateverHasHappenedBefore) {
  const std::pair<std::string_view, std::function<void(Line&)>> cases[] = {
      {"the process stood still",
       [](Line& line) {
         line.Pause = 10min;
         line.Deliver(3000);
       }},
      {"the peer had no memory",
       [](Line& line) {
         line.Open(0);
         line.Deliver(3000);
         line.Open(8 << 20);
       }},
  };
  On([&] {
    for (const auto& [name, happen] : cases) {
      Line line(*Loop);
      line.Deliver(3000);
      happen(line);
      line.CutFor(1ms);
      EXPECT_LT(line.Deliver(300), 1s) << name;
    }
  });
}

TEST_F(SenderTest, APeerThatTakesBackAPartOfItsWindowGetsSmallerSegments) {
  On([&] {
    Line line(*Loop);
    line.Deliver(3000);
    line.Open(512);
    EXPECT_LT(line.Deliver(3000), 10s);
  });
}

}  // namespace
}  // namespace net::netstack
