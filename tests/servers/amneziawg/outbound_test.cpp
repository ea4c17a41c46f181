#include "servers/amneziawg/outbound.h"

#include <gmock/gmock.h>

namespace servers::amneziawg {
namespace {

const std::string key(64, 'a');

json::value working() {
  return ParseJson(fmt::format(R"({{"protocol": "amneziawg", "settings": {{
    "secretKey": "{0}", "address": ["10.8.0.2/32"], "dns": "1.1.1.1", "s1": 2000,
    "peers": [{{"publicKey": "{0}", "endpoint": "[2001:db8::1]:51820", "allowedIPs": ["0.0.0.0/0", "::/0"]}}]}}}})",
                               key))
      .value();
}

json::value& memberAt(json::value& document, std::string_view pointer) {
  const std::size_t last = pointer.rfind('/');
  json::value& parent = last == 0 ? document : document.at_pointer(pointer.substr(0, last));
  return parent.as_object()[pointer.substr(last + 1)];
}

struct Change {
  const char* Pointer;
  const char* Value;
  const char* Fault;  // behind the tag
  bool HasInstance;
};

TEST(AmneziaWGOutboundTest, NamesWhatIsWrong) {
  const Change cases[] = {
      {"/tag", "1", "", true},
      {"/settings", "5", "invalid settings: not an object", false},
      {"/settings/address", "[]", "at least one tunnel address is required", false},
      {"/settings/address", R"(["10.0.0.1"])",
       "invalid tunnel address \"10.0.0.1\": no address with a prefix length", true},
      {"/settings/dns", R"("dns.example")", "invalid dns: must be an IP address or IP:port", true},
      {"/settings/secretKey", R"(" ")", "privateKey is required", true},
      {"/settings/s4", "40", "invalid S4 value 40 (must be 0..32)", true},
      {"/settings/mtu", "500", "invalid mtu 500: must be 0 or 576..65535", true},
      {"/settings/listenPort", "-1", "", true},
      {"/settings/listenPort", "70000", "line 2: listen_port: must be a number from 0 to 65535", true},
      {"/settings/h1", R"(" ")", "", true},
      {"/settings/s1", "65500", "s1 must not exceed 65359", true},
      {"/settings/peers/0/keepAlive", "5000000000",
       "line 14: persistent_keepalive_interval: must be a number from 0 to 4294967295", true},
      {"/settings/peers", "[]", "at least one peer is required", false},
      {"/settings/peers/0/endpoint", R"("")", "peer 0: endpoint is required", false},
      {"/settings/peers/0/endpoint", R"("host:0")", "peer 0: invalid endpoint \"host:0\": bad port", true},
      {"/settings/peers/0/endpoint", R"(":51820")", "peer 0: invalid endpoint \":51820\": empty host", true},
      {"/settings/peers/0/endpoint", R"("::1:5")", "peer 0: invalid endpoint \"::1:5\": must be host:port",
       true},
      {"/settings/peers/0/endpoint", R"("host.example:51820")", "", true},
      {"/settings/peers/0/allowedIPs", R"(["10.0.0.1"])",
       "peer 0: invalid allowedIP \"10.0.0.1\": no address with a prefix length", false},
  };
  for (const auto& [pointer, value, fault, hasInstance] : cases) {
    json::value outbound = working();
    memberAt(outbound, pointer) = ParseJson(value).value();
    const auto checked = ValidateAmneziaWGOutbound("far", outbound);
    EXPECT_EQ(checked ? "" : checked.error().Text.substr(26), fault) << pointer << value;
    EXPECT_EQ(InstanceFromOutbound("far", outbound).has_value(), hasInstance) << pointer << value;
  }
  EXPECT_EQ(ValidateAmneziaWGOutbound(" ", working()).error().Text,
            "amneziawg outbound: tag must be a non-empty string");
  EXPECT_EQ(ValidateAmneziaWGOutbound("far", json::object()).error().Text,
            "amneziawg outbound \"far\": missing settings block");
}

TEST(AmneziaWGOutboundTest, WritesDnsServersWithTheirPort) {
  const std::pair<const char*, const char*> cases[] = {{"", ""},
                                                       {" 1.1.1.1 ", "1.1.1.1:53"},
                                                       {"2001:db8::1", "[2001:db8::1]:53"},
                                                       {"1.1.1.1:5353", "1.1.1.1:5353"},
                                                       {" dns.example ", "dns.example"}};
  for (const auto& [text, expected] : cases) EXPECT_EQ(NormalizeDNSServer(text), expected);
  EXPECT_EQ(InstanceFromOutbound("far", working())->DNS, "1.1.1.1:53");
}

}  // namespace
}  // namespace servers::amneziawg
