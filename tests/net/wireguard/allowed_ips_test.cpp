#include "net/wireguard/allowed_ips.h"

#include <gtest/gtest.h>

namespace {

using namespace net::wireguard;

TEST(WireguardAllowedIps, TheLongestPrefixWins) {
  const std::vector<std::string> prefixes = {"10.0.0.0/8",  "10.1.2.3/32",    "0.0.0.0/0", "10.1.2.200/25",
                                             "fd00::2/128", "fd00::8000/113", "fd00::1/16"};
  AllowedIps table;
  for (std::size_t i = 0; i < prefixes.size(); ++i)
    ASSERT_TRUE(table.Add(*net::Prefix::Parse(prefixes[i]), i));
  EXPECT_FALSE(table.Add(*net::Prefix::Parse("10.9.9.9/8"), 99));

  const std::pair<const char*, const char*> cases[] = {
      {"10.1.2.3", "10.1.2.3/32"},
      {"10.1.2.127", "10.0.0.0/8"},
      {"10.1.2.128", "10.1.2.200/25"},
      {"11.0.0.0", "0.0.0.0/0"},
      {"253.0.0.0", "0.0.0.0/0"},
      {"fd00::2", "fd00::2/128"},
      {"fd00::ffff", "fd00::8000/113"},
      {"fd00::7fff", "fd00::1/16"},
      {"fd01::2", "none"},
      {"a01:203::", "none"},
  };
  for (const auto& [address, expected] : cases) {
    const auto owner = table.Find(AsBytes(net::Address::Parse(address)->Bytes));
    EXPECT_EQ(owner ? prefixes.at(*owner) : "none", expected) << address;
  }
}

}  // namespace
