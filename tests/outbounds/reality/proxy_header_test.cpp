#include "outbounds/reality/proxy_header.h"

#include <gtest/gtest.h>

#include "base/encoding/encoding.h"

namespace outbounds {
namespace {

net::Path pathOf(const char* local, const char* remote) {
  return {net::Endpoint::Parse(local).value(), net::Endpoint::Parse(remote).value()};
}

TEST(ProxyHeaderTest, HasBothForms) {
  const net::Path v4 = pathOf("192.0.2.10:40000", "198.51.100.7:443");
  EXPECT_EQ(ProxyHeader(v4, 1), "PROXY TCP4 192.0.2.10 198.51.100.7 40000 443\r\n");
  EXPECT_EQ(HexEncode(ProxyHeader(v4, 2)), "0d0a0d0a000d0a515549540a2111000cc000020ac63364079c4001bb");
  const net::Path v6 = pathOf("[2001:db8::1]:1", "[2001:db8::2]:443");
  EXPECT_EQ(ProxyHeader(v6, 1), "PROXY TCP6 2001:db8::1 2001:db8::2 1 443\r\n");
  EXPECT_EQ(HexEncode(ProxyHeader(v6, 2)),
            "0d0a0d0a000d0a515549540a21210024"
            "20010db8000000000000000000000001"
            "20010db8000000000000000000000002000101bb");
}

}  // namespace
}  // namespace outbounds
