#include <gmock/gmock.h>

#include "base/secrets/wireguard_keys.h"
#include "db/record.h"
#include "model/clients/emails_of.h"
#include "model/node.h"
#include "net/certificates.h"
#include "runtime/servers/amneziawg_activity.h"
#include "runtime/servers/amneziawg_sync.h"
#include "runtime/servers/tuic_sync.h"
#include "store/inbounds/rows.h"
#include "support/ports.h"
#include "support/store_fixture.h"
#include "support/warnings.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ServerSyncTest : public test::StoreTest {
 protected:
  std::int64_t add(const std::string& protocol, const json::object& settings, Inbound inbound = {}) {
    inbound.Enable = inbound.Remark != "off";
    inbound.Listen = "127.0.0.1";
    inbound.Port = test::FreePort();
    inbound.Protocol = protocol;
    inbound.Settings.Text = CompactJson(settings);
    if (inbound.Tag.empty()) inbound.Tag = fmt::format("in-{}", ++number_);
    return db::Insert(Database(), inbound).value();
  }

  json::object tuicWith(json::array clients) const {
    return {{"certificate", keys_.CertificatePem}, {"private_key", keys_.KeyPem}, {"clients", clients}};
  }

  static json::object tuicClient(const std::string& email, bool enable = true) {
    return {{"email", email},
            {"id", fmt::format("00000000-0000-4000-8000-{:012x}", std::hash<std::string>()(email) >> 16)},
            {"password", "p"},
            {"enable", enable}};
  }

  static json::object tunnelWith(json::array clients, json::object server = {}) {
    server["privateKey"] = GenerateWireguardKeypair().PrivateKey;
    server["subnetIp"] = "10.8.1.0";
    return {{"server", server}, {"clients", clients}};
  }

  static json::object peer(const std::string& email, const std::string& address) {
    return {{"email", email},
            {"publicKey", GenerateWireguardKeypair().PublicKey},
            {"allowedIPs", json::array{address}},
            {"enable", true}};
  }

  void disable(const std::string& email) {
    ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Enable = false, .Email = email}));
  }

  store::Settings& Settings() {
    if (!settings_) settings_.emplace(Database(), Writer(), codec_, environment_);
    return *settings_;
  }

  const Environment environment_;

 private:
  const Codec codec_;
  std::optional<store::Settings> settings_;
  const net::KeyPair keys_ = net::SelfSigned({"a"}).value();
  int number_ = 0;
};

class TuicSyncTest : public ServerSyncTest {
 protected:
  void SetUp() override {
    ServerSyncTest::SetUp();
    if (IsSkipped()) return;
    sync_.emplace(Database(), Settings(), servers_, nullptr);
  }

  servers::tuic::Servers servers_{"secret"};
  std::optional<runtime::TuicSync> sync_;
};

TEST_P(TuicSyncTest, ServesWhatIsStoredAndUsable) {
  const auto node = db::Insert(Database(), Node{.Name = "n"}).value();
  disable("used up");
  const json::object usable = tuicWith({tuicClient("ann")});
  add("tuic", usable);
  add("tuic", usable, {.Remark = "off"});
  add("tuic", usable, {.NodeID = node});
  add("tuic", usable, {.Tag = "api"});
  add("tuic", {{"clients", 5}});
  add("tuic", tuicWith({tuicClient("used up"), tuicClient("off", false), tuicClient("")}));
  add("vless", usable);
  add("tuic", tuicWith({tuicClient("used up"), tuicClient("ben")}));
  EXPECT_THAT(sync_->ApplyAll().value(), ElementsAre("in-1", "in-7"));
}

TEST_P(TuicSyncTest, TellsOnceWhyAnInboundIsNotServed) {
  const std::int64_t id = add("tuic", {{"certificate", json::array{5}}});
  test::NewWarnings();
  EXPECT_TRUE(sync_->ApplyAll());
  EXPECT_TRUE(sync_->ApplyAll());
  EXPECT_THAT(test::NewWarnings(), ElementsAre(testing::HasSubstr("its settings can't be read")));
  ASSERT_EQ(servers_.Unserved().size(), 1);
  EXPECT_EQ(servers_.Unserved()[0].Tag, "in-1");
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ? WHERE id = ?",
                                 CompactJson(tuicWith({tuicClient("ann")})), id));
  EXPECT_THAT(sync_->ApplyAll().value(), ElementsAre("in-1"));
  EXPECT_THAT(servers_.Unserved(), IsEmpty());

  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{'"));
  EXPECT_FALSE(sync_->Apply(id));
  EXPECT_FALSE(servers_.HasRunning()) << "who may connect is unknown";
}

TEST_P(TuicSyncTest, OneInboundFollowsAtOnce) {
  const std::int64_t id = add("tuic", tuicWith({tuicClient("ann")}));
  const Inbound inbound = store::GetInbound(Database(), id).value();
  const auto loop = net::Loop::Start("test").Take();
  const auto isServed = [&] {
    bool isFree = false;
    const net::Endpoint place{net::Ip::Parse("127.0.0.1").Take(), static_cast<std::uint16_t>(inbound.Port)};
    loop->Call([&] { isFree = net::UdpSocket::Open(*loop, place, {}).has_value(); });
    return !isFree;
  };
  EXPECT_TRUE(sync_->Apply(id));
  EXPECT_TRUE(isServed());
  disable("ann");
  EXPECT_TRUE(sync_->Apply(id));
  EXPECT_FALSE(isServed());
  EXPECT_TRUE(sync_->Apply(99));
}

