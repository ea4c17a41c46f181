/*
 * Checks which server name, pins and ALPN an app gets for a TLS inbound at a given endpoint.
 * tlsFor builds an inbound with a fixed certificate, lets TlsOf derive the settings of the inbound
 * and TlsAt adapt them to the endpoint. The cases vary trust, network, stored name, pins and
 * address, and compare the outcome.
 */
#include <gmock/gmock.h>

#include "base/text/text.h"
#include "subscription/collect/client_side.h"
#include "support/json.h"

namespace subscription {
namespace {

// Three digests that differ: own is that of the certificate in use, former that of an earlier one
// of the same server, and authority belongs to neither.
const std::string own(64, 'a'), former(64, 'b'), authority(64, 'c');

net::ServedCertificate certificate(bool isTrusted) {
  return {.Sha256 = own,
          .Names = {"203.0.113.9", "*.served.example", "served.example"},
          .IsTrusted = isTrusted,
          .Earlier = {former}};
}

// The texts in Why read on from one case to the next, so the order of the cases carries meaning.
// An empty ExpectedName stands for no server name.
struct Case {
  const char* Why;
  bool IsTrusted;
  const char* Network;
  std::string ServerName;  // of the inbound
  std::vector<std::string> Pins;  // of the inbound
  Endpoint At;

  std::string ExpectedName;
  std::vector<std::string> ExpectedPins;
  bool RefusesUnknownNames = false;
};

ClientTls tlsFor(const Case& one, const char* protocol = "vless") {
  InboundView view{.Certificates = {certificate(one.IsTrusted)}};
  view.Row.Protocol = protocol;
  // Hosts are compared with this port. In the cases, a host at the inbound's own address keeps the
  // pin with port 443, but loses it with port 8443.
  view.Row.Port = 443;
  view.Network = one.Network;
  view.Security = "tls";
  view.Stream = {{"tlsSettings",
                  {{"serverName", one.ServerName},
                   {"rejectUnknownSni", one.RefusesUnknownNames},
                   {"settings", {{"pinnedPeerCertSha256", json::value_from(one.Pins)}}}}}};
  Entry entry{.Address = "203.0.113.7"};
  entry.Inbound = std::make_shared<const InboundView>(std::move(view));
  return TlsAt(entry, one.At, TlsOf(entry, RealityNames::First));
}

// Marks the endpoint as one of a host. The endpoints that the cases write out themselves leave
// From at its default and stand for the inbound.
Endpoint host(const char* address, std::int64_t port = 443) {
  return {.From = Endpoint::Source::Host, .Address = address, .Port = port, .ForceTls = "same"};
}

TEST(ClientTlsTest, TellsWhatTheServerShows) {
  const Endpoint inbound{.Address = "203.0.113.7", .Port = 443};
  Endpoint named = host("cdn.example");
  named.PinnedPeerCertSha256 = {authority};
  Endpoint second = host("second.example");  // an address of the same server
  // This digest is in the certificate's Earlier list. That shows the host to lead to the same
  // server despite its other address, so the pin is replaced by own, or dropped if the certificate
  // is trusted.
  second.PinnedPeerCertSha256 = {former};
  const Case cases[] = {
      {"an app can't ask for an address", true, "ws", "", {}, inbound, "www.served.example", {}},
      {"not even if one was typed", true, "ws", "203.0.113.7", {}, inbound, "www.served.example", {}},
      {"the certificate is for this address", true, "ws", "", {}, {.Address = "203.0.113.9"}, "", {}},
      {"and for this name", true, "ws", "", {}, {.Address = "vpn.served.example"}, "", {}},
      {"a name that was chosen stays", true, "ws", "other.example", {}, inbound, "other.example", {}},
      {"nobody else vouches for it", false, "ws", "", {}, inbound, "", {own}},
      {"this server wants a name",
       true,
       "tcp",
       "",
       {},
       {.Address = "203.0.113.9"},
       "www.served.example",
       {},
       true},
      {"nobody's, too", false, "tcp", "", {}, inbound, "www.served.example", {own}, true},
      {"which the address may be", false, "tcp", "", {}, {.Address = "served.example"}, "", {own}, true},
      {"a stored pin follows a renewal", false, "ws", "n", {former}, inbound, "n", {own}},
      {"and goes when an authority vouches", true, "ws", "n", {former}, inbound, "n", {}},
      {"as does that of the certificate itself", true, "ws", "n", {own}, inbound, "n", {}},
      {"any other stays as typed", false, "ws", "n", {authority}, inbound, "n", {authority}},
      {"a CDN has another certificate", false, "ws", "n", {own}, host("cdn.example"), "n", {}},
      {"and so has a web server on this machine", false, "grpc", "n", {}, host("203.0.113.7", 8443), "n", {}},
      {"a host may only rename the inbound", false, "ws", "n", {}, host("203.0.113.7"), "n", {own}},
      {"a pin of the host is its own", false, "ws", "n", {own}, named, "n", {authority}},
      {"but follows a renewal if it was the inbound's", false, "ws", "n", {}, second, "n", {own}},
      {"and goes with it when an authority vouches", true, "ws", "n", {}, second, "n", {}},
      {"nothing but a relay carries bare TCP", false, "tcp", "n", {}, host("relay.example", 1), "n", {own}},
  };
  for (const Case& one : cases) {
    const ClientTls tls = tlsFor(one);
    EXPECT_EQ(tls.ServerName.value_or(""), one.ExpectedName) << one.Why;
    EXPECT_EQ(tls.Pins, one.ExpectedPins) << one.Why;
  }
}

// The host differs from the inbound in both address and port, which costs a ws inbound its pin.
// QUIC is only passed on, so the app still meets the server's own certificate and needs the pin.
TEST(ClientTlsTest, NothingButARelayCarriesQuic) {
  const ClientTls tls = tlsFor({"", false, "hysteria", "", {}, host("relay.example", 1)}, "hysteria");
  EXPECT_EQ(tls.Pins, std::vector{own});
  EXPECT_TRUE(tls.IsSelfSigned);
}

// WebSocket and httpupgrade begin with an HTTP/1.1 Upgrade request, which HTTP/2 doesn't have, so
// the host's "h2" is overruled for them. gRPC runs on HTTP/2 and keeps it.
TEST(ClientTlsTest, AnUpgradeStaysOnHttp1WhateverAHostSays) {
  Endpoint cdn = host("cdn.example");
  cdn.Alpn = {"h2"};
  EXPECT_EQ(tlsFor({"", true, "ws", "", {}, cdn}).Alpn, std::vector<std::string>{"http/1.1"});
  EXPECT_EQ(tlsFor({"", true, "httpupgrade", "", {}, cdn}).Alpn, std::vector<std::string>{"http/1.1"});
  EXPECT_EQ(tlsFor({"", true, "grpc", "", {}, cdn}).Alpn, std::vector<std::string>{"h2"});
}

}  // namespace
}  // namespace subscription
