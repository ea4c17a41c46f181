// A panel's changes with the servers behind them replaced by notes:
//
//   class AddClientsTest : public test::ChangesTest {};
//   TEST_P(AddClientsTest, ...) {
//     const auto inbound = AddInbound({.Protocol = "vless"});
//     ASSERT_TRUE(Clients().AddInboundClient(inbound, {Named("ann")}));
//     EXPECT_THAT(Calls(), ElementsAre("local: AddUser vless-1 ann"));
//   }
#pragma once

#include "support/recording_runtime.h"
#include "wiring/changes.h"
#include "wiring/wiring_fixture.h"

namespace test {

class ChangesTest : public WiringTest {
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

  wiring::Changes& Changes() { return *changes_; }
  changes::InboundClients& Clients() { return changes_->InboundClients; }
  store::ClientTables& Tables() { return changes_->Tables; }
  store::ClientTombstones& Tombstones() { return changes_->Tombstones; }

  // The hooks that the changes are built with. Override it to listen to more of them.
  virtual changes::Hooks Hooks();

  RecordingRouter Router;

 private:
  std::vector<Client> stored(std::int64_t inboundId);

  std::optional<wiring::Core> core_;
  std::optional<wiring::Changes> changes_;
  std::atomic<int> restarts_ = 0;
};

}  // namespace test
