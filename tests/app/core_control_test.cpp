// The core of a whole panel, under an operator's mistakes and the machine's.
#include <future>

#include "app/core_panel_fixture.h"
#include "base/files/files.h"
#include "core/program/executable.h"
#include "model/inbounds/certificates.h"
#include "net/certificates.h"
#include "store/inbounds/rows.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/small_server.h"
#include "support/temporary_folder.h"

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::SizeIs;

class CoreControlTest : public test::CorePanelTest {
 protected:
  void SetUp() override {
    CorePanelTest::SetUp();
    if (!IsSkipped()) original_ = test::Json(Wings().Core.Template.GetXraySetting().value());
  }

  json::object AddInbound(const char* protocol, std::int64_t port, const json::object& settings) const {
    const json::object inbound{
        {"enable", true}, {"port", port}, {"protocol", protocol}, {"settings", settings}};
    return Succeed("/inbounds/add", inbound).at("obj").as_object();
  }

  // The panel's first template with one more rule.
  json::object SaveTemplate(const json::object& rule, const char* logLevel = "warning") const {
    json::value config = original_;
    config.at("routing").at("rules").as_array().push_back(rule);
    config.at("log").at("loglevel") = logLevel;
    return panel->Post("/xray/update", {{"xraySetting", CompactJson(config)}});
  }

  core::XrayService& Xray() const { return Wings().Core.Xray; }

 private:
  json::value original_;
};

TEST_P(CoreControlTest, ConnectionsOutliveMistakesAndTheirRepair) {
  const test::SmallServer echo([](test::Peer& peer) {
    for (std::string byte; !(byte = peer.Read(1)).empty();) peer.Write(byte);
  });
  const std::int64_t port = test::FreePort();
  AddInbound("tunnel", port, {{"address", "127.0.0.1"}, {"port", echo.Port()}, {"allowedNetwork", "tcp"}});
  test::Line connection(static_cast<std::uint16_t>(port));
  const auto goesOn = [&] {
    connection.Send("x");
    return connection.Read(1) == "x";
  };
  ASSERT_TRUE(goesOn());

  EXPECT_THAT(SaveTemplate({{"outboundTag", "direct"}}).at("msg").as_string().c_str(),
              HasSubstr("a rule with no effective fields"));
  EXPECT_TRUE(goesOn());

  standin->Calls();
  EXPECT_EQ(SaveTemplate({{"port", "25"}, {"outboundTag", "blocked"}}).at("success"), true);
  EXPECT_THAT(standin->Calls(), Contains(testing::StartsWith("AddRule")));
  EXPECT_EQ(Xray().GetHeldBackConfig(), "");
  EXPECT_TRUE(goesOn());
}

TEST_P(CoreControlTest, ThePanelsOwnTrafficFollowsARenamedOutbound) {
  json::value config = test::Json(Wings().Core.Template.GetXraySetting().value());
  config.at("outbounds").as_array().push_back({{"tag", "way"}, {"protocol", "freedom"}});
  const auto save = [&](const json::object& renamed) {
    const json::object answer = panel->Post(
        "/xray/update", {{"xraySetting", CompactJson(config)}, {"renamedOutbounds", CompactJson(renamed)}});
    return std::string(answer.at("success") == true ? "" : FindText(answer, "msg"));
  };
  ASSERT_EQ(save({}), "");
  Succeed("/setting/update", {{"panelOutbound", "way"}});

  config.at("outbounds").as_array().back().at("tag") = "road";
  EXPECT_THAT(save({}), HasSubstr("outbound \"way\": it isn't there"));
  EXPECT_EQ(save({{"way", "road"}}), "");
  EXPECT_EQ(Wings().Storage.Settings.GetString("panelOutbound").value(), "road");
  EXPECT_NE(Wings().Outside.Egress.PanelEgressProxyURL(), "");
}

TEST_P(CoreControlTest, ATemplateIsNotSavedWhileADamagedCoreCannotJudgeIt) {
  const std::string before = Wings().Core.Template.GetXraySetting().value();
  ASSERT_TRUE(WriteFile(core::GetBinaryPath(panel->Environment),
                        ReadFile("/bin/true").value().substr(0, 5000), 0755));
  EXPECT_THAT(SaveTemplate({{"port", "25"}, {"outboundTag", "blocked"}}).at("msg").as_string().c_str(),
              HasSubstr("the core can't be started: "));
  EXPECT_EQ(Wings().Core.Template.GetXraySetting().value(), before);
  EXPECT_TRUE(Xray().IsXrayRunning());
}

