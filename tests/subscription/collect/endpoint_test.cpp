/*
 * Checks which of the three app formats (links, Xray JSON and Clash) react to a change of each
 * Endpoint member. writtenFor renders the same inbounds in the three formats, with one given
 * endpoint in place of the collected ones. The test renders a plain endpoint first, then one
 * changed copy per case, and compares the texts format by format. A member that a format starts or
 * stops showing therefore fails its case.
 */
#include "subscription/collect/endpoint.h"

#include <boost/pfr.hpp>
#include <gmock/gmock.h>

#include "base/text/text.h"
#include "subscription/clash/document.h"
#include "subscription/links/list.h"
#include "subscription/subscription_fixture.h"
#include "subscription/xray/document.h"

namespace subscription {
namespace {

class EndpointTest : public test::SubscriptionTest {
 protected:
  // Returns what apps get if all inbounds are offered at this endpoint.
  std::map<std::string, std::string> writtenFor(const Endpoint& endpoint) {
    // Content is collected per format, so this runs once for each. Without the replacement, the
    // inbounds' own endpoints would be written and the change under test would not show.
    const auto collect = [&](Format format) {
      Content content = Collect(format);
      for (Entry& entry : content.Entries) entry.Endpoints = {endpoint};
      return content;
    };
    wiring::Subscriptions& wing = Wings().Subscriptions;
    Content links = collect(Format::Links), json = collect(Format::Json), clash = collect(Format::Clash);
    return {{"links", PlainBody(ListLinks(links).value())},
            {"json", SubJsonService({}, Database(), wing.JsonRouting)
                         .GetJson(json, SubJsonService::Shape::Array)
                         .value()},
            {"clash", SubClashService(wing.Routing, {}).GetClash(clash).value().Body}};
  }
};

TEST_P(EndpointTest, AppsAreToldWhatDiffersThere) {
  // This stream has a place for a path and a Host header, which the REALITY stream over plain TCP
  // below lacks.
  const std::string webSocket = R"({"network": "ws", "security": "tls",
      "tlsSettings": {"certificates": [{"certificateFile": "/a", "keyFile": "/b"}]}})";
  const std::string reality = R"({"network": "tcp", "security": "reality", "realitySettings": {
      "target": "a.org:443", "privateKey": "p", "serverNames": ["a.org"], "shortIds": ["0123"],
      "settings": {"publicKey": "hSDwCYkwp1R0i33ctD73Wg2_Og0mOBr066SpjqqbTmo"}}})";
  Set("remarkTemplate", "{{EMAIL}} {{HOST}}");
  AddClient({.Email = "ann"}, {AddInbound({.Protocol = "vless", .StreamSettings = {webSocket}}),
                               AddInbound({.Protocol = "vless", .StreamSettings = {reality}})});
  const struct {
    // Only a lambda without captures converts to this pointer, so a case depends on nothing but
    // the Endpoint it is given.
    void (*Change)(Endpoint&);
    // The names must be in alphabetical order with one space between, because they are compared
    // with the joined keys of a sorted std::map.
    const char* Formats;  // whose writers must know of it
  } cases[] = {
      {[](Endpoint& at) { at.From = Endpoint::Source::Inbound; }, ""},  // tells how others are read
      {[](Endpoint& at) { at.Address = "b.org"; }, "clash json links"},
      {[](Endpoint& at) { at.Port = 8443; }, "clash json links"},
      {[](Endpoint& at) { at.Remark = "b"; }, "clash json links"},
      {[](Endpoint& at) {
         at.From = Endpoint::Source::ExternalProxy;
         at.RemarkFinal = true;
       },
       "clash json links"},
      {[](Endpoint& at) { at.ServerDescription = "b"; }, "links"},
      {[](Endpoint& at) { at.ForceTls = "none"; }, "clash json links"},
      {[](Endpoint& at) { at.Sni = "b.org"; }, "clash json links"},
      {[](Endpoint& at) { at.Fingerprint = "firefox"; }, "clash json links"},
      {[](Endpoint& at) { at.CipherSuites = "TLS_AES_128_GCM_SHA256"; }, "json links"},
      {[](Endpoint& at) { at.Alpn = {"http/1.1"}; }, "clash json links"},
      {[](Endpoint& at) { at.PinnedPeerCertSha256 = {std::string(64, 'a')}; }, "clash json links"},
      {[](Endpoint& at) { at.EchConfigList = "AAAA"; }, "json links"},
      {[](Endpoint& at) { at.VerifyPeerCertByName = "b.org"; }, "json links"},
      {[](Endpoint& at) { at.AllowInsecure = true; }, "clash links"},
      {[](Endpoint& at) { at.HostHeader = "b.org"; }, "clash json links"},
      {[](Endpoint& at) { at.Path = "/b"; }, "clash json links"},
      {[](Endpoint& at) { at.SockoptParams = R"({"tcpFastOpen": true})"; }, "json"},
      {[](Endpoint& at) { at.MuxParams = R"({"enabled": true})"; }, "json"},
      {[](Endpoint& at) { at.FinalMask = R"({"tcp": [{"type": "fragment"}]})"; }, "json links"},
      {[](Endpoint& at) { at.VlessRoute = "256"; }, "clash json links"},
      {[](Endpoint& at) { at.MihomoIpVersion = "ipv4"; }, "clash"},
      {[](Endpoint& at) { at.MihomoX25519 = true; }, "clash links"},
  };
  // Only the counts are compared: a new member of Endpoint stops the build until the table has one
  // more row, but which member that row changes is not checked.
  static_assert(std::size(cases) == boost::pfr::tuple_size_v<Endpoint>, "each member has its case");

  const Endpoint plain{.From = Endpoint::Source::Host, .Address = "a.org", .Port = 443, .Remark = "a"};
  const auto before = writtenFor(plain);
  for (const auto& one : cases) {
    // A fresh copy keeps the change of one case out of the next.
    Endpoint changed = plain;
    one.Change(changed);
    std::vector<std::string> told;
    for (const auto& [format, body] : writtenFor(changed))
      if (body != before.at(format)) told.push_back(format);
    // The index needs the loop variable to be a reference into the array. It counts from 0, so
    // case 2 is the one that changes Port.
    EXPECT_EQ(Join(told, " "), one.Formats) << "case " << &one - cases;
  }
}

TEST_ON_BOTH_ENGINES(EndpointTest);

}  // namespace
}  // namespace subscription
