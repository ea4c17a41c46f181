#include "core/live/endings.h"

#include "core/core_fixture.h"

namespace {

using testing::IsEmpty;
using testing::StartsWith;

// A machine that doesn't let the panel end single connections.
class Forbidden final : public core::Connections {
 public:
  std::vector<core::Unended> End(std::span<const core::Leaver> leavers) override {
    return {{leavers.front(), "operation not permitted"}};
  }
  std::string Obstacle() const override { return "forbidden"; }
};

TEST(Endings, TellWhatOnlyARestartCanEnd) {
  core::TrafficCounters counters;
  const auto nobody = std::make_shared<const core::Roster>(core::Config(), counters);
  const core::Leaver ann{"ann", {.Tag = "in-1"}};
  core::Endings notStarted([] { return nullptr; }, nobody);
  EXPECT_EQ(notStarted.End({ann}), "");
  core::Endings forbidden([] { return std::make_shared<Forbidden>(); }, nobody);
  EXPECT_EQ(forbidden.End({}), "");
  EXPECT_EQ(forbidden.End({ann}), R"(client "ann" may still be connected: operation not permitted)");
}

}  // namespace
