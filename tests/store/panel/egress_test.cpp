/*
 * Checks which proxy address the panel and its nodes get for their own requests. Egress reads the
 * setting, asks a callback for the local port that belongs to a tag, and builds a SOCKS address
 * from it; without a port it returns an empty string, a direct connection.
 */
#include "store/panel/egress.h"

#include "base/logging/logger.h"
#include "support/store_fixture.h"

namespace {

class EgressTest : public test::StoreTest {};

TEST_P(EgressTest, GoesThroughTheCoreWhereTheOperatorSaysSo) {
  const Codec plain;
  store::Settings settings(Database(), Writer(), plain, Environment());
  std::optional<std::int64_t> port = 4000;
  std::string asked;
  const store::Egress egress(settings, [&](const std::string& tag) {
    asked = tag;
    return port;
  });
  EXPECT_EQ(egress.PanelEgressProxyURL(), "");
  EXPECT_EQ(asked, "");  // nobody wants it

  ASSERT_TRUE(settings.SetString("panelOutbound", "warp"));
  EXPECT_EQ(egress.PanelEgressProxyURL(), "socks5://127.0.0.1:4000");
  EXPECT_EQ(asked, "panel-egress");
  EXPECT_EQ(egress.NodeEgressProxyURL(7), "socks5://127.0.0.1:4000");
  EXPECT_EQ(asked, "node-egress-7");
  const auto warnings = [] {
    return std::ranges::count_if(logger::GetLogs(10'000, "warning"), [](const std::string& line) {
      return line.contains("using a direct connection");
    });
  };
  // The log is shared by the whole process, so only the difference counts.
  const auto before = warnings();
  // Port 0 and no port are treated alike. Four calls leave two warnings, because a repeated call
  // with the same result logs nothing.
  for (const std::optional<std::int64_t> missing : {std::optional<std::int64_t>(0), {}}) {
    port = missing;
    EXPECT_EQ(egress.PanelEgressProxyURL(), "");
    EXPECT_EQ(egress.PanelEgressProxyURL(), "");
  }
  EXPECT_EQ(warnings() - before, 2) << "nodes are called several times every 5 s";
  EXPECT_EQ(store::Egress(settings, nullptr).PanelEgressProxyURL(), "");
}

TEST_ON_BOTH_ENGINES(EgressTest);

}  // namespace
