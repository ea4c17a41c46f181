#include "core/live/endings.h"

#include "base/text.h"
#include "core/core_fixture.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// Ends nothing, and tells who was to end.
class Recorded final : public core::Connections {
 public:
  std::vector<core::Unended> End(std::span<const core::Leaver> leavers) override {
    for (const core::Leaver& leaver : leavers)
      Ended.push_back(leaver.Email + " at " + leaver.Door.Tag + " from " + Join(leaver.Addresses, ","));
    if (Refusal.empty()) return {};
    return {{leavers.front(), Refusal}};
  }
  void Readmit(std::span<const core::Leaver>) override {}
  std::string Obstacle() const override { return ""; }

  std::vector<std::string> Ended;
  std::string Refusal;
};

class EndingsTest : public test::CoreTest {
 protected:
  // Returns why a restart must follow.
  std::string CheckAfter(std::chrono::seconds time) {
    connections_->Ended.clear();
    now_ += time;
    const auto api = core::CoreApi::Connect(xray.CurrentProcess()->GetAPIPort()).value();
    return endings_.Check(*api);
  }

  const std::shared_ptr<Recorded> connections_ = std::make_shared<Recorded>();
  core::TrafficCounters counters_;
  core::Config served_{.InboundConfigs = {test::Vless("in-1", {"moved"})}};
  core::Endings::Moment now_{};
  core::Endings endings_{[this] { return connections_; },
                         std::make_shared<const core::Roster>(served_, counters_), [this] { return now_; }};
};

TEST_F(EndingsTest, TellWhatOnlyARestartCanEnd) {
  const core::Leaver ann{"ann", {.Tag = "in-1"}};
  core::Endings notStarted([] { return nullptr; }, nullptr);
  EXPECT_EQ(notStarted.End({ann}), "");
  connections_->Refusal = "operation not permitted";
  EXPECT_EQ(endings_.End({}), "");
  EXPECT_EQ(endings_.End({ann}), R"(client "ann" may still be connected: operation not permitted)");
}

TEST_F(EndingsTest, WhoeverTheCoreStillServesIsLookedForByHisAddresses) {
  Start();
  const auto leaverAt = [](const char* email, const char* protocol) {
    return core::Leaver{email, {.Tag = protocol, .Protocol = protocol}};
  };
  EXPECT_EQ(endings_.End({leaverAt("ann", "vless"), leaverAt("gone", "vless"), leaverAt("moved", "vless"),
                          leaverAt("bob", "wireguard"), leaverAt("eve", "shadowsocks")}),
            "");
  json::object online;
  for (const char* email : {"ann", "moved", "bob", "eve"}) online[email] = {{"192.0.2.1", 7}};
  standin.Set("online", online);
  EXPECT_EQ(CheckAfter(39s), "");
  EXPECT_THAT(connections_->Ended, IsEmpty());
  EXPECT_EQ(CheckAfter(1s), "");
  EXPECT_THAT(connections_->Ended, ElementsAre(" at vless from 192.0.2.1"));
  EXPECT_EQ(CheckAfter(40s), "");
  EXPECT_THAT(connections_->Ended, ElementsAre(" at vless from "));
  EXPECT_EQ(CheckAfter(40s), R"(client "ann" is still connected)");
  EXPECT_EQ(CheckAfter(180s), "");
  EXPECT_THAT(connections_->Ended, ElementsAre("eve at shadowsocks from "));
  EXPECT_EQ(CheckAfter(1h), "");
  EXPECT_THAT(connections_->Ended, ElementsAre("eve at shadowsocks from "));
}

}  // namespace
