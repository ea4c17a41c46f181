// A configuration fetched from the subscription server downloads through its inbound.
#include "base/files/files.h"
#include "db/record.h"
#include "real_core/real_core_fixture.h"
#include "support/json.h"

namespace {

// Sets up inbounds and clients, fetches the JSON subscription as an app would, and starts a client
// core with exactly what came back. A finished download therefore shows that the subscription
// describes the inbound correctly. serveJson has to come before the first fetch, as it turns the
// JSON format on and restarts the panel; offer gives an inbound a host entry, which the
// subscription then uses as the address. Most clients get a subId of their own, so that the first
// configuration fetched is the one under test.
class SubscriptionsTest : public test::RealCoreTest {
 protected:
  // Counts on subJsonAlwaysArray, which serveJson sets: even a single configuration comes in an
  // array.
  json::array fetch(const std::string& subId) {
    const test::Answer answer = test::Ask(Panel().SubPort, "GET /json/" + subId);
    EXPECT_EQ(answer.Status, 200);
    return test::Json(answer.Body).as_array();
  }

  // insert leaves keys alone that are already there, so what the caller passes wins over these
  // two. The settings go straight to storage, and the restart makes the panel take them up. A
  // failed ASSERT leaves only this helper, not the test that called it.
  void serveJson(store::Settings::Texts settings = {}) {
    settings.insert({{"subJsonEnable", "true"}, {"subJsonAlwaysArray", "true"}});
    ASSERT_TRUE(Panel().Panel->Wings.Storage.Settings.SetAll(settings));
    ASSERT_TRUE(Panel().Panel->Restart());
  }

