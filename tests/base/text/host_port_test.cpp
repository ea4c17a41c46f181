/*
 * Checks that joining puts brackets around a bare IPv6 address but takes them off a name, and that
 * splitting tells an empty port from none at all.
 */
#include "base/text/host_port.h"

#include <gtest/gtest.h>

namespace {

TEST(HostPortTest, OnlyAnAddressThatNeedsBracketsHasThem) {
  const struct {
    const char* Host;
    const char* Bracketed;
  } cases[] = {{"a.example", "a.example"},
               {"[a.example]", "a.example"},
               {"::1", "[::1]"},
               {"[::1]", "[::1]"},
               {"", ""}};
  for (const auto& one : cases) {
    EXPECT_EQ(Bracketed(one.Host), one.Bracketed);
    EXPECT_EQ(JoinHostPort(one.Host, 80), std::string(one.Bracketed) + ":80");
  }
}

TEST(HostPortTest, ABareIPv6AddressHasNoPort) {
  const struct {
    const char* Text;
    const char* Parts;
  } cases[] = {
      {"a.example:443", "a.example 443"},
      {"[2001:db8::1]:443", "2001:db8::1 443"},
      {"a.example:", "a.example "},
      {":443", " 443"},
      {"a.example", "none"},
      {"2001:db8::1", "none"},
      {"[2001:db8::1]", "none"},
      {"", "none"},
  };
  for (const auto& one : cases) {
    const auto parts = SplitHostPort(one.Text);
    // The optional is flattened into one string, so "a.example:" gives "a.example " with an empty
    // port, while a text without a port gives "none".
    EXPECT_EQ(parts ? std::string(parts->Host) + ' ' + std::string(parts->Port) : "none", one.Parts)
        << one.Text;
  }
}

}  // namespace
