#include "core/config/document.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

constexpr const char* text = R"({
  "log": null,
  "routing": {
    "rules": []
  },
  "inbounds": [
    {
      "listen": "127.0.0.1",
      "port": 443,
      "protocol": "vless",
      "settings": {
        "a": "x: {[,\" ",
        "b": 1.0
      },
      "tag": "in"
    }
  ],
  "outbounds": [
    {}
  ],
  "policy": null,
  "api": null,
  "stats": {},
  "reverse": {},
  "metrics": null
})";

TEST(DocumentTest, ReadsWhatItWrote) {
  const core::Config config = FromJson<core::Config>(text).value();
  EXPECT_EQ(config.InboundConfigs.at(0).Listen.Text, R"("127.0.0.1")");
  EXPECT_EQ(core::WriteConfig(config).value(), text);
}

TEST(DocumentTest, RefusesABrokenSection) {
  core::Config config;
  config.InboundConfigs.push_back({.Settings = {"{"}, .Tag = "in"});
  EXPECT_THAT(core::WriteConfig(config).error().Text, testing::StartsWith("inbound in: settings: line 1"));
}

TEST(DocumentTest, ComparesByteForByte) {
  const core::Config config = FromJson<core::Config>(text).value();
  core::Config other = config;
  other.InboundConfigs[0].IsRelay = true;
  EXPECT_TRUE(core::Equals(config, other));
  other.RouterConfig.Text = R"({"rules": []})";
  EXPECT_FALSE(core::Equals(config, other));
}

}  // namespace
