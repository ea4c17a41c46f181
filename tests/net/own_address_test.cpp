/*
 * Checks in a network of its own that OwnAddress is empty at first, then the IPv6 address while
 * that is alone, and the IPv4 address as soon as there is one.
 */
#include "net/own_address.h"

#include <gtest/gtest.h>

#include "net/own_network_fixture.h"

namespace {

TEST(OwnAddressTest, IsAnIPv6AddressOnlyWithoutIPv4) {
  test::WithOwnNetwork([] {
    EXPECT_EQ(net::OwnAddress(), "");
    test::RunInOwnNetwork("ip -6 address add 2001:db8:7::5/64 dev lo nodad");
    test::RunInOwnNetwork("ip -6 route add default dev lo");
    EXPECT_EQ(net::OwnAddress(), "2001:db8:7::5");
    test::RunInOwnNetwork("ip address add 192.0.2.7/24 dev lo");
    test::RunInOwnNetwork("ip route add default dev lo");
    EXPECT_EQ(net::OwnAddress(), "192.0.2.7");
  });
}

}  // namespace
