#include "changes/inbounds/share_address.h"

#include <gtest/gtest.h>

namespace {

TEST(ShareAddressTest, IsAHostWithNothingAroundIt) {
  const std::pair<const char*, const char*> cases[] = {
      {" ", ""},
      {"Example.org", "Example.org"},
      {" 192.0.2.1 ", "192.0.2.1"},
      {"2001:DB8:0:0::1", "[2001:db8::1]"},
      {"[::1]", "[::1]"},
      {"[192.0.2.1]", R"(invalid IPv6 host "[192.0.2.1]")"},
      {"::ffff:192.0.2.1", R"(invalid IPv6 host "::ffff:192.0.2.1")"},
      {"a.org:443", "share address must not include port"},
      {"https://a.org", R"(invalid share address "https://a.org")"},
      {"ann@a.org", R"(invalid share address "ann@a.org")"},
      {"-a.org", R"(invalid host "-a.org")"},
  };
  for (const auto& [given, told] : cases) {
    const auto host = changes::NormalizeInboundShareHost(given);
    EXPECT_EQ(host ? *host : host.error().Text, told);
  }
}

}  // namespace
