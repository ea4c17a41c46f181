#include "model/protocols/tunnel_addresses.h"

#include <gtest/gtest.h>

#include "base/text/text.h"

namespace {

using Range = ClaimedAddresses::Range;

std::string answer(const Result<std::string>& result) { return result ? *result : result.error().Text; }

TEST(TunnelAddressesTest, NormalizeEntries) {
  const auto normalize = [](const std::vector<std::string>& entries) {
    const auto kept = NormalizeWireguardAllowedIPs(entries);
    return kept ? Join(*kept, " ") : kept.error().Text;
  };
  EXPECT_EQ(normalize({"10.0.0.2", " 10.0.0.2/32 ", "", "10.0.0.5/24"}), "10.0.0.2/32 10.0.0.5/24");
  EXPECT_EQ(normalize({"FD00:0:0::1", "fe80::1%eth0", "::ffff:1.2.3.4", "0.0.0.0/0"}),
            "fd00::1/128 fe80::1/128 ::ffff:1.2.3.4/128 0.0.0.0/0");
  EXPECT_EQ(normalize({" "}), "");
  for (const char* wrong : {"abc", "10.0.0.1/33", "10.0.0.1/", "10.0.0.1/-1", "10.0.0", "::/129"})
    EXPECT_EQ(normalize({wrong}), fmt::format("wireguard: invalid allowedIPs entry: {}\n", wrong));
}

TEST(TunnelAddressesTest, FindOverlaps) {
  ClaimedAddresses claimed;
  claimed.Claim({"10.0.0.5/24", "0.0.0.0/0", "nonsense"});
  claimed.Claim({"10.1.0.7", "10.0.0.9", "fd00::1"}, "there");
  const auto find = [&](const char* entry) -> std::string {
    const auto overlap = claimed.FindOverlap({"9.9.9.9", entry});
    return overlap ? overlap->Entry + " " + overlap->Claimed + " " + overlap->Holder : "";
  };
  EXPECT_EQ(find("10.0.0.7/32"), "10.0.0.7/32 10.0.0.5/24 ");
  EXPECT_EQ(find("10.0.0.9/32"), "10.0.0.9/32 10.0.0.5/24 ");  // the earliest claim
  EXPECT_EQ(find("10.1.0.0/16"), "10.1.0.0/16 10.1.0.7 there");
  EXPECT_EQ(find("10.0.0.0/8"), "10.0.0.0/8 10.0.0.5/24 ");
  EXPECT_EQ(find("fd00::/64"), "fd00::/64 fd00::1 there");
  for (const char* free : {"10.1.0.8", "0.0.0.0/0", "::/0", "::ffff:10.0.0.7", "nonsense"})
    EXPECT_EQ(find(free), "");
}

TEST(TunnelAddressesTest, AllocateTheLowestFreeAddress) {
  const struct {
    const char* what;
    std::vector<std::string> taken;
    const char* base;
    Range range;
    const char* answer;
  } cases[] = {
      {"empty", {}, "", Range::Fixed, "10.0.0.2/32"},
      {"a gap", {"10.0.0.2", "10.0.0.4"}, "10.0.0.77/24", Range::Fixed, "10.0.0.3/32"},
      {"behind a prefix",
       {"10.0.0.2/31", "10.0.0.4", "10.0.0.5"},
       "10.0.0.0/24",
       Range::Fixed,
       "10.0.0.6/32"},
      {"all of it", {"0.0.0.0/0"}, "10.0.0.0/24", Range::Fixed, "10.0.0.2/32"},
      {"full",
       {"10.0.0.0/24"},
       "10.0.0.0/24",
       Range::Fixed,
       "wireguard: no free address available in 10.0.0.0/24\n"},
      {"wider", {"10.0.0.0/24"}, "10.0.0.0/24", Range::MayWiden, "10.0.1.0/32"},
      {"full and wider",
       {"10.0.0.0/16"},
       "10.0.5.0/24",
       Range::MayWiden,
       "wireguard: no free address available in 10.0.0.0/16\n"},
      {"too small", {}, "10.0.0.0/31", Range::Fixed, "wireguard: no free address available in 10.0.0.0/31\n"},
      {"the last addresses",
       {},
       "255.255.255.255/32",
       Range::Fixed,
       "wireguard: no free address available in 255.255.255.255/32\n"},
      {"IPv6", {"fd00::2/127", "fd00::4"}, "fd00::/64", Range::MayWiden, "fd00::5/128"},
      {"most of an IPv6 range", {"fd00::/65"}, "fd00::/64", Range::Fixed, "fd00::8000:0:0:0/128"},
      {"an IPv6 range",
       {"fd00::/48"},
       "fd00::/64",
       Range::Fixed,
       "wireguard: no free address available in fd00::/64\n"},
      {"the end of IPv6",
       {"ffff::/16"},
       "ffff::/16",
       Range::Fixed,
       "wireguard: no free address available in ffff::/16\n"},
      {"nonsense", {}, "/24", Range::Fixed, "wireguard: invalid address range \"/24\""},
  };
  for (const auto& [what, taken, base, range, wanted] : cases) {
    ClaimedAddresses claimed;
    claimed.Claim(taken);
    EXPECT_EQ(answer(claimed.AllocateWireguardAddress(base, range)), wanted) << what;
  }
}

TEST(TunnelAddressesTest, AllocateEveryAddressOnce) {
  ClaimedAddresses claimed;
  for (int i = 2; i < 65536; ++i) {
    const std::string address = claimed.AllocateWireguardAddress("10.0.0.0/24", Range::MayWiden).value();
    ASSERT_EQ(address, fmt::format("10.0.{}.{}/32", i / 256, i % 256));
    claimed.Claim({address});
  }
  EXPECT_FALSE(claimed.AllocateWireguardAddress("10.0.0.0/24", Range::MayWiden));
}

}  // namespace
