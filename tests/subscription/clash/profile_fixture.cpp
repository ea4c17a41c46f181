/*
 * Turns YAML written by hand into the entries that the Clash service reads, runs the service on
 * them and hands back the profile as JSON. Profile and LegacyProfile each build a service over the
 * fixture's Resolver for one call and pass its document to Read, which fails the test if there is
 * an error or if ReadAsMihomo refuses the body. ExpectProxies then compares the proxies alone.
 */
#include "subscription/clash/profile_fixture.h"

#include "base/secrets/wireguard_keys.h"
#include "subscription/clash/mihomo_fixture.h"
#include "subscription/yaml/yaml.h"
#include "subscription/yaml/yaml_fixture.h"

namespace test {

using namespace subscription;

Entry ClashProfileTest::EntryOf(std::string_view yaml) {
  json::object given = ParseYaml(yaml).value().as_object();
  // emplace keeps a key that the YAML already has, so only a missing section becomes an empty
  // object. Without these, the as_object() call on "client" below would fail for YAML that leaves
  // it out.
  for (const char* key : {"settings", "stream", "client"}) given.emplace(key, json::object());
  InboundView inbound{
      .Row = {.Remark = std::string(FindText(given, "remark")),
              .Port = 443,
              .Protocol = std::string(FindText(given, "protocol")),
              .DisableFlow = given.contains("disableFlow")},
      .Settings = given["settings"],
      .Stream = given["stream"],
      .Network = std::string(FindText(given["stream"], "network")),
      .Security = std::string(FindText(given["stream"], "security")),
      .PublicKey = PublicKeyFromPrivate(FindText(given["settings"], "secretKey")).value_or("")};
  for (const json::value& endpoint : Elements(given, "endpoints"))
    inbound.ExternalProxies.push_back(ExternalProxyToEndpoint(endpoint.as_object()));
  return {.Inbound = std::make_shared<InboundView>(inbound),
          .Client = FromJson<Client>(given["client"].as_object()).value(),
          .Address = "example.org",
          .Endpoints = AdvertisedEndpoints(inbound, "example.org")};
}

json::value ClashProfileTest::Read(const Result<ClashDocument>& document) {
  // An empty body is no failure and gives null at once. A failed document goes on instead: its
  // error is carried into profile, reported, and null is returned.
  if (document && document->Body.empty()) return nullptr;
  const auto profile = document ? ReadAsMihomo(document->Body) : tl::unexpected(document.error());
  if (!profile) ADD_FAILURE() << profile.error().Text;
  return profile.value_or(nullptr);
}

json::value ClashProfileTest::Profile(Content content, SubClashService::Options options) {
  return Read(SubClashService(*Resolver, std::move(options)).GetClash(content));
}

json::value ClashProfileTest::LegacyProfile(Content content) {
  const auto document = SubClashService(*Resolver, {true, "MATCH,DIRECT"}).GetClashLegacy(content);
  // This one error is an accepted outcome and gives null quietly. Any other goes to Read and fails
  // the test.
  return !document && document.error().Is(NoClashForWindowsProxies) ? nullptr : Read(document);
}

void ClashProfileTest::ExpectProxies(const json::value& profile, std::string_view yaml) {
  json::array expected = ParseYaml(yaml).value().as_array();
  for (json::value& proxy : expected) {
    proxy.as_object().emplace("server", "example.org");
    proxy.as_object().emplace("port", 443);
  }
  json::array proxies;
  // emplace_back returns the new copy, so erasing the name leaves the profile as it was.
  for (const json::value& proxy : Elements(profile, "proxies"))
    proxies.emplace_back(proxy).as_object().erase("name");
  EXPECT_EQ(WriteYaml(proxies), WriteYaml(expected));
}

}  // namespace test
