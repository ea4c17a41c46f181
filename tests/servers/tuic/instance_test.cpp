/*
 * Checks how a stored TUIC inbound becomes the instance that a server runs with. The settings are
 * JSON text from which clients are picked and tidied; two fingerprints then tell whether a change
 * takes a new server and whether the certificate's file was renewed.
 */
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
  // Client a shows that the UUID is trimmed, put in lower case and preferred to "id"; b shows that
  // "id" serves when there is no UUID, that a null "enable" counts as enabled and that a missing
  // row is 0.
  EXPECT_THAT(clientsOf(InstanceFromInbound(inbound)), ElementsAre("a ab 7", "b cd 0"));
  // The configured instance keeps a disabled client, but still none that lacks an email, a UUID or
  // a password.
  EXPECT_THAT(clientsOf(ConfiguredInstanceFromInbound(inbound)), ElementsAre("a ab 7", "b cd 0", "off ef 0"));
  EXPECT_TRUE(InstanceFromInbound(inboundWith(""))->Clients.empty());
  EXPECT_FALSE(InstanceFromInbound(inboundWith("not JSON")));
  Inbound other = inbound;
  other.Protocol = "vless";
  EXPECT_FALSE(InstanceFromInbound(other));
}

TEST(TuicInstance, AnIPv6AddressIsBracketed) {
  // The extra parentheses keep the comma within the braces from splitting the macro's arguments.
  EXPECT_EQ((Instance{.Listen = "::1", .Port = 443}.BindTo()), "[::1]:443");
  EXPECT_EQ((Instance{.Port = 443}.BindTo()), ":443");
}

TEST(TuicInstance, OnlyWhatTakesANewServerChangesItsStructure) {
  Instance instance = InstanceFromInbound(inboundWith("{}")).Take();
  const std::string first = StructuralFingerprint(instance);

  Instance same = instance;
  same.Tag = "other";
  same.Server.CongestionControl = "cubic";
  same.Server.SNI = "a.example";
  same.Server.Certificate = "renewed";
  same.Clients.push_back({.UUID = "ab"});
  EXPECT_EQ(StructuralFingerprint(same), first);

  Instance moved = instance;
  moved.Port = 444;
  EXPECT_NE(StructuralFingerprint(moved), first);
  Instance renamed = instance;
  renamed.Server.ALPN = {"h3"};
  EXPECT_NE(StructuralFingerprint(renamed), first);
}

TEST(TuicInstance, ARenewalOfTheCertificatesFilesIsNoticed) {
  const test::TemporaryFolder folder;
  Instance instance;
  instance.Server.Certificate = folder / "cert.pem";
  // The fingerprint of the missing file is the first entry. "one" and "two" have the same length,
  // so the size alone would not tell them apart.
  std::set<std::string> seen{CertificateFingerprint(instance)};
  for (const char* content : {"one", "two"}) {
    ASSERT_TRUE(WriteFile(instance.Server.Certificate, content));
    EXPECT_TRUE(seen.insert(CertificateFingerprint(instance)).second) << content;
  }
}

}  // namespace
}  // namespace servers::tuic
