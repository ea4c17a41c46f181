#include "net/own_hosts.h"

#include <gtest/gtest.h>

namespace {

TEST(OwnHostsTest, TellsWhenAnAnswerChanges) {
  std::vector<std::string> seenByOthers{"N/A", ""};
  UnixMs now = 1;
  net::OwnHosts hosts([&] { return seenByOthers; }, [&] { return now; });
  EXPECT_TRUE(hosts.Known("203.0.113.7").empty());
  EXPECT_TRUE(hosts.Known("localhost").empty());  // until it is looked up
  EXPECT_FALSE(hosts.Known("127.0.0.9").empty());

  EXPECT_TRUE(hosts.LookUpNew({}));
  EXPECT_FALSE(hosts.LookUpNew({}));
  EXPECT_TRUE(hosts.Refresh({}));
  EXPECT_FALSE(hosts.Refresh({}));
  EXPECT_FALSE(hosts.Known("localhost").empty());
  EXPECT_FALSE(hosts.Known("127.0.0.10").empty());
  EXPECT_FALSE(hosts.Refresh({})) << "nobody has heard anything else";

  seenByOthers = {"203.0.113.7"};
  EXPECT_TRUE(hosts.Refresh({}));
  EXPECT_FALSE(hosts.Refresh({}));
  ASSERT_EQ(hosts.Known("203.0.113.7").size(), 1u);
  EXPECT_TRUE(hosts.Known("203.0.113.7").front().IsForwarded);
}

}  // namespace
