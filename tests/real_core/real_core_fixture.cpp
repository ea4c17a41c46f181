#include "real_core/real_core_fixture.h"

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/random.h"
#include "base/secrets/wireguard_keys.h"
#include "core/program/executable.h"
#include "support/json.h"
#include "support/ports.h"

namespace test {
namespace {

using namespace std::chrono_literals;

constexpr const char* serverName = "proxy.test";

void installCore(const std::filesystem::path& bin) {
  const std::filesystem::path program = RealCore();
  std::filesystem::create_directories(bin);
  std::filesystem::copy_file(program, bin / core::GetBinaryName());
  for (const char* file : {"geoip.dat", "geosite.dat"})
    std::filesystem::copy_file(program.parent_path() / file, bin / file);
}

void redirectToLoopback(store::Settings& settings) {
  json::value config = Json(settings.GetXrayConfigTemplate().value());
  config.at("outbounds").at(0).at("settings") =
      Json(R"({"redirect": "127.0.0.1:0", "finalRules": [{"action": "allow"}]})");
  json::array& rules = config.at("routing").at("rules").as_array();
  rules.erase(
      std::ranges::find_if(rules, [](const json::value& rule) { return FindMember(rule, "ip") != nullptr; }));
  EXPECT_TRUE(settings.SetString("xrayTemplateConfig", CompactJson(config)));
}

std::string inUrlAlphabet(std::string_view key) {
  return Base64Encode(Base64DecodeAny(key).value(), Base64::UrlUnpadded);
}

json::object clientSettings(const json::object& inbound, const json::value& client) {
  const std::string_view protocol = FindText(inbound, "protocol");
  const json::value& server = inbound.at("settings");
  if (protocol == "wireguard") {
    const json::object peer{{"endpoint", fmt::format("127.0.0.1:{}", inbound.at("port").as_int64())},
                            {"publicKey", PublicKeyFromPrivate(FindText(server, "secretKey")).value()},
                            {"preSharedKey", FindText(client, "preSharedKey")}};
    return {{"secretKey", client.at("privateKey")},
            {"address", client.at("allowedIPs")},
            {"noKernelTun", true},
            {"peers", json::array{peer}}};
  }
  json::object settings{{"address", "127.0.0.1"}, {"port", inbound.at("port")}};
  for (const char* key : {"id", "flow", "password"}) settings[key] = FindText(client, key);
  if (protocol == "vless") settings["encryption"] = "none";
  if (protocol == "hysteria") settings["version"] = 2;
  if (protocol == "shadowsocks") settings["method"] = server.at("method");
  if (FindText(server, "method").starts_with("2022-"))
    settings["password"] = fmt::format("{}:{}", FindText(server, "password"), FindText(client, "password"));
  return settings;
}

}  // namespace

void RealCoreTest::SetUp() {
  if (RealCore().empty()) GTEST_SKIP() << "TEST_REAL_CORE names no core";
  PanelTest::SetUp();
  const auto variables = FreshVariables();
  installCore(variables.at("TOLVI_BIN_FOLDER"));
  panel_ = &StartPanel(variables);
  redirectToLoopback(panel_->Panel->Wings.Storage.Settings);
  ASSERT_TRUE(panel_->Panel->Wings.Core.Xray.RestartXray(core::Force::Yes));

  certificate_ = net::SelfSigned({serverName}).value();
  ASSERT_TRUE(WriteFile(BinFolder() + "/cert.pem", certificate_.CertificatePem));
  ASSERT_TRUE(WriteFile(BinFolder() + "/key.pem", certificate_.KeyPem));
}

json::value RealCoreTest::Do(const std::string& path, const json::object& body) {
  json::object answer = panel_->Post(path, body);
  EXPECT_EQ(answer.at("success"), true) << path << ": " << answer;
  return answer["obj"];
}

json::object RealCoreTest::Tls(const std::string& network) {
  const json::object files{{"certificateFile", BinFolder() + "/cert.pem"},
                           {"keyFile", BinFolder() + "/key.pem"}};
  return {{"network", network},
          {"security", "tls"},
          {"tlsSettings", {{"serverName", serverName}, {"certificates", json::array{files}}}}};
}

json::object RealCoreTest::Reality(const std::string& network) {
  const std::int64_t port = FreePort();
  const json::object target{
      {"listen", "127.0.0.1"}, {"port", port}, {"protocol", "http"}, {"streamSettings", Tls()}};
  realityTargets_.emplace_back(json::object{{"inbounds", json::array{target}}});
  const WireguardKeypair keys = GenerateWireguardKeypair();
  const json::object forApps{{"publicKey", inUrlAlphabet(keys.PublicKey)}, {"fingerprint", "chrome"}};
  return {{"network", network},
          {"security", "reality"},
          {"realitySettings",
           {{"target", fmt::format("127.0.0.1:{}", port)},
            {"serverNames", json::array{serverName}},
            {"privateKey", inUrlAlphabet(keys.PrivateKey)},
            {"shortIds", json::array{HexEncode(RandomBytes(4))}},
            {"settings", forApps}}}};
}

json::object RealCoreTest::AddInbound(const std::string& protocol, json::object stream,
                                      json::object settings) {
  if (protocol == "vless") settings.emplace("decryption", "none");
  if (protocol == "wireguard") settings.emplace("secretKey", GenerateWireguardKeypair().PrivateKey);
  if (protocol == "shadowsocks") {
    settings.emplace("method", "2022-blake3-aes-256-gcm");
    settings.emplace("password", Base64Encode(RandomBytes(32)));
  }
  if (protocol == "hysteria" && stream.empty()) {
    stream = Tls("hysteria");
    stream["tlsSettings"].as_object()["alpn"] = json::array{"h3"};
    stream["hysteriaSettings"] = {{"version", 2}};
  }
  if (protocol != "wireguard") stream.emplace("network", "tcp");
  settings.emplace("clients", json::array());
  const json::value added = Do("/inbounds/add", {{"enable", true},
                                                 {"listen", "127.0.0.1"},
                                                 {"shareAddrStrategy", "custom"},
                                                 {"shareAddr", "localhost"},
                                                 {"port", FreePort()},
                                                 {"protocol", protocol},
                                                 {"settings", settings},
                                                 {"streamSettings", stream}});
  return Stored(added.as_object());
}

json::object RealCoreTest::AddClient(const json::object& inbound, const std::string& email,
                                     json::object fields) {
  fields["email"] = email;
  Do("/clients/add", {{"client", fields}, {"inboundIds", json::array{inbound.at("id")}}});
  return OutboundOf(inbound, email);
}

json::object RealCoreTest::OutboundOf(const json::object& inbound, const std::string& email) {
  const json::object stored = Stored(inbound);
  for (const json::value& client : Elements(stored.at("settings"), "clients")) {
    if (FindText(client, "email") != email) continue;
    json::object stream = clientStream(stored);
    if (json::object* hysteria = FindObject(stream, "hysteriaSettings"))
      (*hysteria)["auth"] = client.at("auth");
    return {{"protocol", stored.at("protocol")},
            {"settings", clientSettings(stored, client)},
            {"streamSettings", stream}};
  }
  throw std::invalid_argument("the inbound has no client " + email);
}

json::object RealCoreTest::clientStream(const json::object& inbound) const {
  const json::object* server = FindObject(inbound, "streamSettings");
  json::object stream = server ? *server : json::object();
  if (json::object* tls = FindObject(stream, "tlsSettings")) {
    tls->erase("certificates");
    (*tls)["pinnedPeerCertSha256"] = net::CertificateSha256(certificate_.CertificatePem).value();
  }
  if (json::object* reality = FindObject(stream, "realitySettings")) {
    json::object forApps = reality->at("settings").as_object();
    forApps["serverName"] = serverName;
    forApps["shortId"] = reality->at("shortIds").at(0);
    *reality = std::move(forApps);
  }
  return stream;
}

json::object RealCoreTest::Stored(const json::object& inbound) {
  return panel_->Get(fmt::format("/inbounds/get/{}", inbound.at("id").as_int64())).at("obj").as_object();
}

void RealCoreTest::LeadToVpn(std::string_view tag, const char* way) {
  json::value config = Json(panel_->Panel->Wings.Core.Template.GetXraySetting().value());
  json::array& outbounds = config.at("outbounds").as_array();
  if (FindText(outbounds.back(), "tag") != "vpn") {
    outbounds.push_back(json::value(outbounds.front()));
    outbounds.back().as_object()["tag"] = "vpn";
    const json::object balancer{{"tag", "vpns"}, {"selector", json::array{"vpn"}}};
    config.at("routing").as_object()["balancers"] = json::array{balancer};
  }
  config.at_pointer("/routing/rules")
      .as_array()
      .push_back(json::object{{"inboundTag", json::array{tag}},
                              {way, way == std::string_view("outboundTag") ? "vpn" : "vpns"}});
  Do("/xray/update", {{"xraySetting", CompactJson(config)}});
}

std::int64_t RealCoreTest::DownloadedBy(std::string_view outbound) {
  EXPECT_TRUE(panel_->Panel->Wings.Core.Xray.ReadCounters());
  panel_->Panel->Wings.Traffic.Charge.SettleTraffic();
  const json::object traffic = panel_->Get("/xray/getOutboundsTraffic");
  for (const json::value& row : traffic.at("obj").as_array())
    if (FindText(row, "tag") == outbound) return row.at("down").as_int64();
  return 0;
}

void RealCoreTest::Reconcile() {
  core::XrayService& xray = panel_->Panel->Wings.Core.Xray;
  xray.MayLack("what the test has stored");
  xray.PayDebts(core::XrayService::Pay::All);
}

bool RealCoreTest::Ends(const SlowDownload& download) {
  const Context patience = Context().WithTimeout(20s);
  while (!patience.Ended())
    if (!download.Fetch(1024, 3s)) return true;
  return false;
}

void RealCoreTest::RestartPanel() {
  panel_->Panel.reset();
  panel_->Panel = app::Panel::Open(panel_->Environment, {}).value();
  EXPECT_TRUE(panel_->Panel->Start());
}

}  // namespace test