// Its rules come first, and the core is tried with it, while apps already knock.
TEST_P(CoreControlTest, WhoeverIsTheFirstAtANewInboundStays) {
  const std::int64_t port = test::FreePort();
  auto first = std::async(std::launch::async, [&] {
    for (const Context patience = Context().WithTimeout(std::chrono::seconds(30)); !patience.Ended();) {
      auto line = std::make_unique<test::Line>(static_cast<std::uint16_t>(port));
      line->Send({5, 1, 0});
      if (line->Read(2) == std::string{5, 0}) return line;
    }
    throw std::runtime_error("the inbound never opens");
  });
  AddInbound("mixed", port, {{"auth", "noauth"}});
  Xray().PayDebts(core::XrayService::Pay::All);
  const auto line = first.get();
  line->Send({5, 1, 0, 1, 127, 0, 0, 1, 0, 9});
  EXPECT_THAT(line->Read(10), SizeIs(10)) << "it was the trial's";
}

TEST_P(CoreControlTest, AKilledCoreComesBackByItself) {
  const std::string first = standin->WaitFor("started");
  standin->Kill();
  const std::string second = standin->WaitFor("started");
  EXPECT_NE(second, "");
  EXPECT_NE(second, first);
}

TEST_P(CoreControlTest, ProfilesKnowTheCertificateThatAStartedCoreHasRead) {
  const test::TemporaryFolder folder;
  const auto renew = [&] {
    const net::KeyPair pair = net::SelfSigned({"a.example"}).value();
    EXPECT_TRUE(WriteFile(folder / "c.pem", pair.CertificatePem));
    EXPECT_TRUE(WriteFile(folder / "k.pem", pair.KeyPem));
    return net::CertificateSha256(pair.CertificatePem).value();
  };
  renew();
  const json::value stream = test::Json(fmt::format(
      R"({{"security": "tls", "tlsSettings": {{"certificates": [{{"certificateFile": "{}", "keyFile": "{}"}}]}}}})",
      folder / "c.pem", folder / "k.pem"));
  const json::object added = Succeed("/inbounds/add", {{"enable", true},
                                                       {"port", test::FreePort()},
                                                       {"protocol", "vless"},
                                                       {"settings", {{"decryption", "none"}}},
                                                       {"streamSettings", stream}});
  const std::string renewed = renew();
  panel->Panel->RestartCore();
  const std::int64_t id = added.at("obj").at("id").as_int64();
  EXPECT_EQ(CertificatesOf(store::GetInbound(Wings().Storage.Database, id).value()).at(0).Sha256, renewed);
}

TEST_P(CoreControlTest, AStormLeavesOneCoreThatRunsWhatIsStored) {
  constexpr int rounds = 10;
  const json::object inbound = AddInbound("vless", test::FreePort(), {{"decryption", "none"}});
  const std::vector<std::function<void(int)>> works{
      [&](int) { panel->Panel->RestartCore(); },
      [&](int) { Xray().PayDebts(core::XrayService::Pay::All); },
      [&](int i) {
        SaveTemplate({{"port", std::to_string(i + 1)}, {"outboundTag", "blocked"}}, i % 3 ? "info" : "error");
      },
      [&](int i) {
        const std::string email = std::to_string(i);
        Succeed("/clients/add",
                {{"client", {{"email", email}}}, {"inboundIds", json::array{inbound.at("id")}}});
        if (i % 2) Succeed("/clients/del/" + email, {});
      },
      [&](int) {
        standin->WaitFor("started");
        standin->Kill();
      },
  };
  {
    std::vector<std::jthread> threads;
    for (const auto& work : works)
      threads.emplace_back([&work] {
        for (int i = 0; i < rounds; ++i) work(i);
      });
  }
  // As the jobs would, in their time.
  while (standin->Running().empty()) (void)Xray().RestartXray(core::Force::No);
  Xray().PayDebts(core::XrayService::Pay::All);
  ASSERT_TRUE(Xray().RestartXray(core::Force::No));  // after one of theirs that may be under way

  EXPECT_THAT(standin->Running(), SizeIs(1));
  EXPECT_EQ(ReadFile(core::GetConfigPath(panel->Environment)).value(),
            core::WriteConfig(Wings().Core.Builder.GetXrayConfig().value()).value());
  const auto api = core::CoreApi::Connect(Xray().CurrentProcess()->GetAPIPort()).value();
  for (int i = 0; i < rounds; ++i)
    EXPECT_EQ(api->RemoveUser(std::string(FindText(inbound, "tag")), std::to_string(i)).has_value(),
              i % 2 == 0)
        << "client " << i;
}

TEST_ON_BOTH_ENGINES(CoreControlTest);

}  // namespace
