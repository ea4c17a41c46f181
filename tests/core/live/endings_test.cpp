#include "core/live/endings.h"

#include "base/text/text.h"
#include "core/core_fixture.h"
#include "core/live/floods.h"
#include "core/live/pauses.h"
#include "model/ports.h"

namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

// Ends nothing, and tells who was to end.
class Recorded final : public core::Connections {
 public:
  std::vector<core::Unended> End(std::span<const core::Leaver> leavers) override {
    for (const core::Leaver& leaver : leavers)
      Ended.push_back(fmt::format("{}{} at {} from {}", leaver.IsMissed ? "missed " : "", leaver.Name,
                                  leaver.Door.Tag, Join(leaver.Addresses, ",")));
    if (Refusal.empty()) return {};
    return {{leavers.front(), Refusal}};
  }
  void Watch(Judge) override {}
  void EndNameless(std::span<const core::Door> doors) override {
    for (const core::Door& door : doors) Ended.push_back("the nameless at " + door.Tag);
  }
  core::Opener TakeGreediest(std::size_t fewest) override {
    return Greediest.Flows < fewest ? core::Opener() : std::exchange(Greediest, {});
  }
  void Readmit(std::span<const core::Leaver>) override {}
  std::vector<core::Sighting> TakeSightings(const std::vector<std::string>&) override { return {}; }
  Result<void> Retire(const net::Endpoint&) override { return {}; }
  std::string Obstacle() const override { return ""; }

  std::vector<std::string> Ended;
  std::string Refusal;
  core::Opener Greediest;
};

class EndingsTest : public test::CoreTest {
 protected:
  static core::Leaver LeaverAt(const char* name, const char* protocol, unsigned transports = Tcp) {
    return {name, {.Tag = protocol, .Protocol = protocol, .Transports = transports}};
  }

  // Returns what ended meanwhile, each once. The client goes on if `isMoving`, and an idle one stays
  // connected.
  std::vector<std::string> Live(std::chrono::seconds time, bool isMoving = true) {
    const auto api = core::CoreApi::Connect(xray.CurrentProcess()->GetAPIPort()).value();
    connections_->Ended.clear();
    for (const auto end = now_ + time; now_ < end;) {
      now_ += 5s;
      bytes_ += isMoving;
      counters_.Take({{"user>>>ann>>>traffic>>>uplink", bytes_}, {"user>>>idle>>>traffic>>>uplink", 7}});
      reason_ = endings_.Check(*api, counters_, [this](auto& name, auto&) { told_.push_back(name); });
    }
    std::ranges::sort(connections_->Ended);
    connections_->Ended.erase(std::ranges::unique(connections_->Ended).begin(), connections_->Ended.end());
    return connections_->Ended;
  }

  const std::shared_ptr<Recorded> connections_ = std::make_shared<Recorded>();
  core::TrafficCounters counters_;
  const std::shared_ptr<core::Roster> served_ =
      std::make_shared<core::Roster>(core::Config{.InboundConfigs = {test::Vless("in-1", {"moved"})}});
  core::Endings::Moment now_{};
  core::Endings endings_{[this] { return connections_; }, served_, [this] { return now_; }};
  std::int64_t bytes_ = 0;
  std::string reason_;  // why a restart must follow
  std::vector<std::string> told_;
};

TEST_F(EndingsTest, TellWhatOnlyARestartCanEnd) {
  const core::Leaver ann{"ann", {.Tag = "in-1"}};
  core::Endings notStarted([] { return nullptr; }, nullptr);
  EXPECT_EQ(notStarted.End({ann}), "");
  connections_->Refusal = "operation not permitted";
  EXPECT_EQ(endings_.End({}), "");
  EXPECT_EQ(endings_.End({ann}), R"(client "ann" may still be connected: operation not permitted)");
}

TEST_F(EndingsTest, WhoeverGoesOnTakesOthersAlongAsLateAndAsSeldomAsPossible) {
  Start();
  standin.Set("online", json::object{{"ann", {{"192.0.2.1", 7}}}, {"idle", {{"192.0.2.1", 7}}}});
  endings_.End({LeaverAt("ann", "vless"), LeaverAt("idle", "vless")});
  EXPECT_THAT(Live(10s), IsEmpty());
  const std::vector<std::string> his{"the nameless at vless"};
  EXPECT_EQ(Live(20s), his);
  EXPECT_THAT(told_, IsEmpty());
  const std::vector<std::vector<std::string>> steps{
      {"missed ann at vless from "}, {" at vless from 192.0.2.1"}, {" at vless from "}};
  std::size_t count = 0;
  for (const auto& step : steps) {
    std::vector<std::string> expected = his;
    std::ranges::copy(step, std::back_inserter(expected));
    std::ranges::sort(expected);
    EXPECT_EQ(Live(10min), expected);
    EXPECT_EQ(told_.size(), ++count);
    EXPECT_EQ(reason_, "");
  }
  for (int i = 0; i < 10 && reason_.empty(); ++i) Live(5s);
  EXPECT_EQ(reason_, R"(client "ann" is still connected)");
}

