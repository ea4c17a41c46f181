/*
 * Takes the Shadowsocks methods from the source of the form and carries each through the key
 * generator, the core's account builder and a Clash profile that ReadAsMihomo must accept. A
 * method that the form offers but one of these doesn't know fails the test.
 */
#include "subscription/clash/protocols.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "base/text/text.h"
#include "core/api/accounts.h"
#include "model/protocols/shadowsocks.h"
#include "subscription/clash/mihomo_fixture.h"
#include "subscription/yaml/yaml_fixture.h"

namespace {

TEST(ShadowsocksMethodsTest, WhatTheFormOffersIsKnownToTheCoresApiAndToProfiles) {
  const std::string form = ReadFile(PROTOCOLS_OF_THE_FORM).value();
  const std::size_t begin = form.find("const methods = [");
  ASSERT_NE(begin, form.npos) << PROTOCOLS_OF_THE_FORM;
  // Splitting at the quotes puts the names at odd indexes: "[ 'a', 'b'" gives the text before a,
  // then a, the comma, and b.
  const std::vector<std::string> parts = Split(form.substr(begin, form.find(']', begin) - begin), '\'');
  // More than three parts means two names or more, so a form written differently can't pass with
  // an empty loop.
  EXPECT_GT(parts.size(), 3U);
  for (std::size_t i = 1; i < parts.size(); i += 2) {  // those in between are no names
    const std::string& method = parts[i];
    const std::string key = RandomShadowsocksClientKey(method);
    const auto account = core::BuildUserAccount("shadowsocks", {{"method", method}, {"password", key}});
    EXPECT_TRUE(account) << account.error().Text;
    auto proxy = subscription::clash::ShadowsocksProxy(method, key);
    ASSERT_TRUE(proxy = subscription::clash::WithServer(proxy, "example.org", 443)) << method;
    proxy->emplace("name", method);
    const json::object profile{{"proxies", json::array{*proxy}}};
    const auto read = test::ReadAsMihomo(test::WriteYaml(profile));
    EXPECT_TRUE(read) << read.error().Text;
  }
}

}  // namespace
