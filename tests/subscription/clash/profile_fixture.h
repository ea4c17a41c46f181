// Writes Clash profiles of content that the test makes by hand. Each must pass ReadAsMihomo.
#pragma once

#include "subscription/clash/document.h"
#include "subscription/routing/source_fixture.h"

namespace test {

class ClashProfileTest : public RoutingSourceTest {
 protected:
  // Builds an entry from YAML with the keys "protocol", "settings", "stream", "client" (as in an inbound's
  // settings), "endpoints" (as in "externalProxy"), "remark" and "disableFlow". The inbound is at
  // example.org:443, and its remark is the name of its proxies.
  static subscription::Entry EntryOf(std::string_view yaml);

  // Returns null if there is no body.
  static json::value Read(const Result<subscription::ClashDocument>& document);

  json::value Profile(subscription::Content content, subscription::SubClashService::Options options = {});
  json::value LegacyProfile(subscription::Content content);

  // Compares the profile's proxies, without their names, with a YAML list. "server" and "port" default to the
  // inbound's.
  static void ExpectProxies(const json::value& profile, std::string_view yaml);
};

}  // namespace test

// For tests that don't touch the database.
#define TEST_ON_SQLITE(fixture) INSTANTIATE_TEST_SUITE_P(, fixture, testing::Values(test::Engine::Sqlite))
