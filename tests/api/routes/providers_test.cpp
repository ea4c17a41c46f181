#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "api/routes/tables.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "outbounds/vpn/providers_fixture.h"
#include "store/panel/setting_keys.h"
#include "support/json.h"
#include "support/small_server.h"
#include "web/http.h"

namespace {

using testing::HasSubstr;

class ProvidersApiTest : public test::ApiTest {
 protected:
  ProvidersApiTest() {
    SetVariable("TOLVI_WARP_API", Provider.Url());
    SetVariable("TOLVI_NORDVPN_API", Provider.Url());
    SetVariable("TOLVI_PIA_TOKENS", Provider.Url("/token"));
    SetVariable("TOLVI_PIA_SERVERS", Provider.Url("/servers/v6"));
    SetVariable("TOLVI_KEYS_FOLDER", Provider.KeysFolder());
  }

  // As the pages send it.
  json::object Form(const std::string& path, const std::string& body = "") {
    const web::Response response =
        SendAsAdmin("POST", "/xray" + path, "application/x-www-form-urlencoded", body);
    return ParseJsonObject(response.Body).value_or(json::object());
  }

  test::Providers Provider;
};

TEST_P(ProvidersApiTest, AWarpDeviceIsRegisteredAndChanged) {
  EXPECT_EQ(Form("/warp/data")["obj"], "");
  const WireguardKeypair keys = GenerateWireguardKeypair();
  const json::object registered =
      Post("/xray/warp/reg", {{"privateKey", keys.PrivateKey}, {"publicKey", keys.PublicKey}});
  EXPECT_EQ(FindText(test::Json(registered.at("obj").as_string()).at("data"), "private_key"),
            keys.PrivateKey);

  const json::object refused = Form("/warp/interval", "interval=-5");
  EXPECT_EQ(refused.at("msg"), " (invalid warp update interval\n)");
  EXPECT_EQ(refused.at("obj"), "");
  EXPECT_EQ(Form("/warp/interval", "interval=0")["success"], true);
  EXPECT_EQ(Settings().GetInt("warpLastUpdate").value(), 0);
  EXPECT_EQ(Post("/xray/warp/interval", {{"interval", 30}})["success"], true);
  EXPECT_EQ(Settings().GetInt("warpUpdateInterval").value(), 30);
  EXPECT_EQ(Settings().GetInt("warpLastUpdate").value(), Now / 1000);

  Now += 5000;
  EXPECT_EQ(Panel().Core.Xray.Debts().Take(core::Debt::Comparison), "");
  EXPECT_EQ(Form("/warp/changeIp")["success"], true);
  EXPECT_EQ(Provider.Devices.size(), 2);
  EXPECT_EQ(Settings().GetInt("warpLastUpdate").value(), Now / 1000);
  EXPECT_NE(Panel().Core.Xray.Debts().Take(core::Debt::Comparison), "");

  EXPECT_EQ(Form("/warp/del")["obj"], "");
  EXPECT_EQ(Form("/warp/other")["success"], true);
  EXPECT_EQ(Form("/warp/config")["success"], false);
}

TEST_P(ProvidersApiTest, NordVpnAndPiaSignIn) {
  EXPECT_THAT(Form("/nord/reg", "token=" + Provider.NordToken)["obj"].as_string().c_str(),
              HasSubstr("private_key"));
  EXPECT_EQ(Form("/nord/servers", "countryId=x")["msg"], " (invalid country ID\n)");
  EXPECT_EQ(Form("/nord/servers", "countryId=81")["success"], true);

  EXPECT_EQ(Form("/pia/data")["obj"], nullptr);
  EXPECT_EQ(Form("/pia/data")["success"], true);
  const json::object account =
      Post("/xray/pia/reg", {{"username", Provider.PiaUser}, {"password", Provider.PiaPassword}});
  EXPECT_EQ(account.at("obj").at("accountHint"), "p1****67");
  EXPECT_EQ(Form("/pia/countries")["obj"], test::Json(R"([{"code": "AT"}, {"code": "DE"}])"));
  EXPECT_EQ(Form("/pia/servers", "countryCode=de")["obj"].at("servers").as_array().size(), 2);
  EXPECT_EQ(Form("/pia/servers", "countryCode=deu")["msg"], " (Select a country.\n)");
  EXPECT_EQ(Form("/pia/del")["success"], true);
  EXPECT_EQ(Form("/pia/addKey", "hostname=berlin423")["msg"], " (Sign in with a PIA account first.\n)");
  EXPECT_EQ(Form("/pia/other")["msg"], "unknown action (unknown action\n)");
}

TEST(ProviderAccountsTest, AreSecretSettings) {
  for (const api::Route& route : api::ProviderRoutes()) {
    const std::string provider = Split(route.Pattern, '/').at(2);
    // PIA's service seals the token by itself.
    EXPECT_TRUE(provider == "pia" || store::PlaceOfSecret(provider))
        << "setting_keys.cpp doesn't seal the account at " << provider;
  }
}

// A server that replaces the panel's database as soon as it is asked for anything, and then refuses.
class ImportDuringCallsTest : public ProvidersApiTest {
 protected:
  ImportDuringCallsTest() {
    for (const char* variable :
         {"TOLVI_WARP_API", "TOLVI_NORDVPN_API", "TOLVI_PIA_TOKENS", "TOLVI_PIA_SERVERS"})
      SetVariable(variable, fmt::format("http://127.0.0.1:{}", server_.Port()));
  }

  void Import() {
    Imports += Database().Replace({.Replace = [] { return Result<void>(); }}).has_value();
  }

  std::atomic<int> Imports = 0;

 private:
  test::SmallServer server_{[this](test::Peer& peer) {
    if (!peer.ReadRequest()) return;
    Import();
    peer.Write(test::HttpAnswer("", "500 Internal Server Error", "Connection: close\r\n"));
  }};
};

TEST_P(ImportDuringCallsTest, NoProviderHoldsItUp) {
  for (const char* call : {"/warp/regMasque", "/nord/countries", "/pia/reg", "/pia/countries"}) {
    Imports = 0;
    EXPECT_EQ(Form(call, "username=a&password=b")["success"], false);
    EXPECT_GE(Imports, 1) << call;
  }
  Imports = 0;
  test::SmallServer mail([this](test::Peer&) { Import(); });
  Post("/setting/update", {{"smtpHost", "127.0.0.1"},
                           {"smtpPort", mail.Port()},
                           {"smtpFrom", "panel@example.org"},
                           {"smtpTo", "ann@example.org"}});
  Post("/setting/testSmtp");
  EXPECT_EQ(Imports, 1);
}

TEST_ON_BOTH_ENGINES(ProvidersApiTest);
TEST_ON_BOTH_ENGINES(ImportDuringCallsTest);

}  // namespace