TEST_F(EndingsTest, OverUdpNobodyPaysForSomebodyElse) {
  Start();
  const json::object home{{"192.0.2.1", 7}};
  standin.Set("online", json::object{{"ann", home}, {"bob", home}});
  endings_.End({LeaverAt("ann", "hysteria", Udp)});
  const std::vector<std::string> his{"ann at hysteria from ", "the nameless at hysteria"};
  EXPECT_EQ(Live(1h), his);
  standin.Set("online", json::object{{"ann", home}});
  EXPECT_THAT(Live(10s), Contains(" at hysteria from 192.0.2.1"));
  EXPECT_THAT(told_, IsEmpty());

  standin.Set("online", json::object{{"ann", home}, {"bob", home}});
  endings_.End({LeaverAt("ann", "vless")});
  EXPECT_THAT(Live(1h),
              testing::AllOf(Contains("missed ann at vless from "), Contains(" at vless from 192.0.2.1"),
                             Not(Contains(" at vless from ")), Not(Contains(" at hysteria from 192.0.2.1"))));
  EXPECT_EQ(reason_, "");
}

// As after a change of the network during a call.
TEST_F(EndingsTest, WhoseAddressIsUnknownTakesEachInboundAlongOnce) {
  Start();
  endings_.End({LeaverAt("ann", "vless"), LeaverAt("ann", "trojan")});
  Live(15min);
  EXPECT_THAT(connections_->Ended, Contains(" at vless from "));
  EXPECT_THAT(Live(10min), testing::AllOf(Contains(" at trojan from "), Not(Contains(" at vless from "))));
  for (int i = 0; i < 120 && reason_.empty(); ++i) Live(5s);
  EXPECT_EQ(reason_, R"(client "ann" is still connected)");
}

TEST_F(EndingsTest, WhoMovesNothingAndWhoIsServedAgainDisturbNobody) {
  Start();
  standin.Set("online", json::object{{"ann", {{"192.0.2.1", 7}}}});
  endings_.End({LeaverAt("ann", "vless"), LeaverAt("ann", "wireguard")});
  EXPECT_THAT(Live(1h, false), IsEmpty());
  EXPECT_THAT(Live(15s), Contains("the nameless at vless")) << "however late";
  served_->AddUser("vless", "in-1", {{"email", "ann"}, {"id", "A"}});
  EXPECT_THAT(Live(1h), IsEmpty());
}

TEST_F(EndingsTest, OnlyWhoUsesUpTheCoreIsCutOffAndMayReturn) {
  core::Floods floods([this] { return connections_; }, served_, [this] { return now_; });
  core::ProcessorTimes times{1, 1, 1};
  const auto look = [&](core::CoreLoad load, std::size_t flows = 24'000) {
    now_ += 5s;
    load.Processors = times;
    connections_->Ended.clear();
    connections_->Greediest = {"moved", flows};
    const core::Opener flooder = floods.Check([&] { return load; });
    EXPECT_EQ(flooder.Name.empty(), connections_->Ended.empty());
    return !flooder.Name.empty();
  };
  EXPECT_FALSE(look({}));
  EXPECT_TRUE(look({.Descriptors = 0.95}));
  EXPECT_TRUE(look({.Descriptors = 0.95}));
  EXPECT_THAT(served_->UnwelcomeAt({"moved", "in-1", "192.0.2.1"}), IsEmpty());
  EXPECT_FALSE(look({.Memory = 0.95}, 2'000)) << "it comes back late";
  EXPECT_TRUE(look({.Memory = 0.95})) << "he has filled it again";
  now_ += 2min;
  EXPECT_TRUE(look({.Memory = 0.95}, 2'000));
  EXPECT_TRUE(look({.IsSilent = true}));
  EXPECT_FALSE(look({.IsSilent = true}, 2'000)) << "there are other reasons for that";

  const auto lookAfter = [&](core::ProcessorTimes spent) {
    times = {times.Core + spent.Core, times.Busy + spent.Busy, times.All + spent.All};
    return look({});
  };
  EXPECT_TRUE(lookAfter({.Core = 60, .Busy = 95, .All = 100}));
  EXPECT_FALSE(lookAfter({.Core = 40, .Busy = 95, .All = 100})) << "others keep them busy";
  EXPECT_FALSE(lookAfter({.Core = 60, .Busy = 80, .All = 100}));
}

TEST(Pauses, WhoUsesUpTheCoreTwiceWithinAnHourIsKeptOutForAWhile) {
  core::Pauses::Moment now{};
  core::Pauses pauses([&] { return now; });
  EXPECT_FALSE(pauses.Note(1));
  now += 59min;
  EXPECT_FALSE(pauses.Note(2));
  EXPECT_TRUE(pauses.Note(1));
  now += 9min;
  EXPECT_FALSE(pauses.TakeEnded());
  EXPECT_THAT(pauses.Read(), ElementsAre(1));
  now += 1min;
  EXPECT_TRUE(pauses.TakeEnded());
  EXPECT_FALSE(pauses.TakeEnded());
  EXPECT_THAT(pauses.Read(), IsEmpty());
  EXPECT_TRUE(pauses.Note(1));
  now += 61min;
  EXPECT_TRUE(pauses.TakeEnded());
  EXPECT_FALSE(pauses.Note(1)) << "long ago";
}

}  // namespace
