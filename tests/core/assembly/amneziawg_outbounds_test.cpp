/*
 * Checks the rewriting of amneziawg outbounds, in place, into socks outbounds that lead to the
 * panel's own server on the local machine, and the error texts for lists that cannot be rewritten.
 */
#include "core/assembly/amneziawg_outbounds.h"

#include <gtest/gtest.h>

#include "support/json.h"

namespace {

using test::Json;
using test::Written;

TEST(AmneziaWGOutboundsTest, TheyLeadToThePanelsServer) {
  const core::ServerAccess servers{.Password = "secret", .AmneziaWGEgressPort = [] { return 64900; }};
  json::value outbounds = Json(R"([{"tag": "a", "protocol": "AmneziaWG", "settings": {"x": 1}, "mux": {}},
                                   {"protocol": "freedom"}])");
  // The protocol matches in any case. Its settings are replaced as a whole, so "x" is gone, while
  // tag and mux stay. The tag becomes the user name, by which the server can tell outbounds apart,
  // and is therefore required.
  ASSERT_TRUE(core::TransformAmneziaWGOutbounds(outbounds, servers));
  EXPECT_EQ(Written(outbounds), Written(R"([{"tag": "a", "protocol": "socks", "mux": {}, "settings":
      {"address": "127.0.0.1", "port": 64900, "user": "a", "pass": "secret"}}, {"protocol": "freedom"}])"));

  // Places count from 0, and the 5 at place 0 is passed over without a fault, so the error names
  // outbound 1. A missing tag and one that is no text give different errors.
  const std::pair<const char*, const char*> faults[] = {
      {R"([5, {"protocol": "amneziawg"}])",
       "amneziawg outbound 1 (\"\"): cannot bridge: tag must be a non-empty string"},
      {R"([{"protocol": "amneziawg", "tag": 5}])", "amneziawg outbound 0: unreadable tag: not a text"},
      {"{}", "outbounds is not an array"},
  };
  for (const auto& [broken, fault] : faults) {
    json::value value = Json(broken);
    EXPECT_EQ(core::TransformAmneziaWGOutbounds(value, servers).error().Text, fault);
  }
}
}  // namespace
