// Profiles of inbounds and clients that the panel itself has stored.
#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/secrets/wireguard_keys.h"
#include "model/protocols.h"
#include "net/certificates.h"
#include "subscription/clash/document.h"
#include "subscription/clash/mihomo_fixture.h"
#include "subscription/clash/stream.h"
#include "subscription/subscription_fixture.h"
#include "subscription/yaml/python_yaml.h"
#include "support/json.h"
#include "support/trusted_certificate.h"

namespace {

using subscription::Content;
using testing::HasSubstr;
using testing::Not;

// Members without the outer braces, to be put into a stream object by fmt::format. SECRET marks
// values that only the server may know, and the test searches the finished body for it.
constexpr const char* tls =
    R"("security": "tls", "tlsSettings": {"serverName": "a.org", "echServerKeys": "SECRET",
    "certificates": [{"certificateFile": "/SECRET", "keyFile": "/SECRET"}]})";

// The target and the private key carry the marker. The public key, server name and short ID don't,
// because an app needs them to connect.
constexpr const char* reality = R"({"network": "tcp", "security": "reality", "realitySettings": {
    "target": "SECRET:443", "privateKey": "SECRET", "serverNames": ["a.org"], "shortIds": ["0123"],
    "settings": {"publicKey": "hSDwCYkwp1R0i33ctD73Wg2_Og0mOBr066SpjqqbTmo"}}})";

class StoredClashTest : public test::SubscriptionTest {
 protected:
  std::int64_t Add(const char* protocol, std::string settings, std::string stream = "") {
    return AddInbound({.Remark = "NO",
                       .Protocol = protocol,
                       .Settings = {std::move(settings)},
                       .StreamSettings = {std::move(stream)}});
  }
};

// Stores an inbound for each protocol that a profile can hold, gives all of them two clients of
// different subscriptions, and searches the profile of one client for values of the server and of
// the other client.
TEST_P(StoredClashTest, EveryProtocolGivesAProxyAndNoSecretOfOthers) {
  const std::string serverKey = GenerateWireguardKeypair().PrivateKey;
  const net::KeyPair tuicKeys = net::SelfSigned({"a.org"}).value();
  const std::vector<std::int64_t> inbounds = {
      Add("vless", "", reality),
      Add("vmess", "", R"({"network": "ws", "wsSettings": {"path": "/ws"}})"),
      Add("trojan", "",
          fmt::format(R"({{"network": "grpc", "grpcSettings": {{"serviceName": "s"}}, {}}})", tls)),
      Add("shadowsocks",
          R"({"method": "2022-blake3-aes-128-gcm", "password": "MDEyMzQ1Njc4OWFiY2RlZg==", "clients": []})"),
      Add("hysteria", R"({"version": 2, "clients": []})",
          fmt::format(R"({{"network": "hysteria", {}}})", tls)),
      Add("tuic",
          json::serialize(json::object{
              {"server", {{"certificate", tuicKeys.CertificatePem}, {"private_key", tuicKeys.KeyPem}}},
              {"clients", json::array()}})),
      Add("wireguard", fmt::format(R"({{"secretKey": "{}", "clients": []}})", serverKey)),
      Add("amneziawg", "{}")};
  // Only the numbers are compared here, so that a new protocol with clients can't be forgotten.
  // The list of offers below ties each inbound to its proxy.
  const auto spoken = ProtocolsWhere(
      [](auto& one) { return one.HasClients() && one.Name != "mtproto" && one.Name != "masque"; });
  EXPECT_EQ(inbounds.size(), spoken.size())
      << "Add a new protocol to the inbounds, or to the exceptions if mihomo doesn't speak it";
  // Only the vmess inbound has a host, so its proxy alone is expected at cdn.org instead of
  // panel.example.
  AddHost({.InboundId = inbounds[1], .Address = "cdn.org"}, {.Port = 8443});
  // The order matters. The stranger is collected while still in the subscription that Collect
  // reads, and then moved to another one. The UPDATE has no condition, so it must run before ann
  // is added or it would move her too.
  AddClient({.Email = "stranger"}, inbounds);
  const Content ofStranger = Collect();
  Execute("UPDATE clients SET sub_id = 'other'");
  AddClient({.Email = "ann"}, inbounds);

  Content content = Collect(subscription::Format::Clash);
  const subscription::SubClashService service(Wings().Subscriptions.Routing, {});
  const std::string body = service.GetClash(content).value().Body;
  const auto profile = test::ReadAsMihomo(body);
  ASSERT_TRUE(profile) << profile.error().Text;
  // A second, independent YAML reader must find the same values in the body, which guards against
  // text that two parsers understand differently.
  EXPECT_EQ(test::Written(test::ReadYamlWithPython(body).value()), test::Written(*profile));

  std::vector<std::string> offers;
  for (const json::value& proxy : Elements(*profile, "proxies"))
    offers.push_back(fmt::format("{} {}", FindText(proxy, "type"), FindText(proxy, "server")));
  // The proxies follow the order of the inbounds. The second wireguard proxy is that of the
  // amneziawg inbound, which has no type of its own in the profile.
  EXPECT_THAT(offers,
              testing::ElementsAre("vless panel.example", "vmess cdn.org", "trojan panel.example",
                                   "ss panel.example", "hysteria2 panel.example", "tuic panel.example",
                                   "wireguard panel.example", "wireguard panel.example"));

  // This inbound was added last and with empty settings, so the test doesn't know its private key
  // beforehand and reads it from the stored settings.
  const json::value& amnezia = content.Entries.back().Inbound->Settings.at("server");
  std::vector<std::string> secrets = {"SECRET", "PRIVATE KEY", "stranger", serverKey,
                                      std::string(FindText(amnezia, "privateKey"))};
  for (const subscription::Entry& entry : ofStranger.Entries)
    secrets.insert(secrets.end(),
                   {entry.Client.ID, entry.Client.Password, entry.Client.Auth, entry.Client.PrivateKey});
  // A field that a client lacks is empty, and an empty string is found in every body, so it would
  // fail the check below.
  std::erase(secrets, "");
  for (const std::string& secret : secrets) EXPECT_THAT(body, Not(HasSubstr(secret)));
}

