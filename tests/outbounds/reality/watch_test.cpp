#include "outbounds/reality/watch.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "support/ports.h"
#include "support/store_fixture.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

constexpr UnixMs minute = 60'000;

class PosedSitesTest : public test::StoreTest {
 protected:
  // Returns what clients of REALITY would hear after the site has been away for so long.
  std::string troubleAfter(UnixMs time) {
    sites_.Ask({});
    steady_ += time;
    sites_.Ask({});
    return sites_.Trouble();
  }

  UnixMs steady_ = 1;
  outbounds::PosedSites sites_{Database(), [this] { return steady_; }};
};

TEST_P(PosedSitesTest, OnlyAnOutageThatLastsIsTold) {
  const auto add = [&](const char* tag, const std::string& target,
                       const Inbound& inbound = {.Enable = true}) {
    Inbound one = inbound;
    one.Tag = tag;
    one.StreamSettings = {fmt::format(
        R"({{"security": "reality", "realitySettings": {{"target": "{}", "serverNames": ["a.example"]}}}})",
        target)};
    ASSERT_TRUE(db::Insert(Database(), one));
  };
  const std::string gone = fmt::format("127.0.0.1:{}", test::FreePort());
  add("web", gone);
  add("off", gone, {.Enable = false});
  add("far", gone, {.Enable = true, .NodeID = 1});
  add("socket", "/run/site.sock");

  EXPECT_EQ(troubleAfter(9 * minute), "");
  EXPECT_THAT(troubleAfter(minute),
              AllOf(HasSubstr("inbound \"web\": " + gone + ": connection failed"), Not(HasSubstr("off")),
                    Not(HasSubstr("far")), Not(HasSubstr("socket"))));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET enable = ?", false));
  EXPECT_EQ(troubleAfter(0), "") << "nobody poses as it any more";
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET enable = ?", true));
  EXPECT_EQ(troubleAfter(9 * minute), "") << "another outage";
}

TEST_ON_BOTH_ENGINES(PosedSitesTest);

}  // namespace
