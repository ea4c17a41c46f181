#include "net/address_guard.h"

#include <gtest/gtest.h>

#include "net/dial.h"
#include "support/small_server.h"

namespace {

TEST(AddressGuard, BlocksWhatTheInternetDoesNotReach) {
  const auto blocked = [](const char* text) { return net::IsBlockedIP(net::Address::Parse(text).value()); };
  for (const char* text : {"127.0.0.1",
                           "10.1.2.3",
                           "172.16.0.1",
                           "172.31.255.255",
                           "192.168.1.1",
                           "169.254.169.254",
                           "224.0.0.251",
                           "0.0.0.0",
                           "100.64.0.1",
                           "100.127.255.255",
                           "::1",
                           "::",
                           "fc00::1",
                           "fdff::1",
                           "fe80::1",
                           "fec0::1",
                           "ff02::1",
                           "ff12::1",
                           "2002:7f00:1::",
                           "2001:0:1::",
                           "64:ff9b:1::1",
                           "64:ff9b::10.0.0.1",
                           "::ffff:10.0.0.1"})
    EXPECT_TRUE(blocked(text)) << text;
  for (const char* text : {"8.8.8.8", "172.32.0.1", "100.128.0.1", "192.169.0.1", "224.0.1.1", "2001:db8::1",
                           "2001:1::1", "64:ff9b::8.8.8.8", "::ffff:8.8.8.8", "ff01::1"})
    EXPECT_FALSE(blocked(text)) << text;
}

TEST(AddressGuard, WritesHostsInOneForm) {
  const struct {
    std::string Typed;
    const char* Normal;
  } cases[] = {
      {" example.org ", "example.org"},     {"Node-1.Example.org", "Node-1.Example.org"},
      {"[2001:DB8:0:0::1]", "2001:db8::1"}, {"2001:db8::1", "2001:db8::1"},
      {"::ffff:1.2.3.4", "1.2.3.4"},        {"", "address is required"},
      {"  ", "address is required"},        {"-a.org", "invalid host \"-a.org\""},
      {"a..b", "invalid host \"a..b\""},    {"a.org.", "invalid host \"a.org.\""},
      {"a b", "invalid host \"a b\""},      {"a/b\"", "invalid host \"a/b\\\"\""},
      {std::string(253, 'a'), nullptr},     {std::string(254, 'a'), "invalid host"},
  };
  for (const auto& one : cases) {
    const auto host = net::NormalizeHost(one.Typed);
    const std::string text = host ? *host : host.error().Text;
    EXPECT_TRUE(text.starts_with(one.Normal ? one.Normal : one.Typed)) << text;
  }
}

TEST(AddressGuard, KnowsWhatAPrefixHolds) {
  const auto holds = [](const char* prefix, const char* address) {
    return net::Prefix::Parse(prefix).value().Contains(net::Address::Parse(address).value());
  };
  EXPECT_TRUE(holds("10.0.0.0/9", "10.127.0.1"));
  EXPECT_FALSE(holds("10.0.0.0/9", "10.128.0.1"));
  EXPECT_TRUE(holds("0.0.0.0/0", "1.2.3.4"));
  EXPECT_FALSE(holds("0.0.0.0/0", "::1"));
  EXPECT_TRUE(holds("::ffff:10.0.0.0/104", "10.1.1.1"));
  EXPECT_FALSE(holds("1.2.3.4", "1.2.3.5"));
  EXPECT_EQ(net::Prefix::Parse("10.1.250.3/20")->First().Text(), "10.1.240.0");
  EXPECT_EQ(net::Prefix::Parse("2001:db8::1/64")->First().Text(), "2001:db8::");
  for (const char* text : {"10.0.0.0/33", "10.0.0.0/", "10.0.0.0/-1", "10.0.0.0/8x", "x/8"})
    EXPECT_EQ(net::Prefix::Parse(text).error().Text, std::string("invalid CIDR address: ") + text);
}

TEST(AddressGuard, RefusesHostsThatHaveOnlyPrivateAddresses) {
  const auto failure = [](const char* host) {
    const auto result = net::RejectPrivateHost({}, host);
    return result ? "" : result.error().Text;
  };
  EXPECT_EQ(failure("8.8.8.8"), "");
  EXPECT_EQ(failure("::ffff:10.0.0.1"), "blocked private/internal address 10.0.0.1");
  EXPECT_TRUE(
      failure("localhost").starts_with("host localhost resolves to blocked private/internal address "));
  EXPECT_TRUE(failure("name.invalid").starts_with("cannot resolve host name.invalid: lookup name.invalid: "));
}

TEST(Dial, TellsWhyItFailed) {
  const std::uint16_t closed = test::SmallServer([](test::Peer&) {}).Port();
  const auto refused = net::Dial({}, "127.0.0.1", closed, net::Reach::Private);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().Text, fmt::format("dial tcp 127.0.0.1:{}: connect: connection refused", closed));

  const Context over = Context().WithCancel();
  over.Cancel();
  EXPECT_TRUE(net::Dial(over, "name.invalid", 1, net::Reach::Private).error().Is(Cancelled));
}

}  // namespace
