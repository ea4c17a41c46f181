#include "servers/amneziawg/instance.h"

#include <gmock/gmock.h>

#include "servers/amneziawg/device_text.h"

namespace servers::amneziawg {
namespace {

using testing::ElementsAre;

Result<std::optional<Instance>> read(const char* settings, const char* protocol = "amneziawg") {
  return InstanceFromInbound({.Id = 12, .Protocol = protocol, .Settings = {settings}});
}

TEST(AmneziaWGInstanceTest, HoldsTheClientsThatCanConnect) {
  const std::optional<Instance> instance = read(R"({"server": {"subnetIp": "10.8.1.77"}, "clients": [
    {"email": "anna", "enable": true, "publicKey": "k", "allowedIPs": ["10.8.1.2/32"], "forwardedPorts": "80"},
    {"email": "off", "publicKey": "k", "allowedIPs": ["10.8.1.3/32"]},
    {"email": "keyless", "enable": true, "allowedIPs": ["10.8.1.4/32"]},
    {"email": "homeless", "enable": true, "publicKey": "k", "allowedIPs": []}]})")
                                               .value();
  ASSERT_TRUE(instance);
  ASSERT_EQ(instance->Peers.size(), 1);
  EXPECT_EQ(instance->Peers[0].Email + instance->Peers[0].ForwardedPorts, "anna80");
  EXPECT_EQ(instance->InterfaceName(), "awg12");
  EXPECT_THAT(instance->Addresses(), ElementsAre("10.8.1.1/24"));
}

TEST(AmneziaWGInstanceTest, NeedsAServerAndAClient) {
  constexpr const char* client =
      R"("clients": [{"enable": true, "publicKey": "k", "allowedIPs": ["10.8.1.2/32"]}])";
  EXPECT_TRUE(read(fmt::format(R"({{"server": {{}}, {}}})", client).c_str()).value());
  EXPECT_FALSE(read(R"({"server": {}})").value());
  EXPECT_FALSE(read(fmt::format(R"({{"server": {{}}, {}}})", client).c_str(), "wireguard"));
  EXPECT_FALSE(read(fmt::format("{{{}}}", client).c_str()));
  for (const char* settings : {"", "null", "x", R"({"server": {}, "clients": [1]})",
                               R"({"server": {}, "clients": [{"allowedIPs": 5}]})"})
    EXPECT_FALSE(read(settings)) << settings;
}

TEST(AmneziaWGInstanceTest, HasTheFirstAddressOfEachSubnet) {
  Instance instance;
  instance.Server.SubnetIP = "10.8.1.0";
  instance.Server.IPv6Enabled = true;
  instance.Server.IPv6Subnet = "fd00:0:0:1::/64";
  EXPECT_THAT(instance.Addresses(), ElementsAre("10.8.1.1/24", "fd00:0:0:1::1/64"));
  instance.Server.SubnetCIDR = 32;
  instance.Server.IPv6Subnet = "10.0.0.0/8";
  EXPECT_THAT(instance.Addresses(), ElementsAre("10.8.1.0/32"));
}

TEST(AmneziaWGInstanceTest, TheDevicesTextNamesWhatIsSet) {
  Obfuscation31 obfuscation{.Jc = 3, .H1 = " ", .H2 = " +7 - 9", .RandomTrailers = true};
  const std::string key(64, 'a');
  EXPECT_EQ(DeviceLines(key, 443, obfuscation).value(),
            "private_key=" + key +
                "\nlisten_port=443\njc=3\njmin=0\njmax=0\ns1=0\ns2=0\ns3=0\ns4=0\nh2=7-9\n"
                "random_trailers=true\ndisable_cookies=false\n");
  obfuscation.HeaderProtectionKey = "x";
  EXPECT_THAT(DeviceLines(key, 443, obfuscation).error().Text,
              testing::StartsWith("invalid header protection key: "));
}

}  // namespace
}  // namespace servers::amneziawg