// Four tuic inbounds use the same certificate: one as text, one as files, and two more as text
// behind hosts with TLS settings of their own. The profile is made before and after the
// certificate becomes trusted.
TEST_P(StoredClashTest, TuicPinsACertificateThatNoAuthorityVouchesFor) {
  const net::KeyPair own = net::SelfSigned({"a.org"}).value();
  const test::TemporaryFolder folder;
  // Here the pair holds paths instead of PEM text, so the second inbound names its certificate by
  // file.
  const net::KeyPair files{folder / "own.pem", folder / "own.key"};
  ASSERT_TRUE(WriteFile(files.CertificatePem, own.CertificatePem) && WriteFile(files.KeyPem, own.KeyPem));
  const auto add = [&](const net::KeyPair& keys) {
    const json::object server{{"certificate", keys.CertificatePem}, {"private_key", keys.KeyPem}};
    return Add("tuic", CompactJson({{"server", server}, {"clients", json::array()}}));
  };
  const std::vector<std::int64_t> inbounds = {add(own), add(files), add(own), add(own)};
  // As long as a SHA-256 in hex, but not the digest of the certificate, so it can be told apart in
  // the result.
  const std::string other(64, 'a');
  AddHost({.InboundId = inbounds[2], .Address = "h"}, {.PinnedPeerCertSha256 = {other}});
  AddHost({.InboundId = inbounds[3], .Address = "h"}, {.AllowInsecure = true});
  AddClient({.Email = "ann"}, inbounds);

  // Makes a new profile on each call and returns one fingerprint for each proxy, in the order of
  // the inbounds. A proxy without one gives an empty text, so positions still match.
  const auto pins = [&] {
    const subscription::SubClashService service(Wings().Subscriptions.Routing, {});
    Content content = Collect(subscription::Format::Clash);
    const auto profile = test::ReadAsMihomo(service.GetClash(content)->Body);
    std::vector<std::string> found;
    for (const json::value& proxy : Elements(profile.value(), "proxies"))
      found.emplace_back(FindText(proxy, "fingerprint"));
    return found;
  };
  const auto written = [](const std::string& pin) {
    return subscription::clash::MihomoCertFingerprint({pin});
  };
  const std::string pin = written(net::CertificateSha256(own.CertificatePem).value());
  // Text and files give the same pin of the certificate. The third proxy has the pin typed at its
  // host instead, and the fourth has none because its host allows insecure connections.
  EXPECT_THAT(pins(), testing::ElementsAre(pin, pin, written(other), ""));

  const test::TrustedCertificate trusted(own);
  // After a minute on the test's clock and a call of FollowCertificates, the two pins that came
  // from the certificate are gone. The one typed at the host stays, since trust in this
  // certificate says nothing about another.
  Now += 60'000;
  Wings().Changes.Inbounds.FollowCertificates();
  EXPECT_THAT(pins(), testing::ElementsAre("", "", written(other), ""));
}

TEST_ON_BOTH_ENGINES(StoredClashTest);

}  // namespace
