// A panel's tables with one node, "far", whose reports are merged into them:
//
//   class MergedTermsTest : public test::MergeTest {};
//   TEST_P(MergedTermsTest, ...) {
//     EXPECT_EQ(Merge({test::Reported("web", 443, {{"ann", 100, 50}})}), "");
//     EXPECT_EQ(Row("ann"), "100/50");
//   }
#pragma once

#include <gmock/gmock.h>

#include "db/record.h"
#include "nodes/sync/merge.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "support/store_fixture.h"

namespace test {

inline constexpr UnixMs Day = 86'400'000;

// A client as a node reports it: its entry, and its traffic row.
struct There {
  std::string Email;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  bool Enable = true;
  std::int64_t Total = 0;
  UnixMs Expiry = 0;
  std::int64_t Reset = 0;
  std::int64_t ResetCount = 0;
  UnixMs ChangedAt = 0;
  std::int64_t RowId = 0;
  std::string Dates;  // of single values
  std::string SubId;  // "": the email
};

// Returns an inbound as a node reports it. Its id there is the port.
Inbound Reported(const std::string& tag, std::int64_t port, const std::vector<There>& clients);

class MergeTest : public StoreTest {
 protected:
  void SetUp() override;

  std::shared_ptr<runtime::Remote> AddNode(const std::string& name);

  // Adds an inbound of this panel itself. Who is new has no subscription id.
  void AddLocal(const std::string& tag, const std::string& email, std::int64_t total = 0);

  // Merges what the node reports. Returns "" or the error.
  std::string Merge(runtime::Remote& node, std::vector<Inbound> inbounds);
  std::string Merge(std::vector<Inbound> inbounds) { return Merge(*Far, std::move(inbounds)); }

  // Expects that a merge of this changes nothing: it works although somebody else has the writer.
  void ExpectRest(const std::vector<Inbound>& inbounds);

  // Changes a client on all inbounds, as the operator does here, at the time that is given as "updated_at".
  // The node has yet to hear of it.
  void ChangeHere(const std::string& email, const json::object& members);

  // Whether the node may lack a change of this panel.
  bool IsDirty() { return store::GetNodeSyncState(Database(), Far->Node().Id)->Dirty; }
  void MarkDirty();
  void Clean() { ASSERT_TRUE(Database().Execute("UPDATE nodes SET config_dirty = ?", false)); }

  // Returns the only column of a query as text, its rows joined by blanks.
  std::string Column(const std::string& sql);

  // Returns what a client has used here, as "up/down".
  std::string Row(const std::string& email);

  std::optional<store::Settings> Settings;
  std::optional<store::ClientTombstones> Tombstones;
  std::optional<store::ClientTables> Tables;
  core::OnlineClients Online;
  std::optional<nodes::Merger> Merger;
  std::shared_ptr<runtime::Remote> Far;
  nodes::PushState Pushed;  // what the merges are told of the reconcile before them
  std::string Renamed;  // the client whom the merge has last renamed here
  std::optional<changes::Haste>
      CoreMayLack;  // how soon the core is to follow the last merge that concerns it
  bool Agrees = true;  // whether the four places of each client must agree after a merge

 private:
  Result<void> renameClient(store::Write& write, const std::string& email, const std::string& next);

  const net::HttpClient http_;
  const Codec codec_;
  const Environment environment_;
  const runtime::NodeTransport transport_{{.Http = http_, .Codec = codec_}};
};

}  // namespace test
