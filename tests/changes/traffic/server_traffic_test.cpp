/*
 * Follows the bytes that a protocol's own server counts until they are charged to a client and an
 * inbound, and checks that each is charged once. The job takes what the servers have counted and
 * passes it to the charge; what can't be charged when the panel ends goes to files in a journal
 * folder, which the next job charges and deletes. The tests make charging fail by renaming a
 * table, start new jobs on the same data and put charged files back. Several count 1, 10 and 100
 * bytes, so the sum shows which part is missing or doubled.
 */
#include "changes/traffic/server_traffic.h"

#include <filesystem>

#include "base/files/files.h"
#include "changes/traffic/traffic_fixture.h"

namespace {

using testing::IsEmpty;
using testing::SizeIs;

// Servers that have counted what a test says.
class CountingServers final : public servers::ProtocolServers {
 public:
  void StopAll() override {}
  void End() override {}
  std::vector<servers::ClientTrafficDelta> CollectClientTraffic() override { return Counted.Take(); }
  std::vector<std::string> GetActiveClients() const override { return {}; }
  servers::ClientIPs GetClientIPs() const override { return {}; }
  std::vector<servers::UnservedInbound> Unserved() const override { return {}; }
  bool HoldsPort(std::int64_t, std::int64_t) const override { return false; }

  servers::UncollectedTraffic Counted;
};

class CountingSync final : public runtime::ProtocolSync {
 public:
  explicit CountingSync(CountingServers& servers) : ProtocolSync("tuic", servers) {}
  Result<void> Apply(std::int64_t) override { return {}; }
  Result<std::vector<std::string>> ApplyAll() override { return {}; }
};

class ServerTrafficTest : public test::TrafficTest {
 protected:
  // As after a start of the panel on the same data.
  changes::ServerTraffic job() {
    // Each job gets a charge of its own, as a new panel would. The newest is at the back, which
    // end() relies on.
    charges.emplace_back(changes::Charge::Sources{Storage().Environment, Database(), Writer(), Settings(),
                                                  Xray(), Changes().Router, Changes().Locks},
                         Hooks());
    return {{.Writer = Writer(), .Xray = Xray(), .Charge = charges.back()}, sync, [this] { return Now; }};
  }

  // As at the end of a panel that has yet to collect what was counted.
  void end() {
    job().End();
    EXPECT_TRUE(charges.back().BookLastTraffic());
  }

  // The servers count this for ann.
  void flow(std::int64_t down) { counted.Add({{.TrafficID = Row("ann").Id, .Email = "ann", .Down = down}}); }

  // No client can be charged while the work runs.
  void withoutRows(const std::function<void()>& work) {
    // Queries on the table fail while it has another name. Row() and flow() need it too, so the
    // work must not call them.
    ASSERT_TRUE(Database().Execute("ALTER TABLE client_traffics RENAME TO missing"));
    work();
    ASSERT_TRUE(Database().Execute("ALTER TABLE missing RENAME TO client_traffics"));
  }

  std::string journalFolder() { return Storage().Environment.GetDBFolderPath() + "/core-traffic-journal"; }

  std::vector<std::string> journal() {
    std::vector<std::string> files;
    // Throws when there is no such folder, and gives the files in no fixed order.
    for (const auto& file : std::filesystem::directory_iterator(journalFolder()))
      files.push_back(file.path());
    return files;
  }

