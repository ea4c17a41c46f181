// The wing of changes, with a router that records the calls to the core and the nodes instead of making them:
//
//   class AddClientsTest : public test::ChangesTest {};
//   TEST_P(AddClientsTest, ...) {
//     const auto inbound = AddInbound({.Protocol = "vless"});
//     ASSERT_TRUE(Add(inbound, {Named("ann")}));
//     EXPECT_THAT(Calls(), ElementsAre("local: AddAccount vless-1 ann"));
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

  // Stores an inbound with these clients, also in the directory, and returns its id. An empty tag becomes one
  // like "vless-1".
  std::int64_t AddInbound(Inbound inbound, const std::vector<Client>& clients = {});

  // Returns a client with credentials for every protocol except tunnels.
  static Client Named(const std::string& email);

  Inbound StoredInbound(std::int64_t id);

  // Fails the test if the inbound has no such client.
  Client StoredClient(std::int64_t inboundId, const std::string& email);

  std::vector<std::string> EmailsOn(std::int64_t inboundId);

  // Whether a late report from a node would not bring the client back.
  bool IsBuried(const std::string& email);

  // Returns the ids of the inbounds to which the client is attached, ascending.
  std::vector<std::int64_t> InboundsOf(const std::string& email);

  // Changes the clients of one inbound, as the operations do in their edits.
  Result<void> Edit(
      std::int64_t inboundId, const std::function<Result<void>(changes::ClientsEdit&)>& edit,
      const store::Writer::Work& begin = [](auto&) { return Result<void>(); });
  Result<std::vector<std::string>> Add(std::int64_t inboundId, const std::vector<Client>& clients);
  Result<void> Update(std::int64_t inboundId, const std::string& email,
                      const std::function<Client(const Client& stored)>& next);
  Result<void> Remove(std::int64_t inboundId, const std::vector<std::string>& emails);
  bool IsDirty(std::int64_t nodeId);
  std::int64_t AddNode();

  std::vector<std::string> Calls() { return Router.Calls(); }

  // Returns how often the core was to catch up since the last call.
  int Restarts() { return restarts_.exchange(0); }

  // Like Restarts, but only those that could not wait.
  int RestartsAtOnce() { return restartsAtOnce_.exchange(0); }

  wiring::Servers& Servers() { return *servers_; }
  wiring::Core& Core() { return *core_; }
  wiring::Changes& Changes() { return *changes_; }
  store::ClientTables& Tables() { return changes_->Tables; }
  store::ClientTombstones& Tombstones() { return changes_->Tombstones; }

  // The hooks that the changes are built with. Override it to listen to more of them.
  virtual changes::Hooks Hooks();

  // See Hooks::EnforceLimits. TrafficTest has the charge for it.
  virtual void EnforceLimits() {}

  RecordingRouter Router;

 private:
  std::vector<Client> stored(std::int64_t inboundId);

  std::optional<wiring::Servers> servers_;
  std::optional<wiring::Core> core_;
  std::optional<wiring::Changes> changes_;
  std::atomic<int> restarts_ = 0;
  std::atomic<int> restartsAtOnce_ = 0;
};

}  // namespace test
