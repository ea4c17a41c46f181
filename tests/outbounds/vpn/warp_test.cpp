#include "outbounds/vpn/warp.h"

#include <thread>

#include "base/logging/logger.h"
#include "base/secrets/wireguard_keys.h"
#include "outbounds/vpn/vpn_fixture.h"
#include "outbounds/vpn/warp_rotation.h"
#include "support/loader.h"

namespace outbounds {
namespace {

using testing::Each;
using testing::HasSubstr;
using testing::Not;

constexpr UnixMs hour = 3'600'000;

class WarpTest : public test::VpnTest {
 protected:
  void SetUp() override {
    VpnTest::SetUp();
    if (IsSkipped()) return;
    template_.emplace(Settings(), loader_, core::TemplateHooks{.Try = [this](auto&, auto&) -> Result<void> {
                        if (CoreRefuses) return Fail("peer without endpoint");
                        return {};
                      }});
    warp_.emplace(WarpService::Sources{.Settings = Settings(),
                                       .Template = *template_,
                                       .Http = Http,
                                       .Proxy =
                                           [this] {
                                             if (Meanwhile) std::exchange(Meanwhile, nullptr)();
                                             return "";
                                           },
                                       .Now = TestClock(),
                                       .Api = Provider.Url()});
  }

  WarpService& warp() { return *warp_; }

  bool CoreRefuses = false;  // any template
  std::function<void()> Meanwhile;  // happens during the next call of WARP

  json::object stored() { return ParseJsonObject(warp_->GetWarpData().value()).value(); }

  json::object registerDevice() { return ParseJsonObject(warp_->RegWarp({}, "", "").value()).value(); }

  std::string outboundKey() {
    const json::object config = ParseJsonObject(template_->GetXraySetting().value()).value();
    return std::string(FindText(config.at("outbounds").at(0).at("settings"), "secretKey"));
  }

  void storeOutbound() {
    ASSERT_TRUE(template_->SaveXraySetting(
        R"({"outbounds": [{"tag": "warp", "protocol": "wireguard", "settings": {"secretKey": "old"}}]})"));
  }