  // A deque, because adding at the end leaves references to earlier charges valid while their jobs
  // are still in use.
  std::deque<changes::Charge> charges;
  CountingServers counting;
  CountingSync sync{counting};
  servers::UncollectedTraffic& counted = counting.Counted;
};

TEST_P(ServerTrafficTest, EachByteIsChargedOnceHoweverOftenTheDatabaseFails) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  auto tuic = job();
  flow(1);
  ASSERT_TRUE(tuic.Run());
  EXPECT_EQ(Row("ann").Down, 1);
  flow(10);
  // Read before the table goes missing, as flow() couldn't find the row then.
  const std::int64_t id = Row("ann").Id;
  withoutRows([&] {
    EXPECT_FALSE(tuic.Run());
    counted.Add({{.TrafficID = id, .Email = "ann", .Down = 100}});
    EXPECT_FALSE(tuic.Run());
  });
  EXPECT_EQ(Row("ann").Down, 1);
  // The first run charges what both failed runs had left, 1 + 10 + 100, and the second adds
  // nothing.
  for (int run = 0; run < 2; ++run) {
    ASSERT_TRUE(tuic.Run());
    EXPECT_EQ(Row("ann").Down, 111);
  }
  EXPECT_THAT(Database().Query<std::string>("SELECT id FROM tuic_traffic_receipts").value(), SizeIs(1));
}

TEST_P(ServerTrafficTest, WhatCannotBeChargedAtTheEndIsChargedByTheNextPanelOnce) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  flow(5);
  end();
  EXPECT_EQ(Row("ann").Down, 5);
  EXPECT_THAT(journal(), IsEmpty());

  flow(50);
  withoutRows([&] { end(); });
  const std::vector<std::string> files = journal();
  ASSERT_THAT(files, SizeIs(1));
  // Kept so that the same batch can be put back after it has been charged: 5 + 50 must stay 55.
  const std::string batch = ReadFile(files[0]).value();
  // The second time, the panel was killed between the charge and the deletion of the file.
  for (int start = 0; start < 2; ++start) {
    ASSERT_TRUE(WriteFile(files[0], batch));
    EXPECT_TRUE(job().Run());
    EXPECT_EQ(Row("ann").Down, 55);
    EXPECT_THAT(journal(), IsEmpty());
  }
}

// They had a folder for each protocol. The panel may be killed whenever it has moved some of the files.
TEST_P(ServerTrafficTest, WhatEarlierVersionsLeftOnDiskIsChargedOnce) {
  const auto id = AddInbound({.Protocol = "tuic", .Tag = "tunnel"}, {Named("ann")});
  const std::string folder = Storage().Environment.GetDBFolderPath();
  const auto leave = [&](const std::string& protocol, int down) {
    // The id in the batch is also the name of its file, as in tuic-1 and tuic-1.json.
    const std::string batch =
        fmt::format(R"({{"id":"{0}-{1}","deltas":[{{"TrafficID":{2},"Email":"ann","UUID":"","InboundID":{3},)"
                    R"("InboundTag":"tunnel","Up":0,"Down":{1}}}]}})",
                    protocol, down, Row("ann").Id, id);
    const std::string journal = fmt::format("{}/{}-traffic-journal", folder, protocol);
    ASSERT_TRUE(MakeFolder(journal));
    ASSERT_TRUE(WriteFile(fmt::format("{}/{}-{}.json", journal, protocol, down), batch));
    ASSERT_TRUE(WriteFile(journal + ".room-1", "    "));
  };
  // The second start finds the same batches under the same ids and must charge none of them, so
  // the sum stays at 1 + 10 + 100.
  for (int start = 0; start < 2; ++start) {
    leave("tuic", 1);
    leave("tuic", 10);
    leave("mtproto", 100);
    ASSERT_TRUE(job().Run());
    EXPECT_EQ(Row("ann").Down, 111);
    EXPECT_EQ(StoredInbound(id).Down, 111);
    EXPECT_THAT(journal(), IsEmpty());
    for (const char* left :
         {"/tuic-traffic-journal", "/tuic-traffic-journal.room-1", "/mtproto-traffic-journal"})
      EXPECT_FALSE(std::filesystem::exists(folder + left)) << left;
  }
}

