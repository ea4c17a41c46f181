#include "servers/tuic/instance.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "support/temporary_folder.h"

namespace servers::tuic {
namespace {

using testing::ElementsAre;

Inbound inboundWith(std::string settings) {
  Inbound inbound;
  inbound.Id = 3;
  inbound.Protocol = "tuic";
  inbound.Port = 443;
  inbound.Settings.Text = std::move(settings);
  return inbound;
}

std::vector<std::string> clientsOf(const Result<Instance>& instance) {
  std::vector<std::string> clients;
  for (const TuicClientSettings& client : instance->Clients)
    clients.push_back(fmt::format("{} {} {}", client.Email, client.UUID, client.TrafficID));
  return clients;
}

TEST(TuicInstance, ItHoldsTheClientsThatCanLogIn) {
  const Inbound inbound = inboundWith(R"({"clients": [
    {"email": "a", "uuid": " AB ", "id": "other", "password": "pw", "traffic_id": 7},
    {"email": "b", "id": "CD", "password": "pw", "enable": null},
    {"email": "off", "uuid": "ef", "password": "pw", "enable": false},
    {"email": "no password", "uuid": "ef"},
    {"email": "no uuid", "password": "pw"},
    {"email": "", "uuid": "ef", "password": "pw"}]})");
  EXPECT_THAT(clientsOf(InstanceFromInbound(inbound)), ElementsAre("a ab 7", "b cd 0"));
  EXPECT_THAT(clientsOf(ConfiguredInstanceFromInbound(inbound)), ElementsAre("a ab 7", "b cd 0", "off ef 0"));
  EXPECT_TRUE(InstanceFromInbound(inboundWith(""))->Clients.empty());
  EXPECT_FALSE(InstanceFromInbound(inboundWith("not JSON")));
  Inbound other = inbound;
  other.Protocol = "vless";
  EXPECT_FALSE(InstanceFromInbound(other));
}

TEST(TuicInstance, AnIPv6AddressIsBracketed) {
  EXPECT_EQ((Instance{.Listen = "::1", .Port = 443}.BindTo()), "[::1]:443");
  EXPECT_EQ((Instance{.Port = 443}.BindTo()), ":443");
}

TEST(TuicInstance, OnlyWhatTakesANewServerChangesItsStructure) {
  const test::TemporaryFolder folder;
  const std::string file = folder / "cert.pem";
  Instance instance = InstanceFromInbound(inboundWith("{}")).Take();
  instance.Server.Certificate = file;
  const std::string unreadable = StructuralFingerprint(instance);
  ASSERT_TRUE(WriteFile(file, "one"));
  const std::string first = StructuralFingerprint(instance);
  EXPECT_NE(first, unreadable);

  Instance same = instance;
  same.Tag = "other";
  same.Server.CongestionControl = "cubic";
  same.Server.SNI = "a.example";
  same.Clients.push_back({.UUID = "ab"});
  EXPECT_EQ(StructuralFingerprint(same), first);

  Instance moved = instance;
  moved.Port = 444;
  EXPECT_NE(StructuralFingerprint(moved), first);
  Instance renamed = instance;
  renamed.Server.ALPN = {"h3"};
  EXPECT_NE(StructuralFingerprint(renamed), first);
  ASSERT_TRUE(WriteFile(file, "two"));
  EXPECT_NE(StructuralFingerprint(instance), first);
}

}  // namespace
}  // namespace servers::tuic