  // Under a name, as most servers have one.
  void offer(const json::object& inbound) {
    Do("/hosts/add", {{"remark", "here"},
                      {"inboundIds", json::array({inbound.at("id")})},
                      {"hosts", json::array({"localhost"})}});
  }
};

// Each row gets its own inbound, host entry and client, and has to carry a download with the
// configuration from the subscription.
TEST_P(SubscriptionsTest, EachProtocolCarriesBytes) {
  const json::object vision{{"flow", "xtls-rprx-vision"}};
  // Replaces the protocols that TLS offers, for example with "h3" alone, and keeps the rest of
  // what Tls returns.
  const auto withAlpn = [&](const char* network, json::array alpn) {
    json::object stream = Tls(network);
    stream.at("tlsSettings").as_object()["alpn"] = std::move(alpn);
    return stream;
  };
  // Sets the fingerprint in the nested settings and keeps what else is in them. The [] adds a null
  // where they are missing, which the next line turns into an object.
  const auto likeAndroid = [](json::object stream, const char* security) {
    json::value& settings = stream.at(security).as_object()["settings"];
    if (!settings.is_object()) settings = json::object();
    settings.as_object()["fingerprint"] = "android";
    return stream;
  };
  const json::object salamander{{"type", "salamander"}, {"settings", {{"password", "secret"}}}};
  // What a row leaves out stays empty, and AddInbound fills in what the protocol needs. Bare
  // "shadowsocks" thus gets a 2022 method, while the row after it names an older one.
  const struct {
    const char* Protocol;
    json::object Stream = {};
    json::object Settings = {};
    json::object Client = {};
  } kinds[] = {
      {"vless", {{"network", "ws"}}},
      {"vless", {{"network", "kcp"}}},
      {"vless", Tls("tcp"), {}, vision},
      {"vless", likeAndroid(Tls("tcp"), "tlsSettings"), {}, vision},
      {"vless", Reality(), {}, vision},
      {"vless", likeAndroid(Reality(), "realitySettings")},
      {"vless", Reality("xhttp")},
      {"vless", withAlpn("xhttp", {"h3"})},
      {"vless", withAlpn("ws", {"h3"})},
      {"vless", withAlpn("httpupgrade", {"h3", "h2"})},
      {"vmess", Tls("httpupgrade")},
      {"trojan", Tls("grpc")},
      {"shadowsocks"},
      {"shadowsocks", {}, {{"method", "chacha20-ietf-poly1305"}}},
      {"hysteria", Tls("hysteria")},
      {"wireguard"},
      {"wireguard", {{"finalmask", {{"udp", json::array{salamander}}}}}},
  };
  serveJson();
  int count = 0;
  for (const auto& kind : kinds) {
    // Counts from client1 to client17 for the 17 rows. The name is both email and subId, so each
    // subscription holds one inbound and at(0) can't pick another row's.
    const std::string name = fmt::format("client{}", ++count);
    json::object client = kind.Client;
    client["subId"] = name;
    const json::object inbound = AddInbound(kind.Protocol, kind.Stream, kind.Settings);
    offer(inbound);
    AddClient(inbound, name, client);
    const json::object configuration = fetch(name).at(0).as_object();
    EXPECT_TRUE(test::ClientApp(configuration).Download()) << configuration.at("outbounds");
  }
}

// The certificate signs itself, so no authority vouches for the new one. Clients can accept it
// only through what a newly fetched configuration says about it.
TEST_P(SubscriptionsTest, ARenewedCertificateThatSignsItselfIsKnownAtTheNextUpdate) {
  serveJson();
  const json::object inbounds[] = {AddInbound("vless", Tls("ws")), AddInbound("trojan", Tls()),
                                   AddInbound("hysteria")};
  for (int i = 0; const json::object& inbound : inbounds)
    AddClient(inbound, fmt::format("client{}", i), {{"subId", fmt::format("client{}", i++)}});
  // Fetches anew on each call. A configuration kept from before the renewal would describe the old
  // certificate.
  const auto connects = [&](int i) {
    const json::object configuration = fetch(fmt::format("client{}", i)).at(0).as_object();
    return test::ClientApp(configuration).Download();
  };
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(connects(i)) << i;
  const net::KeyPair renewed = net::SelfSigned({"renewed.test"}).value();
  // Key and certificate are replaced under the paths that the inbounds already use, so nothing in
  // their stored settings changes.
  ASSERT_TRUE(WriteFile(BinFolder() + "/key.pem", renewed.KeyPem));
  ASSERT_TRUE(WriteFile(BinFolder() + "/cert.pem", renewed.CertificatePem));
  // Called directly, so that the test needn't wait until the panel notices the new files by
  // itself.
  Panel().Panel->Wings.Changes.Inbounds.FollowCertificates();
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(connects(i)) << i << " after the renewal";
}

TEST_P(SubscriptionsTest, HysteriaThatHopsBetweenPortsCarriesBytes) {
  json::object inbound = AddInbound("hysteria", Tls("hysteria"));
  // The range to hop in is the inbound's one port, such as "4000". The client goes through the
  // motions of hopping, but each hop ends where the inbound listens.
  const std::string ports = std::to_string(inbound.at("port").as_int64());
  inbound.at("streamSettings").as_object()["finalmask"] = {
      {"quicParams", {{"udpHop", {{"ports", ports}, {"interval", 5}}}}}};
  // Stored before the client is added and the subscription fetched, so that the configuration
  // includes the hopping.
  Do(fmt::format("/inbounds/update/{}", inbound.at("id").as_int64()), inbound);
  offer(inbound);
  AddClient(inbound, "ann", {{"subId", "ann"}});
  serveJson();
  const json::object configuration = fetch("ann").at(0).as_object();
  EXPECT_TRUE(test::ClientApp(configuration).Download()) << configuration.at("outbounds");
}

// The host entry sets its own address, path, header, mux, socket options and mask. The client has
// to combine them with the inbound's settings and still connect.
TEST_P(SubscriptionsTest, WhatAHostOverridesCarriesBytes) {
  const json::object inbound =
      AddInbound("vmess", {{"network", "ws"}, {"wsSettings", {{"path", "/own"}, {"host", "own.test"}}}});
  AddClient(inbound, "ann", {{"subId", "ann"}});
  // The address is given as a range, of which a /32 holds just one address. Header and path have
  // to agree with the inbound's "own.test" and "/own", and the path also carries a query. The last
  // three fields are JSON within strings.
  Do("/hosts/add",
     {{"remark", "cdn"},
      {"inboundIds", json::array({inbound.at("id")})},
      {"hosts", json::array({"127.0.0.1/32"})},
      {"hostHeader", "own.test"},
      {"path", "/own?ed=2048"},
      {"muxParams", R"({"enabled": true, "concurrency": 4})"},
      {"sockoptParams", R"({"tcpNoDelay": true})"},
      {"finalMask", R"({"tcp": [{"type": "fragment", "settings": {"packets": "1-3", "lengths": ["9-19"],
                         "delays": ["1-2"]}}]})"}});
  serveJson();
  const json::object configuration = fetch("ann").at(0).as_object();
  EXPECT_TRUE(test::ClientApp(configuration).Download()) << configuration.at("outbounds");
}

