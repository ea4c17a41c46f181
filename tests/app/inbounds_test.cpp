// Inbounds on a whole panel with its core.
#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "base/text/text.h"
#include "model/protocols.h"
#include "net/certificates.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/standin_core.h"

namespace {

using testing::StartsWith;

class InboundsTest : public test::PanelTest {};

// Returns the least that the panel accepts for a protocol. One that isn't named here gets just an
// empty list of clients.
json::object soundSettings(const std::string& protocol) {
  if (protocol == "vless") return {{"clients", json::array()}, {"decryption", "none"}};
  if (protocol == "shadowsocks")
    return {{"clients", json::array()}, {"method", "aes-256-gcm"}, {"password", "p"}, {"network", "tcp"}};
  if (protocol == "wireguard")
    return {{"clients", json::array()}, {"secretKey", "iLa4IAOGcHuGjaGiVZcI1CmZREUPtW7sWSyErGcum8J="}};
  if (protocol == "tunnel") return {{"address", "192.0.2.1"}, {"port", 80}, {"allowedNetwork", "tcp"}};
  if (protocol == "mtproto") return {{"clients", json::array()}, {"fakeTlsDomain", "a.org"}};
  // An empty list of accounts is fine as long as no password is asked for;
  // ThatAskForAPasswordNeedAnAccount has the other case.
  if (protocol == "http" || protocol == "mixed" || protocol == "tun") return {{"accounts", json::array()}};
  return {{"clients", json::array()}};
}

// Hysteria can't do without TLS, so it gets a certificate made on the spot; the others go over
// plain TCP.
json::object soundStream(const std::string& protocol) {
  const net::KeyPair pair = net::SelfSigned({"a.test"}).value();
  // The core takes a certificate within its config as a list of lines, so the PEM text is split.
  // No file is needed then.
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

// No tag is given, so the panel chooses one, and a test reads it from the answer. Each call asks
// for another free port, which lets inbounds of many protocols stand side by side.
json::object sound(const std::string& protocol) {
  return {{"enable", true},
          {"remark", protocol},
          {"port", test::FreePort()},
          {"protocol", protocol},
          {"settings", soundSettings(protocol)},
          {"streamSettings", soundStream(protocol)}};
}

TEST_P(InboundsTest, AreKeptFromAKernelThatCannotServeThem) {
  test::RunningPanel& panel = StartPanel();
  const json::object readiness = panel.Get("/inbounds/amneziawgKernelReadiness").at("obj").as_object();
  // Where the kernel can serve it, the refusal that is tested below doesn't come.
  if (readiness.at("ready") == true) GTEST_SKIP() << "this host can";
  EXPECT_TRUE(FindText(readiness, "installCommand").ends_with(" install-awg-kernel"));
  json::object inbound = sound("amneziawg");
  // Two things are wrong at once, and the message must name both, so that nobody mends one just to
  // be told of the other.
  inbound["settings"] = {
      {"server", {{"subnetIp", "10.8.1.0"}, {"kernelMode", true}, {"routeThroughXray", true}}}};
  const json::object refused = panel.Post("/inbounds/add", inbound);
  EXPECT_THAT(std::string(FindText(refused, "msg")),
              testing::ContainsRegex("kernel mode unavailable: .*install.*; routeThroughXray has no"));
  // The kernel mode stays on, and the unrelated complaint is taken away. So the success shows that
  // an inbound which is switched off may be saved on a host that can't serve it.
  inbound["enable"] = false;
  inbound["settings"].as_object()["server"].as_object().erase("routeThroughXray");
  EXPECT_EQ(panel.Post("/inbounds/add", inbound).at("success"), true);
}

TEST_P(InboundsTest, OfEveryProtocolAreServedAtOnceAndTakeClients) {
  const auto variables = FreshVariables();
  test::StandinCore core(variables.at("TOLVI_BIN_FOLDER"));
  test::RunningPanel& panel = StartPanel(variables);
  const std::vector<int> running = core.Running();
  // Compares the wanted config with what the panel believes is running. If a live change had
  // reached the core without being noted, the difference would be sent again, and the list of
  // calls wouldn't be empty.
  const auto reconcileCallsNothing = [&](const std::string& name) {
    EXPECT_TRUE(panel.Panel->Wings.Core.Xray.RestartXray(core::Force::No));
    EXPECT_THAT(core.Calls(), testing::IsEmpty()) << name;
  };
  for (const ProtocolInfo& protocol : Protocols()) {
    const std::string name(protocol.Name);
    if (name == "masque") continue;  // needs a later core
    // Reading the calls also clears them, so what follows belongs to this protocol alone.
    core.Calls();
    const json::object answer = panel.Post("/inbounds/add", sound(name));
    ASSERT_EQ(answer.at("success"), true) << name << ": " << answer;
    const std::string tag(answer.at("obj").at("tag").as_string());
    // A protocol with a server of its own is no business of the core, so an empty list of calls is
    // expected for it.
    const bool isCores = protocol.OwnServer.empty();
    // The rules that keep guests of HTTP and SOCKS inbounds out of private networks come first.
    const bool mayWait = isCores && !protocol.HasClients();
    // For "http", the reconciliation here is what adds the inbound. For a protocol with clients,
    // the restart isn't even tried, so the call expected below must come from the adding itself.
    EXPECT_TRUE(!mayWait || panel.Panel->Wings.Core.Xray.RestartXray(core::Force::No));
    EXPECT_EQ(core.Calls(), isCores ? std::vector{"AddInbound " + tag} : std::vector<std::string>()) << name;

    if (isCores && !protocol.HasClients()) reconcileCallsNothing(name);
    if (!protocol.HasClients()) continue;
    const Client ann{.Email = "ann@" + name, .Enable = true, .SubID = name};
    const auto added = panel.Panel->Wings.Changes.Directory.Create(
        {.Client = ann, .InboundIds = {answer.at("obj").at("id").to_number<std::int64_t>()}});
    EXPECT_TRUE(added) << name << ": " << added.error().Text;
    if (protocol.UsersChangeLive()) {
      EXPECT_THAT(core.Calls(), testing::Contains(StartsWith("AddUser " + tag + " ann@" + name)));
      reconcileCallsNothing(name);
    } else {
      // Such a client can't be added to a running inbound. The calls that this makes are thrown
      // away at the start of the next turn.
      EXPECT_TRUE(panel.Panel->Wings.Core.Xray.RestartXray(core::Force::No));  // or a job does it later
    }
  }
  // A core started anew would be another process in this list, so equality proves that all
  // inbounds and clients went to the one that ran from the beginning.
  EXPECT_EQ(core.Running(), running) << "restarted";
}

TEST_P(InboundsTest, ManyShadowsocks2022ClientsGoAsOneNewInbound) {
  const auto variables = FreshVariables();
  test::StandinCore core(variables.at("TOLVI_BIN_FOLDER"));
  test::RunningPanel& panel = StartPanel(variables);
  json::object inbound = sound("shadowsocks");
  // A fixed tag lets the expected calls be written out below.
  inbound["tag"] = "ss";
  inbound["settings"] = {{"method", "2022-blake3-aes-128-gcm"}, {"password", "MDLvPcS7Lhv6ZTFgE7GzHw=="}};
  const json::array ids{panel.Post("/inbounds/add", inbound).at("obj").at("id")};
  // Names the clients by numbers from `first` on: (1, 150) gives "1" to "150", which don't clash
  // with the "0" of the call before. The reconciliation sends whatever the import has left for
  // later, so the calls returned are all that the adding cost.
  const auto callsForAdding = [&](int first, int count) {
    json::array clients;
    for (int i = first; i < first + count; ++i)
      clients.push_back({{"client", {{"email", std::to_string(i)}}}, {"inboundIds", ids}});
    core.Calls();
    EXPECT_EQ(panel.Post("/clients/import", {{"data", CompactJson(clients)}}).at("success"), true);
    EXPECT_TRUE(panel.Panel->Wings.Core.Xray.RestartXray(core::Force::No));
    return core.Calls();
  };
  const std::vector<int> running = core.Running();
  // One client is worth one call. For 150, replacing the inbound takes two calls instead of 150,
  // and ElementsAre also rules out that single users are sent besides.
  EXPECT_THAT(callsForAdding(0, 1), testing::ElementsAre(StartsWith("AddUser ss 0")));
  EXPECT_THAT(callsForAdding(1, 150), testing::ElementsAre("RemoveInbound ss", "AddInbound ss"));
  EXPECT_EQ(core.Running(), running) << "restarted";
}

// The password setting is what makes the empty list wrong: without it, the same inbound is
// accepted in the test of every protocol.
TEST_P(InboundsTest, ThatAskForAPasswordNeedAnAccount) {
  json::object inbound = sound("mixed");
  inbound["settings"] = {{"auth", "password"}, {"accounts", json::array()}};
  EXPECT_THAT(std::string(FindText(StartPanel().Post("/inbounds/add", inbound), "msg")),
              testing::HasSubstr("needs at least one account"));
}

TEST_ON_BOTH_ENGINES(InboundsTest);

}  // namespace
