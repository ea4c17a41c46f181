#include "core/live/router.h"

#include "core/core_fixture.h"

namespace {

using core::Force;
using testing::ElementsAre;

class RouterTest : public test::CoreTest {
 protected:
  // Each letter is a rule for a port of its own, behind the one for the core's API.
  void RouteBy(const std::string& letters) {
    json::array rules{json::object{{"inboundTag", json::array{"api"}}, {"outboundTag", "api"}}};
    // The letter's character code is the port: 'a' gives "97".
    for (const char letter : letters)
      rules.push_back(json::object{{"port", std::to_string(letter)}, {"outboundTag", "direct"}});
    Route({{"rules", rules}});
  }

  void Route(const json::object& routing) {
    Edit([&](core::Config& config) { config.RouterConfig = {CompactJson(routing)}; });
  }
};

TEST_F(RouterTest, OldRulesGoOnceTheNewOnesAreThereAndTheLastGoesFirst) {
  RouteBy("abc");
  Start();
  const struct {
    const char* Rules;
    std::vector<std::string> Calls;
  } steps[] = {
      {"xyz", {"AddRule #5 #6 #7", "RemoveRule #4", "RemoveRule #3", "RemoveRule #2"}},
      {"xyw", {"AddRule #8", "RemoveRule #7"}},
      {"xw", {"AddRule", "RemoveRule #6"}},
      {"wax", {"AddRule #9 #10", "RemoveRule #5"}},
      {"wax", {}},
  };
  for (const auto& [rules, calls] : steps) {
    RouteBy(rules);
    ASSERT_TRUE(xray.RestartXray(Force::No));
    EXPECT_EQ(standin.Calls(), calls) << rules;
  }
}

TEST_F(RouterTest, KeepsTheOperatorsTagsUnlessTheyAreTaken) {
  const auto route = [&](const char* port) {
    const json::object api{{"inboundTag", json::array{"api"}}, {"outboundTag", "api"}};
    // Used twice in one routing, so the second rule needs a number: the core starts with "mine"
    // and "mine#2".
    const json::object mine{{"ruletag", "mine"}, {"port", port}, {"outboundTag", "direct"}};
    Route({{"rules", json::array{api, mine, mine}}});
  };
  route("1");
  Start();
  route("2");
  ASSERT_TRUE(xray.RestartXray(Force::No));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddRule mine#3 mine#4", "RemoveRule mine#2", "RemoveRule mine"));
  route("3");
  ASSERT_TRUE(xray.RestartXray(Force::No));
  // The plain tag is free again since the step before removed it; the numbers go on to 5 rather
  // than starting over.
  EXPECT_THAT(standin.Calls(), ElementsAre("AddRule mine mine#5", "RemoveRule mine#4", "RemoveRule mine#3"));
}

}  // namespace