 private:
  test::Loader loader_;
  std::optional<core::Template> template_;
  std::optional<WarpService> warp_;
};

TEST_P(WarpTest, RegistersADeviceAndKeepsItSealed) {
  const json::object answer = registerDevice();
  EXPECT_EQ(answer.at("data"), stored());
  EXPECT_EQ(stored().at("device_id"), "device-1");
  EXPECT_EQ(stored().at("client_id"), "AQID");
  EXPECT_EQ(answer.at("config").at("config").at("interface").at("addresses").at("v4"), "172.16.0.1");
  EXPECT_TRUE(Codec::IsEncrypted(Row("warp")));
  EXPECT_EQ(PublicKeyFromPrivate(FindText(stored(), "private_key")).value(),
            Provider.Devices["device-1"].Key);
  EXPECT_THAT(warp().GetWarpConfig({}).value(), HasSubstr(Provider.Devices["device-1"].Key));

  ASSERT_TRUE(warp().DelWarpData());
  EXPECT_EQ(warp().GetWarpData().value(), "");
}

TEST_P(WarpTest, AnAnswerThatLacksSomethingChangesNothing) {
  registerDevice();
  const json::object before = stored();
  const std::string key = GenerateWireguardKeypair().PublicKey;
  const auto refusal = [&](int status, const std::string& body) {
    Provider.Refuse("/reg", status, body);
    return warp().RegWarp({}, "private", key).error().Text;
  };
  EXPECT_EQ(refusal(200, "{}"), "warp register: missing 'id' in response\n");
  EXPECT_EQ(refusal(200, R"({"id": "a"})"), "warp register: missing 'token' in response\n");
  EXPECT_EQ(refusal(200, R"({"id": "a", "token": "b"})"), "warp register: missing 'account' in response\n");
  EXPECT_EQ(refusal(200, R"({"id": "a", "token": "b", "account": {}})"),
            "warp register: missing 'account.license' in response\n");
  EXPECT_EQ(refusal(429, R"({"errors": [{"message": "Too many"}]})"), "Too many\n");
  EXPECT_EQ(refusal(500, "<html>"), "warp api POST /v0a4005/reg returned status 500: <html>");
  EXPECT_EQ(stored(), before);
}

TEST_P(WarpTest, NoErrorQuotesASecret) {
  registerDevice();
  const std::string token = Provider.Devices["device-1"].Token;
  Provider.Refuse("/account", 200, R"({"echo": ")" + Provider.License + " " + token + "\"}");
  EXPECT_EQ(warp().SetWarpLicense({}, Provider.License).error().Text,
            R"(warp set license failed: unexpected response: {"echo": "*** ***"})");
}

TEST_P(WarpTest, ANewAddressReachesTheTemplateAndKeepsTheLicense) {
  storeOutbound();
  EXPECT_FALSE(warp().ChangeWarpIP({}));  // without a device
  registerDevice();
  EXPECT_EQ(warp().SetWarpLicense({}, "wrong").error().Text, "Invalid license\n");
  Provider.Refuse("/account", 503, "a * b");
  EXPECT_THAT(warp().SetWarpLicense({}, "*").error().Text, HasSubstr(": a *** b"));
  Provider.Relent();
  ASSERT_TRUE(warp().SetWarpLicense({}, Provider.License));
  EXPECT_EQ(FindText(stored(), "license_key"), Provider.License);

  const json::object changed = ParseJsonObject(warp().ChangeWarpIP({}).value()).value();
  EXPECT_EQ(changed.at("data"), stored());
  EXPECT_FALSE(changed.contains("warning"));
  EXPECT_EQ(stored().at("device_id"), "device-2");
  EXPECT_EQ(FindText(stored(), "private_key"), outboundKey());
  EXPECT_EQ(Provider.Devices["device-2"].License, Provider.License);

  Provider.License = "withdrawn";
  const json::object poorer = ParseJsonObject(warp().ChangeWarpIP({}).value()).value();
  EXPECT_EQ(poorer.at("warning"), "failed to re-apply WARP license: Invalid license\n");
  EXPECT_EQ(poorer.at("data"), stored());
  EXPECT_EQ(stored().at("license_key"), "license-1234567890-abcdefgh");
}

TEST_P(WarpTest, ADeviceThatTheCoreCantUseChangesNothing) {
  storeOutbound();
  registerDevice();
  const json::object before = stored();
  CoreRefuses = true;
  EXPECT_THAT(warp().ChangeWarpIP({}).error().Text, HasSubstr("peer without endpoint"));
  EXPECT_EQ(stored(), before);
  EXPECT_EQ(outboundKey(), "old");
}

TEST_P(WarpTest, ALicenseDoesntBringBackTheDeviceBefore) {
  registerDevice();
  Meanwhile = [this] { registerDevice(); };
  EXPECT_THAT(warp().SetWarpLicense({}, Provider.License).error().Text, HasSubstr("was replaced meanwhile"));
  EXPECT_EQ(stored().at("device_id"), "device-2");
}

TEST_P(WarpTest, TwoChangesAtOnceDontMix) {
  storeOutbound();
  registerDevice();
  Meanwhile = [this] { std::thread([this] { EXPECT_FALSE(warp().ChangeWarpIP({})); }).join(); };
  ASSERT_TRUE(warp().ChangeWarpIP({}));
  EXPECT_EQ(FindText(stored(), "private_key"), outboundKey());
}

TEST_P(WarpTest, MasqueNeedsNoStoredDevice) {
  const json::object device = ParseJsonObject(warp().RegWarpMasque({}).value()).value();
  EXPECT_TRUE(FindText(device, "privateKey").starts_with("-----BEGIN PRIVATE KEY-----\n"));
  EXPECT_EQ(device.at("publicKey"), "masque-peer");
  EXPECT_EQ(device.at("address"), json::array{"172.16.0.2"});
  EXPECT_EQ(device.at("endpoint"), "162.159.198.1");
  EXPECT_EQ(warp().GetWarpData().value(), "");
}

TEST_P(WarpTest, TheAddressChangesWhenItsTimeHasCome) {
  int restarts = 0;
  WarpRotation rotation(
      Settings(), warp(), [&] { ++restarts; }, TestClock());
  const auto runAfter = [&](UnixMs time) {
    Now += time;
    rotation.Run({});
    return Provider.Devices.size();
  };
  registerDevice();
  EXPECT_EQ(runAfter(1000 * hour), 1);  // switched off
  ASSERT_TRUE(Settings().SetString("warpUpdateInterval", "2"));
  EXPECT_EQ(runAfter(0), 1);  // from now on
  EXPECT_EQ(runAfter(47 * hour), 1);
  Provider.Refuse("/reg", 503);
  EXPECT_EQ(runAfter(hour), 2);  // which the panel doesn't learn
  EXPECT_EQ(restarts, 0);
  Provider.Relent();
  EXPECT_EQ(runAfter(hour), 3);
  EXPECT_EQ(runAfter(47 * hour), 3);
  EXPECT_EQ(restarts, 1);
  EXPECT_EQ(runAfter(hour), 4);

  ASSERT_TRUE(Settings().SetString("warpLastUpdate", "soon"));
  EXPECT_EQ(runAfter(1000 * hour), 4);
  EXPECT_THAT(logger::GetLogs(1000, "info"), Each(Not(HasSubstr("token-of-device"))));
}

TEST_ON_BOTH_ENGINES(WarpTest);

}  // namespace
}  // namespace outbounds
