#include "core/circles/outbound_circles.h"

#include <gmock/gmock.h>

#include "support/json.h"

namespace {

using test::Json;
using testing::ElementsAre;

constexpr const char* outbounds = R"([
    {"tag": "direct", "protocol": "freedom"},
    {"tag": "list-own", "protocol": "vless", "settings": {"vnext": [
        {"address": "127.0.0.1", "port": 443, "users": [{"id": "ann's id"}]}]}},
    {"tag": "list-other", "protocol": "vless", "settings": {"address": "203.0.113.1", "port": 443, "id": "ann's id"}},
    {"tag": "stranger", "protocol": "vless", "settings": {"address": "127.0.0.1", "port": 443, "id": "nobody's"}}])";

std::vector<std::string> circlesWith(const char* routing, const char* list = outbounds) {
  net::OwnHosts hosts([] { return std::vector<std::string>(); }, SteadyClock);
  core::OwnInbounds own(hosts);
  const Inbound inbound{.Port = 443,
                        .Protocol = "vless",
                        .Settings = {R"({"clients": [{"email": "ann", "id": "ann's id"}]})"},
                        .Tag = "in-443"};
  own.Add(inbound);
  std::vector<std::string> tags;
  for (const auto& circle : core::FindOutboundCircles(Json(routing), Json(list), own))
    tags.push_back(circle.Tag);
  return tags;
}

TEST(OutboundCirclesTest, AnOutboundThatComesBackIsACircleOnlyIfItsClientLeavesByItAgain) {
  const char* harmless[] = {
      "{}",
      R"({"rules": [{"user": ["bob"], "outboundTag": "list-own"}]})",
      R"({"rules": [{"inboundTag": "in-444", "outboundTag": "list-own"}]})",
      R"({"rules": [{"user": ["ann"], "outboundTag": "direct"}, {"domain": ["a.test"], "outboundTag": "list-own"}]})",
      R"({"rules": [{"domain": ["a.test"], "outboundTag": "stranger"}]})",
      R"({"rules": [{"outboundTag": "direct", "webhook": {"url": "http://a.test"}},
                    {"domain": ["a.test"], "outboundTag": "list-own"}]})",
  };
  for (const char* routing : harmless) EXPECT_THAT(circlesWith(routing), ElementsAre()) << routing;

  const char* circles[] = {
      R"({"rules": [{"user": "ann", "outboundTag": "list-own"}]})",
      R"({"rules": [{"user": ["regexp:^a"], "outboundTag": "list-own"}]})",
      R"({"rules": [{"user": "ann", "ip": ["10.0.0.1"], "outboundTag": "direct"},
                    {"domain": ["a.test"], "outboundTag": "list-own"}]})",
      R"({"rules": [{"network": "tcp,udp", "balancerTag": "b"}], "balancers": [{"tag": "b", "selector": ["list-"]}]})",
  };
  for (const char* routing : circles) EXPECT_THAT(circlesWith(routing), ElementsAre("list-own")) << routing;
}

TEST(OutboundCirclesTest, ATunnelLeavesDirectlyUnlessARuleForItLeadsElsewhere) {
  const core::OwnInbound tunnel{.Tag = "t"};
  const auto isDirect = [&](const char* rules) {
    return core::LeavesDirectly(Json(rules), Json(outbounds), tunnel);
  };
  EXPECT_TRUE(isDirect("{}"));
  EXPECT_TRUE(isDirect(R"({"rules": [{"ip": ["10.0.0.0/8"], "outboundTag": "stranger"},
                                     {"user": ["ann"], "outboundTag": "stranger"}]})"));
  EXPECT_FALSE(
      isDirect(R"({"rules": [{"inboundTag": ["t"], "network": "tcp", "outboundTag": "stranger"}]})"));
  EXPECT_FALSE(isDirect(R"({"rules": [{"network": "tcp,udp", "outboundTag": "stranger"}]})"));
}

TEST(OutboundCirclesTest, TheFirstOutboundIsTheDefaultRoute) {
  json::array list = Json(outbounds).as_array();
  std::swap(list[0], list[1]);
  EXPECT_THAT(circlesWith("{}", CompactJson(list).c_str()), ElementsAre("list-own"));
  // Behind another outbound, this address is another machine's.
  list[0].as_object()["proxySettings"] = {{"tag", "list-other"}};
  EXPECT_THAT(circlesWith("{}", CompactJson(list).c_str()), ElementsAre());
}

}  // namespace