TEST_P(ServerTrafficTest, WhatWasCountedForReplacedRowsIsChargedToNobody) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  auto tuic = job();
  flow(1);
  withoutRows([&] { end(); });
  EXPECT_THAT(journal(), SizeIs(1));
  flow(10);
  withoutRows([&] { EXPECT_FALSE(tuic.Run()); });
  flow(100);
  // By now 1 byte is in the journal, 10 were taken by a run that failed, and 100 are still with
  // the servers. All of them must be dropped.
  tuic.Forget();
  // The first charge is the one tuic works with; end() has added another behind it.
  charges.front().ForgetUncharged();
  ASSERT_TRUE(tuic.Run());
  EXPECT_EQ(Row("ann").Down, 0);
}

TEST_P(ServerTrafficTest, TrafficMayCountForTheInboundAlone) {
  AddInbound({.Protocol = "vless", .Tag = "tunnel"}, {Named("ann")});
  counted.Add({{.InboundTag = "tunnel", .Up = 3, .Down = 4}});
  // No client is named, so there is none to report, but the inbound still gets 3 + 4.
  const auto news = job().Run();
  ASSERT_TRUE(news);
  EXPECT_THAT(news->Clients, IsEmpty());
  EXPECT_EQ(Database().Query<std::int64_t>("SELECT up + down FROM inbounds").value().at(0), 7);
}

// An inbound's port is in its tag, so another inbound may have that tag by now.
TEST_P(ServerTrafficTest, AnInboundKeepsItsTrafficWhenItsTagChanges) {
  const std::int64_t id = AddInbound({.Protocol = "tuic", .Tag = "in-443-udp"}, {Named("ann")});
  const auto move = [&](std::int64_t inboundId, std::int64_t down) {
    counted.Add({{.TrafficID = Row("ann").Id,
                  .Email = "ann",
                  .InboundID = inboundId,
                  .InboundTag = "in-443-udp",
                  .Down = down}});
  };
  move(id, 1);
  withoutRows([&] { end(); });
  move(id, 10);
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET tag = 'in-444-udp'"));
  // The argument is made first, so the new inbound has the old tag before the 100 bytes are
  // counted for it. The id decides, not the tag: the first inbound gets 1 byte through the journal
  // and 10 from the servers.
  move(AddInbound({.Protocol = "tuic", .Tag = "in-443-udp"}), 100);
  ASSERT_TRUE(job().Run());
  EXPECT_EQ(Row("ann").Down, 111);
  EXPECT_THAT(Database().Query<std::int64_t>("SELECT down FROM inbounds ORDER BY id").value(),
              testing::ElementsAre(11, 100));
}

TEST_P(ServerTrafficTest, WhatTheCoreCountsAtARelayIsNoTrafficOfTheInbound) {
  std::vector<core::Traffic> counted;
  for (const char* protocol : {"tuic", "amneziawg", "vless"}) {
    AddInbound({.Protocol = protocol, .Tag = protocol}, {});
    // Of these protocols only vless keeps what the core counts for its inbound; the other two must
    // stay at 0.
    counted.push_back({.IsInbound = true, .Tag = protocol, .Down = 95});
  }
  ASSERT_TRUE(Traffic().Charge.AddTraffic(counted, {}));
  EXPECT_THAT(Database().Query<std::int64_t>("SELECT down FROM inbounds ORDER BY id").value(),
              testing::ElementsAre(0, 0, 95));
}

TEST_P(ServerTrafficTest, ABatchUnderAnotherNameIsLeftAlone) {
  AddInbound({.Protocol = "vless"}, {Named("ann")});
  flow(5);
  withoutRows([&] { end(); });
  std::filesystem::rename(journal().at(0), journalFolder() + "/other.json");
  EXPECT_TRUE(job().Run()) << "the job goes on";
  EXPECT_EQ(Row("ann").Down, 0);
  // The file is neither charged nor deleted, and it doesn't make the run fail.
  EXPECT_THAT(journal(), SizeIs(1));
}

TEST_ON_BOTH_ENGINES(ServerTrafficTest);

}  // namespace
