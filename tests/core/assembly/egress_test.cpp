/*
 * Runs the steps that add bridge inbounds to a draft: one per routed mtproto inbound, one for the
 * panel and one per node. Each step looks up its target tag in the draft, adds an inbound on a
 * local port and puts a routing rule ahead of those already there. The steps share the draft, so a
 * port or tag taken by an earlier inbound affects a later step, and the step that runs last has
 * its rules on top.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/assembly/inbounds.h"
#include "core/assembly/steps.h"
#include "support/json.h"

namespace {

using test::Json;
using test::Written;
using testing::ElementsAre;

core::Draft draftWithTargets() {
  core::Draft draft;
  // The 5 has no tag to read, so the search for a balancer must step over it. "old" must come
  // through unchanged behind the new rules.
  draft.Routing = Json(R"({"balancers": [5, {"tag": "balancer"}], "rules": ["old"]})");
  draft.Outbounds = Json(R"([{"tag": "proxy"}])");
  return draft;
}

std::vector<std::string> bridges(const core::Draft& draft) {
  std::vector<std::string> shown;
  for (const core::InboundConfig& inbound : draft.Inbounds)
    shown.push_back(fmt::format("{} {} {}", inbound.Tag, inbound.Port, inbound.Settings.Text));
  return shown;
}

constexpr const char* open = R"({"auth":"noauth","udp":false})";

TEST(EgressTest, BridgesFindFreePortsAndPutTheirRulesFirst) {
  core::Draft draft = draftWithTargets();
  draft.Inbounds = {{.Port = 62790, .Tag = "in"}};
  // m1 names an outbound and gets a bridge and a rule, while m2 names none and gets the bridge
  // alone. The third shares its tag with an inbound of the draft and is refused under its Id 7.
  // Port 0 and a missing routeThroughXray give no bridge.
  const Inbound mtproto[] = {
      {.Protocol = "mtproto",
       .Settings = {R"({"routeThroughXray": true, "routeXrayPort": 5000, "outboundTag": "proxy"})"},
       .Tag = "m1"},
      {.Protocol = "mtproto",
       .Settings = {R"({"routeThroughXray": true, "routeXrayPort": 5001})"},
       .Tag = "m2"},
      {.Id = 7,
       .Protocol = "mtproto",
       .Settings = {R"({"routeThroughXray": true, "routeXrayPort": 5001})"},
       .Tag = "in"},
      {.Protocol = "mtproto", .Settings = {R"({"routeThroughXray": true, "routeXrayPort": 0})"}, .Tag = "m3"},
      {.Protocol = "mtproto", .Settings = {R"({"routeXrayPort": 5002})"}, .Tag = "m4"}};
  // A node's port is 62800 plus its id: 3 gives 62803 and 13 gives 62813. Node 4 leads to a tag
  // that nothing has, and 9999 would give 72799, above the last port 65535, so neither gets a
  // bridge.
  const store::NodeEgress nodes[] = {{3, "proxy"}, {4, "gone"}, {13, "balancer"}, {9999, "proxy"}};
  core::InjectMtprotoEgress(draft, mtproto);
  core::InjectPanelEgress(draft, "balancer");
  core::InjectNodeEgresses(draft, nodes);

  EXPECT_EQ(draft.Rest.LeftOutInbounds, core::RefusedInbounds({{"in", core::TagIsTaken, 7}}));
  // The panel's bridge is on 62791 because "in" already holds 62790.
  EXPECT_THAT(
      bridges(draft),
      ElementsAre("in 62790 ", fmt::format("m1 5000 {}", open), fmt::format("m2 5001 {}", open),
                  fmt::format("panel-egress 62791 {}", open), fmt::format("node-egress-3 62803 {}", open),
                  fmt::format("node-egress-13 62813 {}", open)));
  // The rules stand in reverse order of the calls, but the nodes keep their own order among
  // themselves.
  EXPECT_EQ(Written(*FindMember(draft.Routing, "rules")), Written(R"([
      {"type": "field", "inboundTag": ["node-egress-3"], "outboundTag": "proxy"},
      {"type": "field", "inboundTag": ["node-egress-13"], "balancerTag": "balancer"},
      {"type": "field", "inboundTag": ["panel-egress"], "balancerTag": "balancer"},
      {"type": "field", "inboundTag": ["m1"], "outboundTag": "proxy"}, "old"])"));
}

TEST(EgressTest, ObstaclesLeaveEverythingAsItWas) {
  const auto check = [](core::Draft draft, const std::string& target) {
    const std::string routing = Written(draft.Routing);
    const std::size_t inbounds = draft.Inbounds.size();
    core::InjectPanelEgress(draft, target);
    EXPECT_EQ(Written(draft.Routing), routing);
    EXPECT_EQ(draft.Inbounds.size(), inbounds);
  };
  core::Draft taken = draftWithTargets();
  taken.Inbounds = {{.Tag = "panel-egress"}};
  core::Draft unreadable = draftWithTargets();
  unreadable.Routing = "text";
  check(taken, "proxy");
  check(unreadable, "proxy");
  // Tags are compared with regard to letter case, so this target doesn't exist.
  check(draftWithTargets(), "PROXY");
  check(draftWithTargets(), "");
}

}  // namespace
