#include "net/io/endpoint.h"

#include <gtest/gtest.h>

namespace net {
namespace {

TEST(EndpointTest, ReadsAddressAndPortAndRefusesAllElse) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"192.0.2.1:443", "192.0.2.1:443"},
      {"[2001:DB8:0::1]:65535", "[2001:db8::1]:65535"},
      {"[::ffff:192.0.2.1]:0", "192.0.2.1:0"},
      {"192.0.2.1", "refused"},
      {"192.0.2.1:", "refused"},
      {"192.0.2.1:65536", "refused"},
      {"192.0.2.1:-1", "refused"},
      {"[192.0.2.1]:1", "refused"},
      {"2001:db8::1:443", "refused"},
      {"example.com:443", "refused"},
      {":443", "refused"},
      {{"192.0.2.1\0x:1", 13}, "refused"},
  };
  for (const auto& [text, expected] : cases) {
    const auto endpoint = Endpoint::Parse(text);
    EXPECT_EQ(endpoint ? endpoint->Text() : "refused", expected) << text;
  }
}

}  // namespace
}  // namespace net