// The client belongs to the child, which speaks plain WebSocket, but the subscription has to lead
// it to the master, which takes off TLS and passes "/ws" on.
TEST_P(SubscriptionsTest, AFallbackIsReachedThroughItsMaster) {
  const json::object master = AddInbound("vless", Tls("tcp"));
  const json::object child = AddInbound("vless", {{"network", "ws"}, {"wsSettings", {{"path", "/ws"}}}});
  Do(fmt::format("/inbounds/{}/fallbacks", master.at("id").as_int64()),
     {{"fallbacks", json::array({json::object{{"childId", child.at("id")}, {"path", "/ws"}}})}});
  offer(child);
  AddClient(child, "ann", {{"subId", "ann"}});
  Reconcile();
  serveJson();
  const json::object configuration = fetch("ann").at(0).as_object();
  // The child has no TLS of its own, so "tls" proves that the configuration goes through the
  // master. A download alone could also succeed straight through the child's port.
  EXPECT_EQ(configuration.at("outbounds").at(0).at("streamSettings").at("security"), "tls");
  EXPECT_TRUE(test::ClientApp(configuration).Download()) << configuration.at("outbounds");
}

// One client on three inbounds, along with four balancers over them, has to get a working
// configuration for each inbound and each balancer.
TEST_P(SubscriptionsTest, BalancersCarryBytesWithMuxAndRouting) {
  // The order matters: these are the first inbounds of a new panel, and the balancers below name
  // them by the ids 1, 2 and 3.
  const json::object plain = AddInbound("vmess"), vision = AddInbound("vless", Reality()),
                     xhttp = AddInbound("vmess", {{"network", "xhttp"}});
  for (const json::object& inbound : {plain, vision, xhttp}) offer(inbound);
  AddClient(vision, "ann", {{"subId", "ann"}, {"flow", "xtls-rprx-vision"}});
  Do("/clients/ann/attach", {{"inboundIds", json::array({plain.at("id"), xhttp.at("id")})}});
  // Stored directly, one for each strategy. Only inbound 1 is given a weight, 2.5, so members with
  // and without one are mixed.
  for (const char* strategy : {"random", "roundRobin", "leastPing", "leastLoad"})
    ASSERT_TRUE(db::Insert(
        Panel().Panel->Wings.Storage.Database,
        SubBalancer{
            .Strategy = strategy, .InboundIds = {1, 2, 3}, .MemberWeights = {{1, 2.5}}, .Enabled = true}));
  serveJson({{"subJsonMux", R"({"enabled": true, "concurrency": 8})"},
             {"subJsonRoutingRules", R"({"BlockSites": ["domain:ads.example"]})"},
             {"subJsonObservatory", R"({"destination": "http://127.0.0.1:9/"})"}});

  const json::array configurations = fetch("ann");
  // Three inbounds and four balancers make seven configurations. Without this check, missing ones
  // would simply not be tried below.
  EXPECT_EQ(configurations.size(), 7);
  for (const json::value& configuration : configurations)
    EXPECT_TRUE(test::ClientApp(configuration.as_object()).Download()) << configuration;
}

TEST_WITH_REAL_CORE(SubscriptionsTest);

}  // namespace
