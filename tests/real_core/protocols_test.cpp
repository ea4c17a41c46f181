// Each protocol, and the usual transports and securities, from the first client to the last.
#include "real_core/real_core_fixture.h"
#include "support/json.h"

namespace {

class ProtocolsTest : public test::RealCoreTest {};

TEST_P(ProtocolsTest, TheUsualKindsCarryBytesAtOnceAndAfterARestart) {
  const auto plain = [](const char* network) { return json::object{{"network", network}}; };
  const auto offeringHttp2 = [&](const char* network) {
    json::object stream = Tls(network);
    stream["tlsSettings"].as_object()["alpn"] = json::array{"h2", "http/1.1"};
    return stream;
  };
  const struct {
    const char* Protocol;
    json::object Stream = {};
    json::object Settings = {};
    json::object Client = {};
  } kinds[] = {
      {"vless"},
      {"vless", plain("ws")},
      {"vless", plain("httpupgrade")},
      {"vless", plain("grpc")},
      {"vless", plain("xhttp")},
      {"vless", plain("kcp")},
      {"vless", Tls(), {}, {{"flow", "xtls-rprx-vision"}}},
      {"vless", Tls("ws")},
      {"vless", offeringHttp2("ws")},
      {"vless", offeringHttp2("httpupgrade")},
      {"vless", Tls("xhttp")},
      {"vless", Reality(), {}, {{"flow", "xtls-rprx-vision"}}},
      {"vless", Reality("xhttp")},
      {"vmess"},
      {"vmess", Tls("ws")},
      {"trojan", Tls()},
      {"trojan", Tls("grpc")},
      {"shadowsocks"},
      {"shadowsocks", {}, {{"method", "chacha20-ietf-poly1305"}}},
      {"hysteria"},
      {"wireguard"},
  };
  const auto first = CoreProcess();
  std::vector<json::object> outbounds;
  for (const auto& kind : kinds) {
    const json::object inbound = AddInbound(kind.Protocol, kind.Stream, kind.Settings);
    outbounds.push_back(AddClient(inbound, fmt::format("client{}", outbounds.size()), kind.Client));
    EXPECT_TRUE(test::ClientApp(outbounds.back()).Download()) << outbounds.back();
  }
  Reconcile();
  EXPECT_EQ(CoreProcess(), first);

  RestartPanel();
  for (const json::object& outbound : outbounds)
    EXPECT_TRUE(test::ClientApp(outbound).Download()) << outbound;
}

TEST_P(ProtocolsTest, ClientsComeAndGoBesideARunningDownload) {
  ASSERT_TRUE(Panel().Panel->Wings.Storage.Settings.SetString("restartXrayOnClientDisable", "false"));
  for (const std::string protocol : {"vless", "vmess", "trojan", "shadowsocks", "hysteria", "wireguard"}) {
    SCOPED_TRACE(protocol);
    const json::object inbound = AddInbound(protocol);
    const test::ClientApp bystander(AddClient(inbound, "bystander-" + protocol));
    const test::SlowDownload download = bystander.StartDownload();

    // Each check starts an app of its own: one that is connected to Hysteria stays so.
    const json::object outbound = AddClient(inbound, protocol);
    EXPECT_TRUE(test::ClientApp(outbound).Download());
    Reconcile();
    Do("/clients/bulkDisable", {{"emails", json::array{protocol}}});
    EXPECT_TRUE(test::ClientApp(outbound).IsLockedOut());
    Reconcile();
    Do("/clients/bulkEnable", {{"emails", json::array{protocol}}});
    EXPECT_TRUE(test::ClientApp(outbound).Download());
    Do("/clients/del/" + protocol);
    EXPECT_TRUE(test::ClientApp(outbound).IsLockedOut());
    Reconcile();
    EXPECT_TRUE(download.IsAlive());
  }
}

TEST_P(ProtocolsTest, ADisabledClientLosesItsOpenConnections) {
  const json::object inbound = AddInbound("vless");
  const test::ClientApp ann(AddClient(inbound, "ann"));
  const test::ClientApp bob(AddClient(inbound, "bob"));
  const test::SlowDownload download = ann.StartDownload();
  Do("/clients/bulkDisable", {{"emails", {"ann"}}});
  Reconcile();
  EXPECT_FALSE(download.IsAlive());
  EXPECT_TRUE(bob.Download());
}

TEST_P(ProtocolsTest, AnEditOfRealityTakesEffectWithoutARestart) {
  const test::ClientApp bystander(AddClient(AddInbound("vless"), "bystander"));
  const json::object inbound = AddInbound("vless", Reality());
  const test::ClientApp before(AddClient(inbound, "ann"));
  Reconcile();
  const test::SlowDownload download = bystander.StartDownload();

  json::object edited = Stored(inbound);
  edited["streamSettings"] = Reality();
  Do(fmt::format("/inbounds/update/{}", inbound.at("id").as_int64()), edited);
  Reconcile();
  EXPECT_TRUE(test::ClientApp(OutboundOf(inbound, "ann")).Download());
  EXPECT_TRUE(before.IsLockedOut());
  EXPECT_TRUE(download.IsAlive());
}

// What a comparison finds, nobody has told the core of. It must not cut off everybody for that.
TEST_P(ProtocolsTest, AComparisonReplacesInboundsWithoutARestart) {
  const test::ClientApp bystander(AddClient(AddInbound("vless"), "bystander"));
  const test::SlowDownload download = bystander.StartDownload();
  const auto store = [&](const json::object& inbound, const char* column, const json::value& value) {
    ASSERT_TRUE(Panel().Panel->Wings.Storage.Database.Execute(
        fmt::format("UPDATE inbounds SET {} = ? WHERE id = ?", column), CompactJson(value),
        inbound.at("id").as_int64()));
  };
  const auto overHttp3 = [&](const char* path) {
    json::object stream = Tls("xhttp");
    stream["tlsSettings"].as_object()["alpn"] = json::array{"h3"};
    stream["xhttpSettings"] = {{"path", path}};
    return stream;
  };
  const struct {
    json::object Before, After;
  } streams[] = {{Reality(), Reality()}, {overHttp3("/a"), overHttp3("/b")}};
  for (const auto& stream : streams) {
    const json::object inbound = AddInbound("vless", stream.Before);
    const std::string email = fmt::format("client{}", inbound.at("id").as_int64());
    const test::ClientApp before(AddClient(inbound, email));
    EXPECT_TRUE(before.Download());
    store(inbound, "stream_settings", stream.After);
    Reconcile();
    // Each app comes from another port, and may meet another socket of the core.
    for (int app = 0; app < 5; ++app)
      EXPECT_TRUE(test::ClientApp(OutboundOf(inbound, email)).Download()) << stream.After << app;
    EXPECT_TRUE(before.IsLockedOut()) << stream.After;
  }

  const auto withAccount = [](const char* user) {
    return json::object{{"auth", "password"}, {"accounts", {{{"user", user}, {"pass", "secret"}}}}};
  };
  const json::object inbound = AddInbound("mixed", {}, withAccount("ann"));
  store(inbound, "settings", withAccount("ben"));
  Reconcile();
  const auto appOf = [&](const char* user) {
    return test::ClientApp(
        {{"protocol", "socks"},
         {"settings",
          {{"address", "127.0.0.1"}, {"port", inbound.at("port")}, {"user", user}, {"pass", "secret"}}}});
  };
  EXPECT_TRUE(appOf("ben").Download());
  EXPECT_TRUE(appOf("ann").IsLockedOut());
  EXPECT_TRUE(download.IsAlive());
}

TEST_P(ProtocolsTest, AReverseProxyReturnsWhenItsInboundIsReplaced) {
  const json::object entry = AddInbound("vless");
  json::object up = AddClient(entry, "home", {{"reverse", {{"tag", "home"}}}});
  up["settings"].as_object()["reverse"] = {{"tag", "from-panel"}};
  up["tag"] = "up";
  const json::object account{{"user", "ann"}, {"pass", "secret"}};
  const json::object door =
      AddInbound("mixed", {}, {{"auth", "password"}, {"accounts", json::array{account}}});
  json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
  config.at("routing").at("rules").as_array().push_back(
      json::object{{"inboundTag", json::array{door.at("tag")}}, {"outboundTag", "home"}});
  Do("/xray/update", {{"xraySetting", CompactJson(config)}});
  Reconcile();

  const json::object loopback{{"redirect", "127.0.0.1:0"}, {"finalRules", {{{"action", "allow"}}}}};
  const json::object direct{{"tag", "direct"}, {"protocol", "freedom"}, {"settings", loopback}};
  const json::object rule{{"inboundTag", {"from-panel"}}, {"outboundTag", "direct"}};
  const test::OtherCore home({{"outbounds", {direct, up}}, {"routing", {{"rules", json::array{rule}}}}});
  json::object login = account;
  login.insert({{"address", "127.0.0.1"}, {"port", door.at("port")}});
  const test::ClientApp app({{"protocol", "socks"}, {"settings", login}});
  const auto isThere = [&] {
    const Context patience = Context().WithTimeout(std::chrono::seconds(30));
    while (!patience.Ended())
      if (!app.IsLockedOut()) return true;
    return false;
  };
  ASSERT_TRUE(isThere());
  ASSERT_TRUE(Panel().Panel->Wings.Storage.Database.Execute("UPDATE inbounds SET sniffing = ? WHERE id = ?",
                                                            R"({"enabled": true, "destOverride": ["tls"]})",
                                                            entry.at("id").as_int64()));
  const auto core = CoreProcess();
  Reconcile();
  EXPECT_TRUE(isThere());
  EXPECT_EQ(CoreProcess(), core);
}

TEST_P(ProtocolsTest, Shadowsocks2022WithoutClientsIsClosedToItsOwnKey) {
  const json::object inbound = AddInbound("shadowsocks");
  json::object outbound = AddClient(inbound, "ann");
  Do("/clients/del/ann");
  RestartPanel();
  outbound["settings"].as_object()["password"] = inbound.at("settings").at("password");
  EXPECT_TRUE(test::ClientApp(outbound).IsLockedOut());
}

TEST_P(ProtocolsTest, ShadowsocksOverUdpTransportsLetsEveryAppIn) {
  json::object http3 = Tls("xhttp");
  http3["tlsSettings"].as_object()["alpn"] = json::array{"h3"};
  for (const json::object& stream : {json::object{{"network", "kcp"}}, http3}) {
    const json::object inbound = AddInbound("shadowsocks", stream, {{"network", "tcp,udp"}});
    const json::object outbound = AddClient(inbound, fmt::format("client{}", inbound.at("id").as_int64()));
    for (int app = 0; app < 8; ++app) ASSERT_TRUE(test::ClientApp(outbound).Download()) << stream << app;
  }
}

TEST_P(ProtocolsTest, XhttpOverHttp3SharesItsPortWithTcp) {
  const json::object onTcp = AddInbound("vless", Reality());
  json::object stream = Tls("xhttp");
  stream["tlsSettings"].as_object()["alpn"] = json::array{"h3"};
  json::object onUdp = AddInbound("vless", stream);
  onUdp["port"] = onTcp.at("port");
  Do(fmt::format("/inbounds/update/{}", onUdp.at("id").as_int64()), onUdp);
  EXPECT_TRUE(test::ClientApp(AddClient(onTcp, "ann")).Download());
  EXPECT_TRUE(test::ClientApp(AddClient(onUdp, "bob")).Download());
}

TEST_P(ProtocolsTest, ACrowdJoinsShadowsocks2022BesideARunningDownload) {
  const json::object inbound = AddInbound("shadowsocks");
  const test::ClientApp bystander(AddClient(inbound, "bystander"));
  const test::SlowDownload download = bystander.StartDownload();
  json::array clients;
  for (int i = 0; i < 500; ++i)
    clients.push_back(
        {{"client", {{"email", std::to_string(i)}}}, {"inboundIds", json::array{inbound.at("id")}}});
  Do("/clients/import", {{"data", CompactJson(clients)}});
  EXPECT_TRUE(test::ClientApp(OutboundOf(inbound, "499")).Download());
  Reconcile();
  EXPECT_TRUE(download.IsAlive());
}

TEST_P(ProtocolsTest, AStoredMixedInboundWithoutAccountsIsNoOpenHttpProxy) {
  const json::object account{{"user", "ann"}, {"pass", "secret"}};
  const json::object inbound =
      AddInbound("mixed", {}, {{"auth", "password"}, {"accounts", json::array{account}}});
  Reconcile();
  json::object outbound{{"protocol", "http"}, {"settings", account}};
  json::object& server = outbound["settings"].as_object();
  server.insert({{"address", "127.0.0.1"}, {"port", inbound.at("port")}});
  EXPECT_TRUE(test::ClientApp(outbound).Download());

  ASSERT_TRUE(Panel().Panel->Wings.Storage.Database.Execute("UPDATE inbounds SET settings = ?",
                                                            R"({"auth": "password", "accounts": []})"));
  RestartPanel();
  server.erase("user");
  EXPECT_TRUE(test::ClientApp(outbound).IsLockedOut());
}

TEST_WITH_REAL_CORE(ProtocolsTest);

}  // namespace
