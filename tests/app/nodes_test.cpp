// A master and its node, both whole panels.
#include <fstream>

#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "db/record.h"
#include "store/clients/deletion.h"
#include "store/nodes/pending.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/temporary_folder.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A trusted authority can only be named by the environment, which must not change while panels run.
const test::TemporaryFolder folder;
const std::string trusted = folder / "trusted.pem";
const int isNamed = setenv("SSL_CERT_FILE", trusted.c_str(), 1);

class NodesTest : public test::NodePanelsTest {};

TEST_P(NodesTest, EveryChangeReachesTheNodeAtOnceOrWithTheNextReconcile) {
  const std::int64_t id = connect();
  const std::int64_t inbound = addInbound(*master_, "web", test::FreePort(), id);
  call(*master_, "/clients/add",
       {{"client", {{"email", "ann"}, {"enable", true}, {"totalGB", 500}}},
        {"inboundIds", json::array{inbound}}});
  EXPECT_EQ(reconcile(id), "");
  EXPECT_THAT(there("SELECT tag FROM inbounds"), ElementsAre("web"));
  EXPECT_THAT(there("SELECT email FROM clients"), ElementsAre("ann"));
  sync(id);

  call(*master_, "/clients/add",
       {{"client", {{"email", "b+b%"}, {"enable", true}}}, {"inboundIds", json::array{inbound}}});
  call(*master_, "/clients/update/ann", {{"email", "anna"}, {"enable", true}, {"totalGB", 700}});
  EXPECT_THAT(there("SELECT email FROM clients ORDER BY email"), ElementsAre("anna", "b+b%"));
  EXPECT_THAT(there("SELECT total FROM client_traffics WHERE email = 'anna'"), ElementsAre("700"));
  call(*master_, "/clients/del/b%2Bb%25", {});
  EXPECT_THAT(there("SELECT email FROM clients"), ElementsAre("anna"));

  // All of that was pushed already. Only a change that the node has missed is pushed once more.
  const auto remote = master().Runtime.Router.RemoteFor(id).value();
  const auto push = [&] {
    const auto stored = db::First<Inbound>(master().Storage.Database, "WHERE id = ?", inbound).value();
    return remote->Push(Context(), 1, stored, "web", "").value();
  };
  undisturbed(id, [&] {
    EXPECT_FALSE(push() && push());  // once in vain if the panel's own synchronization has come between
    ASSERT_TRUE(master().Storage.Database.Execute("UPDATE inbounds SET remark = 'new'"));
    EXPECT_TRUE(push());
  });
  EXPECT_THAT(there("SELECT remark FROM inbounds"), ElementsAre("new"));

  call(*master_, fmt::format("/inbounds/del/{}", inbound), {});
  EXPECT_THAT(there("SELECT tag FROM inbounds"), IsEmpty());
}

TEST_P(NodesTest, AReconcileDeletesOnlyWhatTheMasterHasTakenOver) {
  const std::int64_t id = connect();
  undisturbed(id, [&] {
    const std::int64_t port = test::FreePort();
    addInbound(*node_, "own", port);
    addInbound(*master_, "refused", port, id);
    addInbound(*master_, "web", test::FreePort(), id);
    EXPECT_THAT(reconcile(id), testing::StartsWith(R"(reconcile inbound "refused": remote: )"));
    EXPECT_THAT(there("SELECT tag FROM inbounds ORDER BY tag"), ElementsAre("own", "web"));
  });

  sync(id);
  call(*master_, "/inbounds/del/" + column(*master_, "SELECT id FROM inbounds WHERE tag = 'own'").at(0), {});
  EXPECT_EQ(reconcile(id), "");
  EXPECT_THAT(there("SELECT tag FROM inbounds ORDER BY tag"), ElementsAre("refused", "web"));
}

