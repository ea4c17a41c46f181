#include "runtime/forms.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "support/json.h"
#include "support/store_fixture.h"

namespace {

class InboundFormsTest : public test::StoreTest {};

TEST_P(InboundFormsTest, LeaveOutWhoMayNotConnectAndBringFallbacks) {
  const std::string settings =
      R"({"clients":[{"email":"ann"},{"email":"bob","enable":false},{"email":"cid"},7],"decryption":"none"})";
  Inbound inbound{.Protocol = "vless",
                  .Settings = {settings},
                  .StreamSettings = {R"({"network":"tcp","security":"tls"})"},
                  .Tag = "web"};
  inbound.Id = db::Insert(Database(), inbound).value();
  ASSERT_TRUE(
      db::Insert(Database(), ClientTraffic{.InboundId = inbound.Id, .Enable = false, .Email = "cid"}));
  EXPECT_EQ(runtime::BuildInboundForNodePush(Database(), inbound)->Settings.Text, settings);
  EXPECT_EQ(ParseJson(runtime::BuildInboundForLocalRuntime(Database(), inbound)->Settings.Text).value(),
            ParseJson(R"({"clients":[{"email":"ann"}],"decryption":"none"})").value());

  ASSERT_TRUE(db::Insert(Database(), InboundFallback{.MasterId = inbound.Id, .Dest = "80"}));
  const auto fallbacks = ParseJson(R"([{"dest":"80"}])").value();
  for (const auto& form : {runtime::BuildInboundForNodePush(Database(), inbound),
                           runtime::BuildInboundForLocalRuntime(Database(), inbound)})
    EXPECT_EQ(ParseJsonObject(form->Settings.Text)->at("fallbacks"), fallbacks);
  inbound.StreamSettings.Text = R"({"network":"ws","security":"tls"})";
  EXPECT_EQ(runtime::BuildInboundForNodePush(Database(), inbound)->Settings.Text, settings);
}

TEST_P(InboundFormsTest, HaveTheFlowsThatTheCoreTakes) {
  const auto flowOver = [&](const std::string& network) {
    const Inbound inbound{.Protocol = "vless",
                          .Settings = {R"({"clients":[{"email":"ann","flow":"xtls-rprx-vision-udp443"}]})"},
                          .StreamSettings = {R"({"security":"tls","network":")" + network + R"("})"}};
    const Inbound form = runtime::BuildInboundForLocalRuntime(Database(), inbound).value();
    return test::Json(form.Settings.Text).at("clients").at(0).at("flow");
  };
  EXPECT_EQ(flowOver("tcp"), "xtls-rprx-vision");
  EXPECT_EQ(flowOver("ws"), "");
}

TEST_ON_BOTH_ENGINES(InboundFormsTest);

}  // namespace
