#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "base/logging/logger.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "net/certificates.h"
#include "support/json.h"
#include "support/small_server.h"

namespace {

using test::Json;
using testing::EndsWith;
using testing::StartsWith;

class ServerApiTest : public test::ApiTest {};

std::string messageOf(const json::object& answer) { return std::string(FindText(answer, "msg")); }

TEST_P(ServerApiTest, TheStatusHasEveryMemberAndIsSampledOnce) {
  const json::object status = Get("/server/status")["obj"].as_object();
  std::string keys;
  for (const auto& member : status) keys += std::string(member.key()) + " ";
  EXPECT_EQ(
      keys,
      "cpu cpuCores logicalPro cpuSpeedMhz mem swap disk diskIO diskTraffic xray amneziawg panelVersion "
      "panelGuid uptime loads tcpCount udpCount netIO netTraffic publicIP appStats ");
  EXPECT_GT(status.at("mem").at("total").as_int64(), status.at("appStats").at("mem").as_int64());
  EXPECT_EQ(FindText(status, "panelGuid"), Settings().GetPanelGuid().value());

  Panel().Host.Monitor.PublicAddress.WaitForLookup();  // which reads the clock
  Now += 10'000;
  Get("/server/status");
  const std::int64_t sampled = Now / 1000 - 10;
  EXPECT_EQ(Get("/server/cpuHistory/2")["obj"], Json(fmt::format(R"([{{"t":{},"cpu":0}}])", sampled)));
  for (const char* metric :
       {"cpu", "mem", "swap", "netUp", "netDown", "pktUp", "pktDown", "diskRead", "diskWrite", "diskUsage",
        "tcpCount", "udpCount", "online", "load1", "load5", "load15"})
    EXPECT_EQ(Get(fmt::format("/server/history/{}/2", metric))["obj"].as_array().size(), 1) << metric;
}

TEST_P(ServerApiTest, MakesACertificateForNamesAndAddresses) {
  for (const auto& [host, name] :
       {std::pair("vpn.example", "vpn.example"), {"[2001:DB8::A]", "2001:db8::a"}, {"a_b", "localhost"}}) {
    const json::value made = Get(fmt::format("/server/getNewTlsCert?host={}", host))["obj"];
    const net::KeyPair pair{std::string(FindText(made, "certificate")), std::string(FindText(made, "key"))};
    EXPECT_TRUE(net::CheckPairPem(pair));
    const json::value facts = Post("/server/certificate", {{"certContent", pair.CertificatePem}})["obj"];
    EXPECT_EQ(facts.at("names"), json::array{name});
    EXPECT_EQ(facts.at("sha256"), made.at("sha256"));
  }
}

TEST_P(ServerApiTest, AmneziaWGIsConfiguredByAnEnabledInboundOfThisPanel) {
  const auto configuredWith = [&](const char* tag, bool enable, std::optional<std::int64_t> node) {
    Inbound inbound;
    inbound.Protocol = "amneziawg";
    inbound.Tag = tag;
    inbound.Enable = enable;
    inbound.NodeID = node;
    EXPECT_TRUE(db::Insert(Database(), inbound));
    return Panel().Host.Monitor.RefreshStatus().AmneziaWG.Configured;
  };
  EXPECT_FALSE(configuredWith("off", false, {}));
  EXPECT_FALSE(configuredWith("far", true, 1));
  EXPECT_TRUE(configuredWith("here", true, {}));
}

TEST_P(ServerApiTest, HistoriesCheckTheSeriesAndThenTheBucket) {
  const std::string badBucket = "invalid bucket (unsupported bucket)";
  const std::string badMetric = "invalid metric (unknown metric)";
  const std::pair<std::string, std::string> cases[] = {
      {"cpuHistory/10080", ""},
      {"cpuHistory/5", badBucket},
      {"cpuHistory/-60", badBucket},
      {"history/mem/abc", badBucket},
      {"history/CPU/0", badMetric},
      {"history/xrSys/2", badMetric},
      {"xrayMetricsHistory/xrSys/2", ""},
      {"xrayMetricsHistory/cpu/2", badMetric},
      {"xrayObservatoryHistory/proxy/0", "invalid tag (unknown observatory tag)"},
  };
  for (const auto& [path, message] : cases) {
    json::object answer = Get("/server/" + path);
    EXPECT_EQ(messageOf(answer), message) << path;
    EXPECT_EQ(answer["obj"], message.empty() ? Json("[]") : Json("null")) << path;
  }
}

TEST_P(ServerApiTest, TheLogComesNewestFirst) {
  logger::Error("older");
  logger::Warning("newer");
  logger::Debug("noise");
  json::array lines = Post("/server/logs/2", {{"level", "warning"}})["obj"].as_array();
  ASSERT_EQ(lines.size(), 2);
  EXPECT_THAT(lines[0].as_string().c_str(), EndsWith("WARNING - newer"));
  EXPECT_THAT(lines[1].as_string().c_str(), EndsWith("ERROR - older"));
  for (const std::string count : {"many", "-1"}) EXPECT_EQ(Post("/server/logs/" + count)["obj"], Json("[]"));
}

TEST_P(ServerApiTest, TheConfigurationIsBuiltOfWhatIsStored) {
  EXPECT_EQ(Get("/server/getConfigJson")["obj"].at("inbounds").at(0).at("tag"), "api");
  ASSERT_TRUE(Settings().SetString("xrayTemplateConfig", "{"));
  EXPECT_THAT(messageOf(Get("/server/getConfigJson")),
              StartsWith("An error occurred while retrieving the config file. ("));
}

TEST_P(ServerApiTest, UpdatesNeedAChannelThatCanBeRead) {
  EXPECT_EQ(Get("/server/getPanelUpdateInfo"), Json(R"({"success": false, "msg": "", "obj": null})"));
  EXPECT_THAT(messageOf(Post("/server/setUpdateChannel")), StartsWith("invalid data ("));
  EXPECT_THAT(messageOf(Post("/server/updatePanel", {{"dev", "yes"}})), StartsWith("invalid data ("));
  EXPECT_THAT(messageOf(Post("/server/updatePanel")), StartsWith("Panel update started ("));  // no updater
  EXPECT_EQ(messageOf(Post("/server/setUpdateChannel", {{"dev", "T"}})), "Update channel changed");
  EXPECT_TRUE(Settings().GetBool("devChannelEnable").value());
}

TEST_P(ServerApiTest, AMasterExchangesTheAddressesOfClients) {
  const json::value ips = Json(fmt::format(R"([{{"ip": "192.0.2.1", "timestamp": {}}}])", Now / 1000));
  const json::object record{{"clientEmail", "ann"}, {"ips", ips}};
  EXPECT_THAT(messageOf(Post("/server/clientIps", record)), StartsWith("invalid data ("));
  EXPECT_EQ(messageOf(Post("/server/clientIps", nullptr)), "Client IPs merged");
  EXPECT_EQ(messageOf(Post("/server/clientIps", json::array(1, record))), "Client IPs merged");
  EXPECT_EQ(Get("/server/clientIps")["obj"].at(0).at("ips"), ips);
}

TEST_P(ServerApiTest, APrivateServerIsAskedForItsCertificateOnlyWhenAllowed) {
  const net::KeyPair pair = net::SelfSigned({"example.org"}).value();
  const test::SmallServer server([](test::Peer&) {}, pair);
  const std::string address = fmt::format("127.0.0.1:{}", server.Port());

  json::object refused = Post("/server/getRemoteCertHash", {{"server", address}, {"allowPrivate", "1"}});
  EXPECT_EQ(messageOf(refused), "get remote cert hash (failed to dial " + address +
                                    ": blocked private/internal address 127.0.0.1)");
  EXPECT_EQ(refused["obj"], Json(R"({"privateTarget": true})"));
  EXPECT_EQ(server.Connections(), 0);
  EXPECT_EQ(Post("/server/getRemoteCertHash", {{"server", address}, {"allowPrivate", true}})["obj"],
            json::array{net::CertificateSha256(pair.CertificatePem).value()});
}

TEST_ON_BOTH_ENGINES(ServerApiTest);

}  // namespace