TEST_P(NodesTest, WhatHappensWhileTheNodeIsAwayLeavesNothingBehindThere) {
  test::Wire wire(node_->Port);
  const std::int64_t id = connect(request(*node_, wire.Port()));
  const std::int64_t inbound = addInbound(*master_, "web", test::FreePort(), id);
  const auto add = [&](const char* email, const char* subId) {
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"subId", subId}}}, {"inboundIds", {inbound}}});
  };
  const auto whileAway = [&](const std::function<void()>& change) {
    sync(id);
    wire.Now = test::Wire::State::CutOff;
    probe(id);
    change();
    wire.Now = test::Wire::State::Sound;
    probe(id);
    sync(id);
    sync(id);  // once the node has reported its clients under their new names
  };
  add("ann", "first");
  add("ben", "second");
  whileAway([&] {
    call(*master_, "/clients/update/ann", {{"email", "anna"}, {"enable", true}, {"subId", "first"}});
    call(*master_, "/clients/del/ben", {});
  });
  EXPECT_THAT(there("SELECT email FROM clients JOIN client_inbounds ON client_id = clients.id"),
              ElementsAre("anna"));
  ASSERT_TRUE(node().Storage.Database.Execute("UPDATE client_traffics SET up = 5"));
  add("ben", "third");
  add("ann", "fourth");
  EXPECT_THAT(there("SELECT email || sub_id FROM clients ORDER BY email"),
              ElementsAre("annfourth", "annafirst", "benthird"))
      << "at once, without a synchronization";

  ASSERT_TRUE(node().Storage.Database.Execute("UPDATE inbounds SET up = 70"));
  sync(id);
  EXPECT_THAT(column(*master_, "SELECT up FROM inbounds"), ElementsAre("70"));
  whileAway([&] {
    call(*master_, "/clients/del/ben", {});
    call(*master_, fmt::format("/inbounds/{}/resetTraffic", inbound), {});
  });
  EXPECT_THAT(column(*master_, "SELECT up FROM inbounds"), ElementsAre("0"));
  EXPECT_THAT(there("SELECT up FROM inbounds"), ElementsAre("0"));
  wiring::Storage& far = node().Storage;
  ASSERT_TRUE(store::ReapSyncOrphans(far.Database, far.Writer, far.Now() + 900'000));
  EXPECT_THAT(there("SELECT email FROM clients ORDER BY email"), ElementsAre("ann", "anna"));
}

TEST_P(NodesTest, AnUnknownClientHoldsUpNoReset) {
  const std::int64_t id = connect();
  const std::int64_t inbound = addInbound(*master_, "web", test::FreePort(), id);
  call(*master_, "/clients/add",
       {{"client", {{"email", "ann"}, {"enable", true}}}, {"inboundIds", json::array{inbound}}});
  EXPECT_EQ(reconcile(id), "");
  ASSERT_TRUE(node().Storage.Database.Execute("UPDATE client_traffics SET up = 5"));
  db::Database& database = master().Storage.Database;
  ASSERT_TRUE(db::Insert(database, NodePendingReset{.NodeId = id, .Email = "ghost"}));
  call(*master_, "/clients/resetTraffic/ann", {});
  const auto queued = [&] {
    return database.Query<std::string>("SELECT email FROM node_pending_resets").value();
  };
  while (!queued().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_THAT(there("SELECT up FROM client_traffics"), ElementsAre("0"));
}

TEST_P(NodesTest, EachTlsModeAcceptsTheRightNodeAndNoOther) {
  const auto writeTo = [](const std::string& path, const std::string& text) {
    std::ofstream(path) << text;
    return path;
  };
  const net::KeyPair own = net::SelfSigned({"127.0.0.1"}).value();
  ASSERT_TRUE(
      node().Storage.Settings.SetAll({{"webCertFile", writeTo(folder / "own.pem", own.CertificatePem)},
                                      {"webKeyFile", writeTo(folder / "own.key", own.KeyPem)}}));
  ASSERT_TRUE(node_->Panel->Restart());

  nodes::NodeMutationRequest request = this->request();
  const auto probe = [&](const char* scheme, const char* mode) {
    request.Scheme = scheme;
    request.TlsVerifyMode = mode;
    const auto tried = master().Nodes.Registry.RuntimeNodeFromRequest(0, request);
    if (!tried) return tried.error().Text;
    const NodeHeartbeat beat = master().Nodes.Prober.Probe(Context(), *tried);
    return beat.Status + (beat.LastError.empty() ? "" : ": " + beat.LastError);
  };
  writeTo(trusted, "");
  EXPECT_THAT(probe("https", "verify"), HasSubstr("offline: "));
  EXPECT_EQ(probe("https", "skip"), "online");
  EXPECT_EQ(probe("http", "skip"), "online") << "the node redirects to HTTPS";
  EXPECT_THAT(probe("http", "verify"), HasSubstr("offline: "));

  request.Scheme = "https";
  request.PinnedCertSha256 = nodes::FetchCertFingerprint(Context(), ToNode(request).value()).value();
  EXPECT_EQ(probe("https", "pin"), "online");
  request.PinnedCertSha256 = std::string(64, 'a');
  EXPECT_EQ(probe("https", "pin"), "offline: node certificate does not match pinned SHA-256");

  writeTo(trusted, own.CertificatePem);
  master().Outside.Http.CloseIdle();  // a kept connection remembers the authorities that it has read
  EXPECT_EQ(probe("https", "verify"), "online");
  request.ApiToken.clear();
  EXPECT_EQ(probe("https", "verify"), "apiToken is required unless mtls is enabled\n");
  EXPECT_EQ(probe("https", "mtls"), "offline: HTTP 404 from remote panel")
      << "the node doesn't know this master";
  ASSERT_TRUE(node().Runtime.NodeMtls.SetNodeMtlsTrustCA(master().Runtime.NodeMtls.NodeMtlsCaCert().value()));
  ASSERT_TRUE(node_->Panel->Restart());
  EXPECT_EQ(probe("https", "mtls"), "online");
}

TEST_P(NodesTest, ANodeReportsWhatItsMasterAsksFor) {
  const std::int64_t id = connect();
  const std::int64_t inbound = addInbound(*node_, "own", test::FreePort());
  call(*node_, "/clients/add", {{"client", {{"email", "ann"}, {"enable", true}}}, {"inboundIds", {inbound}}});
  const auto remote = master().Runtime.Router.RemoteFor(id).value();
  const std::string guid = master().Nodes.Registry.GetById(id)->Guid;
  EXPECT_EQ(guid, node().Storage.Settings.GetPanelGuid());

  const auto snapshot = remote->FetchTrafficSnapshot(Context()).value();
  EXPECT_EQ(snapshot.Inbounds.at(0).Tag, "own");
  EXPECT_EQ(snapshot.Inbounds.at(0).ClientStats.at(0).Email, "ann");
  EXPECT_TRUE(remote->FetchHostGroups(Context()));
  EXPECT_TRUE(remote->GetWebCertFiles(Context()));

  const std::int64_t now = SystemClock() / 1000;
  const std::string ips = fmt::format(R"([{{"ip":"192.0.2.1","timestamp":{}}}])", now);
  EXPECT_TRUE(remote->PushAllClientIps(Context(), {{.ClientEmail = "ann", .Ips = {ips}}}));
  EXPECT_EQ(remote->FetchAllClientIps(Context())->at(0).Ips.Text, ips);
  EXPECT_TRUE(remote->FetchClientIpsByGuid(Context()));

  EXPECT_TRUE(remote->PushGlobalClientTraffics(Context(), "master", {{.Email = "ann", .Up = 5}}));
  EXPECT_THAT(there("SELECT master_guid FROM client_global_traffics WHERE up = 5"), ElementsAre("master"));
}

// The lists of addresses go from panel to panel, and each returns what another has forgotten.
TEST_P(NodesTest, ForgottenAddressesStayForgottenOnAllPanels) {
  test::RunningPanel& second = StartPanel();
  const std::int64_t inbound = addInbound(*node_, "own", test::FreePort());
  call(*node_, "/clients/add", {{"client", {{"email", "ann"}, {"enable", true}}}, {"inboundIds", {inbound}}});
  const std::array<std::pair<const test::RunningPanel*, std::int64_t>, 2> masters{
      {{master_, connect()}, {&second, connect(second, request())}}};
  const auto exchange = [&] {
    for (int round = 0; round < 2; ++round)
      for (const auto& [master, id] : masters)
        master->Panel->Wings.Nodes.Sync.Run(Context(), id, {.ClientIps = true});
  };
  const auto see = [&](const char* address, std::int64_t ago) {
    const std::string ips =
        fmt::format(R"([{{"ip":"{}","timestamp":{}}}])", address, SystemClock() / 1000 - ago);
    EXPECT_TRUE(store::MergeInboundClientIps(node().Storage.Database, {{.ClientEmail = "ann", .Ips = {ips}}},
                                             SystemClock()));
    exchange();
  };
  const auto shown = [&] {
    std::string all;
    for (const test::RunningPanel* panel : {master_, &second, node_}) {
      const json::object answer = panel->Post("/clients/ips/ann", {});
      for (const json::value& seen : answer.at("obj").as_array())
        all += std::string(seen.at("ip").as_string()) + " ";
      all += "| ";
    }
    return all;
  };
  see("192.0.2.1", 5);
  ASSERT_EQ(shown(), "192.0.2.1 | 192.0.2.1 | 192.0.2.1 | ");

  call(*master_, "/clients/clearIps/ann", {});
  exchange();
  EXPECT_EQ(shown(), "| | | ");
  EXPECT_THAT(column(*master_, "SELECT ips FROM inbound_client_ips"), ElementsAre(HasSubstr("192.0.2.1")))
      << "the IP limit goes on counting it";
  see("192.0.2.2", -5);
  EXPECT_EQ(shown(), "192.0.2.2 | 192.0.2.2 | 192.0.2.2 | ");
}

TEST_ON_BOTH_ENGINES(NodesTest);

}  // namespace
