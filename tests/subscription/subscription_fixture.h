// The real wings, for tests that store inbounds and clients and then read subscriptions:
//
//   class CollectorTest : public test::SubscriptionTest {};
//   TEST_P(CollectorTest, ...) {
//     AddClient({.Email = "ann"}, {AddInbound({.Protocol = "vless"})});
//     const subscription::Content content = Collect();
//   }
#pragma once

#include "support/recording_runtime.h"
#include "wiring/wings.h"
#include "wiring/wiring_fixture.h"

namespace test {

class SubscriptionTest : public WiringTest {
 protected:
  void SetUp() override;
  void TearDown() override;

  // Adds an enabled inbound and returns its id. A port and minimal settings are filled in where they are
  // missing.
  std::int64_t AddInbound(Inbound inbound);

  // Adds an enabled client. Its subscription id is "sub" unless it has one.
  void AddClient(Client client, const std::vector<std::int64_t>& inboundIds);

  // Stores a host row and returns its id.
  std::int64_t AddHost(Host host, const HostSettings& settings = {});

  void Set(const std::string& key, const std::string& value);

  // Runs a statement behind the back of the changes, and purges the cache.
  void Execute(const std::string& sql);

  // Returns the content of the subscription "sub", as requested from the host "panel.example".
  subscription::Content Collect(subscription::Format format = subscription::Format::Links,
                                subscription::Audience audience = subscription::Audience::App);

  wiring::Wings& Wings() { return *wings_; }

 private:
  RecordingRouter router_;
  std::optional<wiring::Wings> wings_;
  std::int64_t nextPort_ = 1001;
};

}  // namespace test
