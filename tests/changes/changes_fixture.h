// A panel's changes with the servers behind them replaced by notes:
//
//   class AddClientsTest : public test::ChangesTest {};
//   TEST_P(AddClientsTest, ...) {
//     const auto inbound = AddInbound({.Protocol = "vless"});
//     ASSERT_TRUE(Clients().AddInboundClient(inbound, {Named("ann")}));
//     EXPECT_THAT(Calls(), ElementsAre("local: AddUser vless-1 ann"));
//   }
#pragma once

#include "base/sealing.h"
#include "changes/clients/inbound_clients.h"
#include "support/recording_runtime.h"
#include "support/store_fixture.h"

namespace test {

class ChangesTest : public StoreTest {
 protected:
  void SetUp() override;
  void TearDown() override;

  // With these clients, whom the directory knows as well. An empty tag becomes "vless-1".
  std::int64_t AddInbound(Inbound inbound, const std::vector<Client>& clients = {});

  // Complete for every protocol but tunnels.
  static Client Named(const std::string& email);

  // What is stored.
  Inbound StoredInbound(std::int64_t id);
  Client StoredClient(std::int64_t inboundId, const std::string& email);  // fails the test without one
  std::vector<std::string> EmailsOn(std::int64_t inboundId);
  bool IsDirty(std::int64_t nodeId);
  std::int64_t AddNode();

  std::vector<std::string> Calls() { return Router.Calls(); }
  int Restarts() { return restarts_.exchange(0); }  // how often the core's restart was asked for

  changes::InboundClients& Clients() { return parts_->Clients; }
  store::Settings& Settings() { return parts_->Settings; }
  store::ClientTables& Tables() { return parts_->Tables; }
  store::ClientTombstones& Tombstones() { return parts_->Tombstones; }
  changes::InboundLocks& Locks() { return parts_->Locks; }
  changes::Hooks Hooks();

  RecordingRouter Router;

 private:
  std::vector<Client> stored(std::int64_t inboundId);

  struct Parts {
    explicit Parts(ChangesTest& test);

    store::Settings Settings;
    store::ClientTombstones Tombstones;
    store::ClientTables Tables;
    changes::InboundLocks Locks;
    changes::InboundClients Clients;
  };
  std::optional<Parts> parts_;
  std::atomic<int> restarts_ = 0;
};

}  // namespace test
