#include "core/circles/own_inbounds.h"

#include <gtest/gtest.h>

namespace {

using core::OwnInbounds;

class OwnInboundsTest : public testing::Test {
 protected:
  static Inbound reality(const std::string& tag, std::int64_t port, const std::string& target) {
    return {.Listen = "",
            .Port = port,
            .Protocol = "vless",
            .StreamSettings = {R"({"security": "reality", "realitySettings": {"target": )" + target + "}}"},
            .Tag = tag};
  }

  // Returns how the last of these inbounds sends strangers back to itself.
  std::string circleOfLast(const std::vector<Inbound>& inbounds) {
    OwnInbounds own(hosts_);
    for (const Inbound& inbound : inbounds) own.Add(inbound);
    return own.CircleOf(own.Last());
  }

  net::OwnHosts hosts_{[] { return std::vector<std::string>{"203.0.113.7", "N/A"}; }, SteadyClock};
};

TEST_F(OwnInboundsTest, OnlyTheWayBackToTheSameInboundIsACircle) {
  hosts_.Known("localhost");
  hosts_.LookUpNew({});
  for (const char* target : {R"("127.0.0.1:443")", R"("localhost:443")", R"("[::1]:443")",
                             R"("203.0.113.7:443")", R"("0.0.0.0:443")", R"("443")", "443"})
    EXPECT_NE(circleOfLast({reality("a", 443, target)}), "") << target;
  for (const char* target : {R"("127.0.0.1:8443")", R"("203.0.113.8:443")", R"("/run/site.sock")",
                             R"("unknown.test:443")", "null"})
    EXPECT_EQ(circleOfLast({reality("a", 443, target)}), "") << target;

  const Inbound b = reality("b", 444, R"("127.0.0.1:443")");
  EXPECT_EQ(circleOfLast({reality("a", 443, R"("203.0.113.9:443")"), b}), "");
  EXPECT_EQ(circleOfLast({reality("a", 443, R"("127.0.0.1:444")"), b}),
            "sends strangers to 127.0.0.1:443, which leads back to it through other inbounds");
}

TEST_F(OwnInboundsTest, AnInboundIsReachedWhereItListens) {
  const auto listening = [](Inbound inbound, const char* listen) {
    inbound.Listen = listen;
    return inbound;
  };
  const Inbound viaLoopback = reality("a", 443, R"("127.0.0.1:443")");
  const Inbound viaRouter = reality("a", 443, R"("203.0.113.7:443")");
  EXPECT_NE(circleOfLast({listening(viaLoopback, "127.0.0.1")}), "");
  EXPECT_EQ(circleOfLast({listening(viaLoopback, "127.0.0.2")}), "");
  EXPECT_NE(circleOfLast({listening(viaRouter, "10.0.0.2")}), "");
  EXPECT_EQ(circleOfLast({listening(viaRouter, "127.0.0.1")}), "");
}

TEST_F(OwnInboundsTest, WhatIsDecryptedEndsAtAnEncryptedInbound) {
  const auto withFallback = [](const char* stream) {
    return Inbound{.Port = 443,
                   .Protocol = "vless",
                   .Settings = {R"({"fallbacks": [{"dest": 443}]})"},
                   .StreamSettings = {stream}};
  };
  EXPECT_NE(circleOfLast({withFallback(R"({"network": "tcp"})")}), "");
  EXPECT_EQ(circleOfLast({withFallback(R"({"security": "tls"})")}), "");
}

TEST_F(OwnInboundsTest, ATunnelMayForwardToItself) {
  const auto tunnel = [](const char* settings) {
    return Inbound{.Port = 53, .Protocol = "tunnel", .Settings = {settings}};
  };
  for (const char* settings :
       {R"({"address": "203.0.113.7", "port": 53, "network": "udp"})", R"({"rewriteAddress": "127.0.0.1"})",
        R"({"portMap": {"53": "127.0.0.1:53"}})"})
    EXPECT_NE(circleOfLast({tunnel(settings)}), "") << settings;
  for (const char* settings : {R"({"address": "203.0.113.8", "port": 53})", R"({"followRedirect": true})",
                               R"({"address": "127.0.0.1", "port": 54})"})
    EXPECT_EQ(circleOfLast({tunnel(settings)}), "") << settings;

  OwnInbounds throughProxy(hosts_, [](const core::OwnInbound&) { return false; });
  const Inbound inbound = tunnel(R"({"address": "127.0.0.1", "port": 53})");
  throughProxy.Add(inbound);
  EXPECT_EQ(throughProxy.CircleOf(throughProxy.Last()), "");
}

TEST_F(OwnInboundsTest, TheProxyForTelegramHasASiteToo) {
  const Inbound mtproto{
      .Port = 443, .Protocol = "mtproto", .Settings = {R"({"fakeTlsDomain": "127.0.0.1"})"}};
  EXPECT_NE(circleOfLast({mtproto}), "");
}

}  // namespace
