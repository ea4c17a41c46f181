#include "model/protocols/tunnel_clients.h"

#include <gtest/gtest.h>

#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"

namespace {

SettingsDocument parse(const char* text) { return SettingsDocument::Parse(text).value(); }

// What two clients get, the first of which may bring its own addresses.
std::string addresses(std::string_view protocol, const char* settings, std::vector<std::string> given = {}) {
  ClaimedAddresses others;
  others.Claim({"10.9.0.3"}, "inbound 'b' (#2)");
  std::vector<Client> clients{{.AllowedIPs = std::move(given), .Email = "a"}, {.Email = "b"}};
  const auto done = DefaultTunnelClients(protocol, parse(settings), others, clients);
  return done ? Join(clients[0].AllowedIPs, ",") + " " + Join(clients[1].AllowedIPs, ",") : done.error().Text;
}

TEST(TunnelClientsTest, GetAddressesOfTheirInbound) {
  constexpr const char* first =
      R"({"clients": [{"email": "x", "allowedIPs": ["fd00::1", "10.66.66.9/32", "10.66.66.2"]}]})";
  EXPECT_EQ(addresses("wireguard", "{}"), "10.0.0.2/32 10.0.0.3/32");
  EXPECT_EQ(addresses("wireguard", first), "10.66.66.3/32 10.66.66.4/32");
  EXPECT_EQ(addresses("wireguard", R"({"subnetIp": " 10.9.0.1 ", "subnetCidr": 24})"),
            "10.9.0.2/32 10.9.0.4/32");
  EXPECT_EQ(addresses("wireguard", R"({"subnetIp": "10.9.0.1", "subnetCidr": 0})"),
            "10.0.0.2/32 10.0.0.3/32");
  EXPECT_EQ(addresses("wireguard", R"({"subnetIp": "here", "subnetCidr": 24})"), "10.0.0.2/32 10.0.0.3/32");
  EXPECT_EQ(addresses("vless", "{}"), " ");

  EXPECT_EQ(addresses("amneziawg", R"({"server": {"subnetIp": "10.8.1.0"}})"), "10.8.1.2/32 10.8.1.3/32");
  EXPECT_EQ(
      addresses(
          "amneziawg",
          R"({"server": {"subnetIp": "10.8.1.0", "subnetCidr": 30, "ipv6Enabled": false, "ipv6Subnet": "fd00:8::/64"}})"),
      "10.8.1.2/32 10.8.1.3/32");
  EXPECT_EQ(
      addresses("amneziawg",
                R"({"server": {"subnetIp": "10.8.1.0", "ipv6Enabled": true, "ipv6Subnet": "fd00:8::/64"}})"),
      "10.8.1.2/32,fd00:8::2/128 10.8.1.3/32,fd00:8::3/128");
  EXPECT_EQ(addresses("amneziawg", R"({"server": {"subnetIp": "10.8.1.0", "subnetCidr": 31}})"),
            "wireguard: no free address available in 10.8.1.0/31\n");
  EXPECT_EQ(addresses("amneziawg", "{}"), "amneziawg: settings missing server block");
  EXPECT_EQ(addresses("amneziawg", R"({"server": {"subnetIp": 5}})"),
            "amneziawg: invalid settings: subnetIp has a value of the wrong type");
}

TEST(TunnelClientsTest, MayBringAddressesThatAreFree) {
  constexpr const char* settings = R"({"clients": [{"email": "x", "allowedIPs": ["10.0.0.2/32"]}]})";
  EXPECT_EQ(addresses("wireguard", settings, {" 10.0.0.3"}), "10.0.0.3/32 10.0.0.4/32");
  EXPECT_EQ(addresses("wireguard", settings, {"10.0.0.0/30"}),
            "wireguard: allowedIPs entry 10.0.0.0/30 overlaps 10.0.0.2/32 used by another client\n");
  EXPECT_EQ(
      addresses("wireguard", settings, {"10.9.0.3"}),
      "wireguard: allowedIPs entry 10.9.0.3/32 overlaps 10.9.0.3 used by a client on inbound 'b' (#2)\n");
  EXPECT_EQ(addresses("wireguard", settings, {" "}), "wireguard: allowedIPs has no usable entry\n");
  EXPECT_EQ(addresses("amneziawg", R"({"server": {"subnetIp": "10.8.1.0"}})", {"10.8.1.1"}),
            "amneziawg: client \"a\": allowedIPs entry 10.8.1.1/32 is the server's own address");
}

TEST(TunnelClientsTest, AreNotGivenAnAddressThatALaterOneBrings) {
  std::vector<Client> clients{{.Email = "a"}, {.AllowedIPs = {"10.0.0.2"}, .Email = "b"}};
  ASSERT_TRUE(DefaultTunnelClients("wireguard", parse("{}"), {}, clients));
  EXPECT_EQ(clients[0].AllowedIPs.at(0), "10.0.0.3/32");
}

TEST(TunnelClientsTest, GetTheKeysThatTheyLack) {
  const WireguardKeypair keys = GenerateWireguardKeypair();
  std::vector<Client> clients{{}, {.PrivateKey = keys.PrivateKey}, {.PublicKey = keys.PublicKey}};
  ASSERT_TRUE(DefaultTunnelClients("wireguard", parse("{}"), {}, clients));
  EXPECT_EQ(PublicKeyFromPrivate(clients[0].PrivateKey).value(), clients[0].PublicKey);
  EXPECT_EQ(clients[1].PublicKey, keys.PublicKey);
  EXPECT_EQ(clients[2].PrivateKey, "");
  clients = {{.PrivateKey = "short"}};
  EXPECT_FALSE(DefaultTunnelClients("wireguard", parse("{}"), {}, clients));
}

TEST(TunnelClientsTest, AmneziaWGRefusesWhatItCannotServe) {
  const auto check = [](const char* settings, const Client& client, const char* listen = "") {
    const Inbound inbound{.Listen = listen, .Protocol = "amneziawg"};
    const auto valid = ValidateAmneziaWGClientWrite(inbound, ParseJsonObject(settings).value(), {client});
    return valid ? "" : valid.error().Text;
  };
  constexpr const char* kernel = R"({"server": {"kernelMode": true}})";
  EXPECT_EQ(check("{}", {.AllowedIPs = {"fd00::2"}, .ForwardedPorts = "80"}), "");
  EXPECT_EQ(check(kernel, {.AllowedIPs = {"10.0.0.2"}, .ForwardedPorts = " "}), "");
  EXPECT_EQ(check("{}", {.Email = "a\nb"}),
            R"(amneziawg: client "a\nb": invalid email: control characters are not allowed)");
  EXPECT_EQ(check("{}", {.AllowedIPs = {"10.0.0.2\t"}}),
            R"(amneziawg: client "": invalid allowedIPs: control characters are not allowed)");
  EXPECT_EQ(check(kernel, {.AllowedIPs = {"fd00::2"}, .ForwardedPorts = "80"}, "1.2.3.4"),
            "kernel mode unavailable: per-peer IPv6 egress is not supported in kernel mode yet; disable IPv6 "
            "on this "
            "inbound first; per-client port forwarding is not supported in kernel mode yet; clear the "
            "forwarded ports "
            "first; kernel mode cannot bind to the configured listen address \"1.2.3.4\"; clear it or use a "
            "wildcard");
  EXPECT_TRUE(ValidateAmneziaWGClientWrite({.Protocol = "vless"}, {}, {{.Email = "\n"}}));
}

}  // namespace
