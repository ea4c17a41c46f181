#include "model/protocols/tuic.h"

#include <gtest/gtest.h>

#include "support/json.h"

namespace {

TEST(TuicTest, TheServerBlockOverridesWhatItSets) {
  const auto server = TuicServerOf(test::Json(R"({
      "max_idle_time": 30, "authentication_timeout": 9, "sni": "flat", "alpn": ["a"], "zero_rtt_handshake": false,
      "congestion_control": " Reno ", "max_udp_relay_packet_size": 65300,
      "server": {"max_idle_time": 0, "authentication_timeout": 4, "sni": "", "alpn": [], "log_level": "warn",
                 "zero_rtt_handshake": null}})"));
  EXPECT_EQ(test::Written(ToJson(server.value()).Text), test::Written(R"({
      "certificate": "", "private_key": "", "congestion_control": "new_reno", "alpn": ["a"],
      "udp_relay_mode": "native", "zero_rtt_handshake": false, "log_level": "warn", "max_idle_time": 30,
      "authentication_timeout": 4, "max_udp_relay_packet_size": 65245, "sni": "flat"})"));
  EXPECT_EQ(TuicServerOf(test::Json(R"({"congestion_control": "vegas"})"))->CongestionControl, "new_reno");
  EXPECT_FALSE(TuicServerOf(test::Json(R"({"server": {"alpn": "h3"}})")));
}

TEST(TuicTest, AClientHasOneId) {
  json::value settings = test::Json(R"({"clients": [
      {"email": "a", "id": "old", "uuid": " new "}, {"email": "b", "id": "b", "uuid": ""}, 5]})");
  ASSERT_TRUE(NormalizeTuicSettings(settings.get_object()));
  EXPECT_EQ(test::Written(settings), test::Written(R"({"clients": [
      {"email": "a", "id": "new"}, {"email": "b", "id": "b", "uuid": ""}, 5]})"));
}

}  // namespace
