/*
 * Runs the wings on the storage of the base fixture, so that a test can store inbounds, clients
 * and hosts and collect the subscription they make. Inbounds and clients go in through the
 * changes, while hosts and raw statements go straight to the database and purge the cached
 * inbounds themselves.
 */
#include "subscription/subscription_fixture.h"

#include "db/record.h"

namespace test {

void SubscriptionTest::SetUp() {
  WiringTest::SetUp();
  // Wings() dereferences wings_ unchecked, so a test must not reach it after a skipped set-up.
  if (!IsSkipped()) wings_.emplace(Storage(), wiring::Wings::Hooks(), &router_);
}

void SubscriptionTest::TearDown() {
  // The wings were built on Storage(), so they go before the base fixture ends.
  wings_.reset();
  WiringTest::TearDown();
}

std::int64_t SubscriptionTest::AddInbound(Inbound inbound) {
  inbound.Enable = true;
  // Ports count up from 1001, so inbounds added without one don't collide.
  if (!inbound.Port) inbound.Port = nextPort_++;
  if (inbound.Settings.Text.empty()) inbound.Settings.Text = R"({"clients": [], "decryption": "none"})";
  const auto added = Wings().Changes.Inbounds.AddInbound(std::move(inbound), changes::Sender::Panel);
  EXPECT_TRUE(added) << added.error().Text;
  return added ? added->Id : 0;
}

void SubscriptionTest::AddClient(Client client, const std::vector<std::int64_t>& inboundIds) {
  client.Enable = true;
  if (client.SubID.empty()) client.SubID = "sub";
  // A new client is refused the subscription id of another one, but stored data may share it.
  const std::string subId = std::exchange(client.SubID, "of-" + client.Email);
  const auto added = Wings().Changes.Directory.Create({.Client = client, .InboundIds = inboundIds});
  ASSERT_TRUE(added) << added.error().Text;
  ASSERT_TRUE(Database().Execute("UPDATE clients SET sub_id = ? WHERE email = ?", subId, client.Email));
  // The quotes confine the replacement to whole JSON strings: "of-ann" leaves "of-anna" alone.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = REPLACE(settings, ?, ?)",
                                 '"' + client.SubID + '"', '"' + subId + '"'));
}

std::int64_t SubscriptionTest::AddHost(Host host, const HostSettings& settings) {
  // Overwrites whatever settings the host came with, even when the argument is left out.
  static_cast<HostSettings&>(host) = settings;
  const std::int64_t id = db::Insert(Database(), host).value();
  Wings().Subscriptions.Inbounds.PurgeAll();
  return id;
}

void SubscriptionTest::Set(const std::string& key, const std::string& value) {
  ASSERT_TRUE(Settings().SetString(key, value));
}

void SubscriptionTest::Execute(const std::string& sql) {
  const auto done = Database().Execute(sql);
  ASSERT_TRUE(done) << done.error().Text;
  Wings().Subscriptions.Inbounds.PurgeAll();
}

subscription::Content SubscriptionTest::Collect(subscription::Format format,
                                                subscription::Audience audience) {
  auto content = Wings().Subscriptions.Collector.Collect({"sub", "panel.example", format, audience});
  // ASSERT_TRUE needs a void function, so a failure is recorded and empty content returned.
  EXPECT_TRUE(content) << content.error().Text;
  return content ? *std::move(content) : subscription::Content();
}

}  // namespace test
