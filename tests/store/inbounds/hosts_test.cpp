#include "store/inbounds/hosts.h"

#include <gmock/gmock.h>

#include "store/schema/tables.h"
#include "support/database_fixture.h"

namespace {

constexpr std::int64_t inbound = 7;

class HostsTest : public test::DatabaseTest {
 protected:
  void SetUp() override {
    test::DatabaseTest::SetUp();
    if (IsSkipped()) return;
    database_.emplace(Fresh());
    writer_.emplace(*database_, [this] { return now_; });
    ASSERT_TRUE(store::PrepareSchema(*database_));
  }
  void TearDown() override {
    database_.reset();
    test::DatabaseTest::TearDown();
  }

  void write(const std::function<Result<void>(store::Write&)>& body) {
    const auto run = writer_->Run(body);
    ASSERT_TRUE(run) << run.error().Text;
  }
  void create(std::string_view settings) {
    write([&](store::Write& write) -> Result<void> {
      TRY(store::CreateHostsFromExternalProxy(write, inbound, settings));
      return {};
    });
  }
  void sync(std::string_view from, std::string_view to) {
    write([&](store::Write& write) { return store::SyncHostsFromExternalProxy(write, inbound, from, to); });
  }

  // "id address" of each host.
  std::vector<std::string> hosts() {
    return database_->Query<std::string>("SELECT id || ' ' || address FROM hosts ORDER BY id").value();
  }
  std::vector<std::int64_t> tombstones() {
    return database_->Query<std::int64_t>("SELECT host_id FROM host_tombstones ORDER BY host_id").value();
  }

  UnixMs now_ = 100;
  std::optional<db::Database> database_;
  std::optional<store::Writer> writer_;
};

TEST_P(HostsTest, ComeFromExternalProxies) {
  create(
      R"({"externalProxy":[7,{"dest":"a","port":443,"remark":"r","forceTls":"tls","sni":"s","alpn":"h2, h3",
             "pinnedPeerCertSha256":["p"],"allowInsecure":true},{"dest":"b","forceTls":"same"},{"dest":"c","forceTls":"none"}]})");
  const auto rows = db::Find<Host>(*database_, "ORDER BY id").value();
  ASSERT_EQ(rows.size(), 3U);
  EXPECT_THAT(ToJson(rows[0]).Text,
              testing::AllOf(testing::HasSubstr(R"("sortOrder":0,"remark":"r")"),
                             testing::HasSubstr(R"("address":"a","port":443,"security":"tls","sni":"s")"),
                             testing::HasSubstr(R"("alpn":["h2","h3"])"),
                             testing::HasSubstr(R"("pinnedPeerCertSha256":["p"])"),
                             testing::HasSubstr(R"("allowInsecure":true)"),
                             testing::HasSubstr(R"("createdAt":100,"updatedAt":100)")));
  EXPECT_EQ(rows[1].SortOrder, 1);
  EXPECT_EQ(rows[1].Security, "same");
  EXPECT_EQ(rows[2].Security, "none");
  EXPECT_EQ(rows[1].InboundId, inbound);
  EXPECT_THAT(rows[0].GroupId, testing::MatchesRegex("[a-z0-9]{16}"));
  EXPECT_NE(rows[0].GroupId, rows[1].GroupId);
}

TEST_P(HostsTest, FollowTheirListUnlessEdited) {
  const char* three = R"({"externalProxy":[{"dest":"a"},{"dest":"b"},{"dest":"c"}]})";
  create(three);
  ASSERT_TRUE(database_->Execute("UPDATE hosts SET remark = 'mine' WHERE address = 'b'"));
  const Host first = db::First<Host>(*database_, "WHERE address = 'a'").value();

  for (const char* noList : {"", "{}", R"({"externalProxy":"a"})", three}) sync(three, noList);
  EXPECT_EQ(hosts(), (std::vector<std::string>{"1 a", "2 b", "3 c"}));

  now_ = 200;
  const char* two = R"({"externalProxy":[{"dest":"x"},{"dest":"y"}]})";
  sync(three, two);
  EXPECT_EQ(hosts(), (std::vector<std::string>{"1 x", "2 b"}));
  EXPECT_EQ(tombstones(), std::vector<std::int64_t>{3});
  const Host changed = db::First<Host>(*database_, "WHERE id = 1").value();
  EXPECT_EQ(changed.GroupId, first.GroupId);
  EXPECT_EQ(changed.CreatedAt, 100);
  EXPECT_EQ(changed.UpdatedAt, 200);

  sync(two, R"({"externalProxy":[{"dest":"x"},{"dest":"y"},{"dest":"z"}]})");
  EXPECT_EQ(hosts(), (std::vector<std::string>{"1 x", "2 b", "4 z"}));
  sync(R"({"externalProxy":[{"dest":"x"}]})", R"({"externalProxy":[]})");
  EXPECT_EQ(hosts(), (std::vector<std::string>{"2 b", "4 z"}));
}

TEST_P(HostsTest, LeaveATombstone) {
  ASSERT_TRUE(db::InsertAll(*database_, std::vector<Host>(1200, Host{.InboundId = inbound})));
  ASSERT_TRUE(db::Insert(*database_, Host{.InboundId = 8}));
  ASSERT_TRUE(db::Insert(*database_, HostTombstone{.HostId = 5, .InboundId = 1}));
  write([&](store::Write& write) -> Result<void> {
    EXPECT_EQ(store::DeleteHosts(write, "inbound_id = ? AND id <> ?", inbound, 6), 1199);
    EXPECT_EQ(store::DeleteHosts(write, "inbound_id = ? AND id <> ?", inbound, 6), 0);
    return {};
  });
  EXPECT_EQ(hosts().size(), 2U);
  EXPECT_EQ(tombstones().size(), 1199U);
  EXPECT_EQ(db::First<HostTombstone>(*database_, "WHERE host_id = 5")->InboundId, inbound);
}

TEST_P(HostsTest, OfferAnMtprotoInboundUnderItsShareAddress) {
  const auto offer = [&](const char* address) {
    write([&](store::Write& write) {
      return store::CreateHostFromMtprotoCustomShareAddr(write, inbound, address);
    });
  };
  for (const char* address : {" [fd00::1] ", "fd00::1", "", " ", "[]"}) offer(address);
  EXPECT_EQ(hosts(), std::vector<std::string>{"1 fd00::1"});
  ASSERT_TRUE(database_->Execute("UPDATE hosts SET exclude_from_sub_types = '[\"json\",\"raw\"]'"));
  offer("fd00::1");
  ASSERT_TRUE(database_->Execute("UPDATE hosts SET is_disabled = TRUE WHERE id = 2"));
  offer("fd00::1");
  EXPECT_EQ(hosts().size(), 3U);
}

TEST_ON_BOTH_ENGINES(HostsTest);

}  // namespace
