/*
 * Checks what OwnHosts knows of a host and when its lookups report a change, with the clock and
 * the view from outside supplied by lambdas, and also which address OwnAddress prefers.
 */
#include "net/own_hosts.h"

#include <gtest/gtest.h>

#include "net/own_network_fixture.h"

namespace {

TEST(OwnHostsTest, TellsWhenAnAnswerChanges) {
  // Neither entry is an address. The lambda reads the variable anew at each call, so the
  // assignment further down is what a later Refresh finds.
  std::vector<std::string> seenByOthers{"N/A", ""};
  UnixMs now = 1;
  net::OwnHosts hosts([&] { return seenByOthers; }, [&] { return now; });
  EXPECT_TRUE(hosts.Known("203.0.113.7").empty());
  EXPECT_TRUE(hosts.Known("localhost").empty());  // until it is looked up
  EXPECT_FALSE(hosts.Known("127.0.0.9").empty());

  EXPECT_TRUE(hosts.LookUpNew({}));
  EXPECT_FALSE(hosts.LookUpNew({}));
  EXPECT_TRUE(hosts.Refresh({}));
  EXPECT_FALSE(hosts.Refresh({}));
  EXPECT_FALSE(hosts.Known("localhost").empty());
  EXPECT_FALSE(hosts.Known("127.0.0.10").empty());
  EXPECT_FALSE(hosts.Refresh({})) << "nobody has heard anything else";

  seenByOthers = {"203.0.113.7"};
  EXPECT_TRUE(hosts.Refresh({}));
  EXPECT_FALSE(hosts.Refresh({}));
  ASSERT_EQ(hosts.Known("203.0.113.7").size(), 1u);
  EXPECT_TRUE(hosts.Known("203.0.113.7").front().IsForwarded);
}

TEST(OwnAddressTest, IsAnIPv6AddressOnlyWithoutIPv4) {
  test::WithOwnNetwork([] {
    EXPECT_EQ(net::OwnAddress(), "");
    // Without nodad the address would stay tentative during duplicate address detection and might
    // not be usable at once.
    test::RunInOwnNetwork("ip -6 address add 2001:db8:7::5/64 dev lo nodad");
    test::RunInOwnNetwork("ip -6 route add default dev lo");
    EXPECT_EQ(net::OwnAddress(), "2001:db8:7::5");
    test::RunInOwnNetwork("ip address add 192.0.2.7/24 dev lo");
    test::RunInOwnNetwork("ip route add default dev lo");
    EXPECT_EQ(net::OwnAddress(), "192.0.2.7");
  });
}

}  // namespace
