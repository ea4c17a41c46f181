#include "core/live/endings.h"

#include "base/text/text.h"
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
      Ended.push_back(fmt::format("{}{} at {} from {}", leaver.IsMissed ? "missed " : "", leaver.Name,
                                  leaver.Door.Tag, Join(leaver.Addresses, ",")));
    if (Refusal.empty()) return {};
    return {{leavers.front(), Refusal}};
  }
  void Readmit(std::span<const core::Leaver>) override {}
  std::vector<core::Sighting> TakeSightings(const std::vector<std::string>&) override { return {}; }
  Result<void> Retire(const net::Endpoint&) override { return {}; }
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
    return endings_.Check(*api, counters_);
  }

  static core::Leaver LeaverAt(const char* name, const char* protocol) {
    return {name, {.Tag = protocol, .Protocol = protocol}};
  }

  void List(const std::vector<const char*>& names) {
    json::object online;
    for (const char* name : names) online[name] = {{"192.0.2.1", 7}};
    standin.Set("online", online);
  }

  const std::shared_ptr<Recorded> connections_ = std::make_shared<Recorded>();
  core::TrafficCounters counters_;
  const std::shared_ptr<core::Roster> served_ =
      std::make_shared<core::Roster>(core::Config{.InboundConfigs = {test::Vless("in-1", {"moved"})}});
  core::Endings::Moment now_{};
  core::Endings endings_{[this] { return connections_; }, served_, [this] { return now_; }};
};

TEST_F(EndingsTest, TellWhatOnlyARestartCanEnd) {
  const core::Leaver ann{"ann", {.Tag = "in-1"}};
  core::Endings notStarted([] { return nullptr; }, nullptr);
  EXPECT_EQ(notStarted.End({ann}), "");
  connections_->Refusal = "operation not permitted";
  EXPECT_EQ(endings_.End({}), "");
  EXPECT_EQ(endings_.End({ann}), R"(client "ann" may still be connected: operation not permitted)");
}

TEST_F(EndingsTest, WhoeverTheCoreStillServesIsLookedForEverFurther) {
  Start();
  EXPECT_EQ(endings_.End({LeaverAt("ann", "vless"), LeaverAt("gone", "vless"), LeaverAt("moved", "vless"),
                          LeaverAt("bob", "wireguard"), LeaverAt("eve", "shadowsocks")}),
            "");
  List({"ann", "moved", "bob", "eve"});
  EXPECT_EQ(CheckAfter(39s), "");
  EXPECT_THAT(connections_->Ended, IsEmpty());
  for (const char* next : {"missed ann at vless from ", " at vless from 192.0.2.1", " at vless from "}) {
    EXPECT_EQ(CheckAfter(next[0] == 'm' ? 1s : 40s), "");
    EXPECT_THAT(connections_->Ended, ElementsAre(next));
  }
  EXPECT_EQ(CheckAfter(40s), R"(client "ann" is still connected)");
  EXPECT_EQ(CheckAfter(140s), "");
  EXPECT_THAT(connections_->Ended, ElementsAre("eve at shadowsocks from "));
  EXPECT_EQ(CheckAfter(1h), "");
  EXPECT_THAT(connections_->Ended, ElementsAre("eve at shadowsocks from "));
}

// Behind one address, others would be cut off with him.
TEST_F(EndingsTest, ALaterEndIsNoMissedOne) {
  Start();
  List({"ann"});
  const auto isLeftAlone = [&](std::chrono::seconds time) {
    EXPECT_EQ(CheckAfter(time), "");
    return connections_->Ended.empty();
  };
  const json::object ann{{"email", "ann"}, {"id", "A"}};
  endings_.End({LeaverAt("ann", "hysteria")});
  served_->AddUser("vless", "in-1", ann);
  EXPECT_TRUE(isLeftAlone(39s));
  served_->RemoveUser("in-1", "ann");
  EXPECT_TRUE(isLeftAlone(1s)) << "nobody has cut her off yet";
  endings_.End(served_->TakeLeavers());
  EXPECT_TRUE(isLeftAlone(39s));
  EXPECT_FALSE(isLeftAlone(1s)) << "but now she should be gone";
}

TEST_F(EndingsTest, WhoComesByAProxyOnThisMachineIsToldByHisBytes) {
  Start();
  const auto count = [&](std::int64_t bytes) {
    counters_.Take({{"user>>>ann>>>traffic>>>uplink", bytes}, {"user>>>bob>>>traffic>>>uplink", 7}});
  };
  count(1);
  endings_.End({LeaverAt("ann", "vless"), LeaverAt("bob", "vless")});
  count(2);
  CheckAfter(30s);
  count(3);
  CheckAfter(10s);
  EXPECT_THAT(connections_->Ended, ElementsAre("missed ann at vless from "));
  CheckAfter(30s);
  CheckAfter(10s);
  EXPECT_THAT(connections_->Ended, IsEmpty());
}

}  // namespace
