// Inbounds on a whole panel with its core.
#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "base/text.h"
#include "model/protocols/table.h"
#include "net/certificates.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/standin_core.h"

namespace {

using testing::StartsWith;

class InboundsTest : public test::PanelTest {};

json::object soundSettings(const std::string& protocol) {
  if (protocol == "vless") return {{"clients", json::array()}, {"decryption", "none"}};
  if (protocol == "shadowsocks")
    return {{"clients", json::array()}, {"method", "aes-256-gcm"}, {"password", "p"}, {"network", "tcp"}};
  if (protocol == "wireguard")
    return {{"clients", json::array()}, {"secretKey", "iLl5IZMGnXoSnsTcFRhR2ZrPFHZUuH2wDOvTvNlvd1Y="}};
  if (protocol == "tunnel") return {{"address", "192.0.2.1"}, {"port", 80}, {"allowedNetwork", "tcp"}};
  if (protocol == "mtproto") return {{"clients", json::array()}, {"fakeTlsDomain", "a.org"}};
  if (protocol == "http" || protocol == "mixed" || protocol == "tun") return {{"accounts", json::array()}};
  return {{"clients", json::array()}};
}

json::object soundStream(const std::string& protocol) {
  const net::KeyPair pair = net::SelfSigned({"a.test"}).value();
  const json::object certificate{{"certificate", json::value_from(Split(pair.CertificatePem, '\n'))},
                                 {"key", json::value_from(Split(pair.KeyPem, '\n'))}};
  const json::object tls{{"certificates", json::array{certificate}}, {"alpn", json::array{"h3"}}};
  if (protocol == "hysteria")
    return {{"network", "hysteria"},
            {"security", "tls"},
            {"tlsSettings", tls},
            {"hysteriaSettings", {{"version", 2}}}};
  return {{"network", "tcp"}, {"security", "none"}};
}

json::object sound(const std::string& protocol) {
  return {{"enable", true},
          {"remark", protocol},
          {"port", test::FreePort()},
          {"protocol", protocol},
          {"settings", soundSettings(protocol)},
          {"streamSettings", soundStream(protocol)}};
}

TEST_P(InboundsTest, OfEveryProtocolAreServedAtOnceAndTakeClients) {
  const auto variables = FreshVariables();
  test::StandinCore core(variables.at("TOLVI_BIN_FOLDER"));
  test::RunningPanel& panel = StartPanel(variables);
  const std::vector<int> running = core.Running();
  for (const ProtocolInfo& protocol : Protocols()) {
    const std::string name(protocol.Name);
    if (name == "masque") continue;  // needs a later core
    core.Calls();
    const json::object answer = panel.Post("/inbounds/add", sound(name));
    ASSERT_EQ(answer.at("success"), true) << name << ": " << answer;
    const std::string tag(answer.at("obj").at("tag").as_string());
    const bool isCores = protocol.ServedBy == Server::Core;
    EXPECT_EQ(core.Calls(), isCores ? std::vector{"AddInbound " + tag} : std::vector<std::string>()) << name;

    if (!protocol.HasClients) continue;
    const Client ann{.Email = "ann@" + name, .Enable = true, .SubID = name};
    const auto added = panel.Panel->Wings.Changes.Directory.Create(
        {.Client = ann, .InboundIds = {answer.at("obj").at("id").to_number<std::int64_t>()}});
    EXPECT_TRUE(added) << name << ": " << added.error().Text;
    if (protocol.UsersChangeLive) {
      EXPECT_THAT(core.Calls(), testing::Contains(StartsWith("AddUser " + tag + " ann@" + name)));
    }
  }
  EXPECT_EQ(core.Running(), running) << "restarted";
}

TEST_ON_BOTH_ENGINES(InboundsTest);

}  // namespace