class AmneziaWGSyncTest : public ServerSyncTest {
 protected:
  void SetUp() override {
    ServerSyncTest::SetUp();
    if (IsSkipped()) return;
    sync_.emplace(runtime::AmneziaWGSync::Sources{Database(), Settings(), servers_, outbounds_},
                  runtime::AmneziaWGSync::Hooks{.EgressMoved = [this] { ++moves_; }});
  }

  bool runs(std::int64_t id) { return servers_.Diagnose(id, {}).Running; }

  int moves_ = 0;
  servers::amneziawg::Servers servers_{{"secret", environment_}};
  servers::amneziawg::Outbounds outbounds_{{"password", environment_}};
  std::optional<runtime::AmneziaWGSync> sync_;
};

TEST_P(AmneziaWGSyncTest, ServesWhatIsStoredAndUsable) {
  disable("used up");
  const std::int64_t served =
      add("amneziawg", tunnelWith({peer("ann", "10.8.1.2/32"), peer("used up", "10.8.1.3/32")}));
  const std::int64_t usedUp = add("amneziawg", tunnelWith({peer("used up", "10.8.1.3/32")}));
  const std::int64_t inKernel =
      add("amneziawg", tunnelWith({peer("ann", "10.8.1.2/32")}, {{"kernelMode", true}}));
  EXPECT_TRUE(sync_->ApplyAll());
  EXPECT_TRUE(runs(served));
  EXPECT_FALSE(runs(usedUp));
  EXPECT_FALSE(runs(inKernel));

  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET enable = ?", false));
  EXPECT_TRUE(sync_->Apply(served));
  EXPECT_FALSE(servers_.HasRunning());
}

TEST_P(AmneziaWGSyncTest, WhatIsReadOnceFollowsEveryChange) {
  const json::object ann = peer("ann", "10.8.1.2/32"), ben = peer("ben", "10.8.1.3/32");
  const std::int64_t id = add("amneziawg", tunnelWith({ann, ben}));
  const std::int64_t broken = add("amneziawg", {{"server", 5}});
  test::NewWarnings();
  const auto served = [&] {
    EXPECT_TRUE(sync_->ApplyAll());
    EXPECT_TRUE(sync_->ApplyAll());
    return servers_.Diagnose(id, {}).Peers;
  };
  EXPECT_EQ(served(), 2);
  EXPECT_EQ(runtime::GetPeerActivity(Database(), servers_, 10, "", Now).size(), 2);
  const auto diagnostics = runtime::GetAmneziaWGDiagnostics(Database(), servers_, id).value();
  EXPECT_TRUE(diagnostics.Running);
  EXPECT_EQ(EmailsOf(diagnostics.Clients), (std::vector<std::string>{"ann", "ben"}));
  EXPECT_EQ(runtime::GetAmneziaWGDiagnostics(Database(), servers_, add("vless", {})).error().Text,
            "inbound 3 is not an AmneziaWG inbound");
  EXPECT_THAT(test::NewWarnings(),
              ElementsAre(testing::HasSubstr(fmt::format("inbound {}: its settings can't be read", broken))));
  disable("ben");
  EXPECT_EQ(served(), 1);
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET enable = ?", true));
  EXPECT_EQ(served(), 2);
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ? WHERE id = ?",
                                 CompactJson(tunnelWith({ann})), id));
  EXPECT_EQ(served(), 1);
}

TEST_P(AmneziaWGSyncTest, TheCoreLearnsThatTheEgressHasMoved) {
  // Somebody else may have the usual port, now or then.
  const std::int64_t before = outbounds_.EgressPort();
  const json::object peer{{"publicKey", GenerateWireguardKeypair().PublicKey},
                          {"allowedIPs", json::array{"0.0.0.0/0"}},
                          {"endpoint", "127.0.0.1:9"}};
  const json::object outbound{{"tag", "far"},
                              {"protocol", "amneziawg"},
                              {"settings",
                               {{"secretKey", GenerateWireguardKeypair().PrivateKey},
                                {"address", json::array{"10.9.0.2/32"}},
                                {"peers", json::array{peer}}}}};
  ASSERT_TRUE(Settings().SetString("xrayTemplateConfig",
                                   CompactJson(json::object{{"outbounds", json::array{outbound}}})));
  sync_->ApplyOutbounds(Context());
  EXPECT_EQ(moves_, outbounds_.EgressPort() == before ? 0 : 1);
  ASSERT_TRUE(Settings().SetString("xrayTemplateConfig", "{}"));
  sync_->ApplyOutbounds(Context());
  EXPECT_EQ(outbounds_.EgressPort(), before);
}

TEST_ON_BOTH_ENGINES(TuicSyncTest);
TEST_ON_BOTH_ENGINES(AmneziaWGSyncTest);

}  // namespace
