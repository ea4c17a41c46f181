/*
 * Builds the reports of a node and gives each test a merger that works on real tables. SetUp
 * connects the merger with the settings, the tombstones and the client tables, and records in
 * Renamed and CoreMayLack what it asks of its surroundings. Tests then alternate between Merge,
 * which hands over a report, and AddLocal or ChangeHere, which do what an operator would do on
 * this panel. Those write the settings, the traffic rows and the client tables together, because
 * Merge expects these places to agree after each success unless a test clears Agrees.
 */
#include "nodes/sync/merge_fixture.h"

#include <future>

#include "base/text/text.h"
#include "model/clients/dates.h"
#include "store/clients/renames.h"
#include "store/traffic/rows.h"
#include "support/agreement.h"

namespace test {

// The entry and the traffic row are made from the same values, so a report never contradicts
// itself unless a test alters it afterwards. As the port is also the id, two inbounds of one
// report need different ports, and another port under the same tag looks like an inbound that was
// made anew.
Inbound Reported(const std::string& tag, std::int64_t port, const std::vector<There>& clients) {
  json::array entries;
  std::vector<ClientTraffic> rows;
  for (const There& client : clients) {
    const std::string& subId = client.SubId.empty() ? client.Email : client.SubId;
    entries.push_back(json::object{{"email", client.Email},
                                   {"enable", client.Enable},
                                   {"expiryTime", client.Expiry},
                                   {"reset", client.Reset},
                                   {"subId", subId},
                                   {"totalGB", client.Total},
                                   {"updated_at", client.ChangedAt}});
    // Without dates the entry lacks the member altogether, instead of having an empty one.
    if (!client.Dates.empty()) entries.back().get_object()["dates"] = client.Dates;
    rows.push_back({.Id = client.RowId,
                    .Enable = client.Enable,
                    .Email = client.Email,
                    .SubId = subId,
                    .Up = client.Up,
                    .Down = client.Down,
                    .ExpiryTime = client.Expiry,
                    .Total = client.Total,
                    .Reset = client.Reset,
                    .ResetCount = client.ResetCount});
  }
  return {.Id = port,
          .Enable = true,
          .Port = port,
          .Protocol = "vless",
          .Settings = {WrittenJson(json::object{{"clients", entries}})},
          .Tag = tag,
          .ClientStats = rows};
}

Result<void> MergeTest::renameClient(store::Write& write, const std::string& email, const std::string& next) {
  // Nothing has been written at this point, so a name that is taken leaves the tables as they are.
  if (!TRY(db::Find<ClientRecord>(write, "WHERE email = ?", next)).empty()) return Fail("it is taken");
  for (const Inbound& inbound : TRY(db::Find<Inbound>(write, ""))) {
    auto settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
    if (!settings.ChangeClients([&](json::object& entry) {
          if (EmailOf(entry) != email) return false;
          entry["email"] = next;
          return true;
        }))
      continue;
    // The entry is surely found, since the lambda has just given it this name. The rows are
    // renamed first, so SyncInbound meets them under the next name when it compares the tables
    // with the settings.
    TRY(store::RenameClientRows(write, inbound.Id, email, TRY(FromJson<Client>(*settings.FindClient(next)))));
    TRY(store::SetInboundSettings(write, inbound.Id, settings.Text()));
    TRY(Tables->SyncInbound(write, inbound.Id, settings));
    TRY(store::MarkNodeDirty(write, inbound.NodeID));
  }
  return {};
}

void MergeTest::SetUp() {
  StoreTest::SetUp();
  // A skip in the base class only ends the base's SetUp, so without this line the rest would go on
  // without what that should have prepared.
  if (IsSkipped()) return;
  // The members are optional because their arguments exist only after the base's SetUp. Each one
  // refers to those before it, so the order matters; they are destroyed in reverse, the merger
  // before what it uses.
  Settings.emplace(Database(), Writer(), codec_, environment_);
  Tombstones.emplace(TestClock());
  Tables.emplace(*Tombstones);
  // Renamed is set before the write, so it tells what the merger asked for even if the renaming
  // fails.
  const auto rename = [this](const std::string& email, const std::string& next, UnixMs) -> Result<void> {
    Renamed = email + " to " + next;
    return Writer().Run([&](store::Write& write) { return renameClient(write, email, next); });
  };
  Merger.emplace(nodes::Merger::Sources{.Database = Database(),
                                        .Writer = Writer(),
                                        .Settings = *Settings,
                                        .Tables = *Tables,
                                        .Tombstones = *Tombstones,
                                        .Online = Online,
                                        .Rename = rename},
                 changes::Hooks{.CoreMayLack = [this](auto&, changes::Haste haste) { CoreMayLack = haste; },
                                .ToldOf =
                                    [](auto& inbound) {
                                      // Only the port makes a difference here: two inbounds that
                                      // differ in anything else have equal parts.
                                      return ToldParts{{"port", {inbound.Port}}};
                                    }},
                 TestClock());
  Far = AddNode("far");
}

std::shared_ptr<runtime::Remote> MergeTest::AddNode(const std::string& name) {
  Node record{.Name = name, .Guid = name + "-guid", .Status = "online"};
  // The id has to be in the record before the Remote is made from it.
  record.Id = db::Insert(Database(), record).value();
  return std::make_shared<runtime::Remote>(record, transport_);
}

void MergeTest::AddLocal(const std::string& tag, const std::string& email, std::int64_t total) {
  // A client who is already known keeps his subscription id on the new inbound, or his entries
  // would contradict each other. For a new one the query finds no row and gives "".
  const std::string subId = Column("SELECT sub_id FROM clients WHERE email = '" + email + "'");
  const json::object client{
      {"email", email}, {"enable", true}, {"totalGB", total}, {"expiryTime", 0}, {"subId", subId}};
  const std::string settings = WrittenJson(json::object{{"clients", json::array{client}}});
  // No node is named, which makes it an inbound of this panel.
  const std::int64_t id =
      db::Insert(Database(), Inbound{.Enable = true, .Protocol = "vless", .Settings = {settings}, .Tag = tag})
          .value();
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    const auto document = TRY(SettingsDocument::Parse(settings));
    TRY(store::AddClientStats(write, id, TRY(document.Clients())));
    return Tables->SyncInbound(write, id, document);
  }));
}

std::string MergeTest::Merge(runtime::Remote& node, std::vector<Inbound> inbounds) {
  const auto merged = Merger->SetRemoteTraffic(node, {.Inbounds = std::move(inbounds)}, Pushed);
  // After a failed merge only the error is returned; the tables are compared after a success.
  if (merged && Agrees) {
    EXPECT_THAT(Disagreements(Database()), testing::IsEmpty());
  }
  return merged ? "" : merged.error().Text;
}

void MergeTest::ExpectRest(const std::vector<Inbound>& inbounds) {
  const auto done = Writer().Run([&](store::Write&) -> Result<void> {
    // This thread has the writer, so the merge runs on another. One that has nothing to write gets
    // by without the writer and is soon ready; one that wants to write has to wait, and four
    // seconds of that count as proof.
    auto merging = std::async(std::launch::async, [&] { return Merge(inbounds); });
    if (merging.wait_for(std::chrono::seconds(4)) != std::future_status::ready) return Fail("it waits");
    EXPECT_EQ(merging.get(), "");
    return {};
  });
  EXPECT_TRUE(done) << "the merge has something to write";
}

void MergeTest::ChangeHere(const std::string& email, const json::object& members) {
  ASSERT_TRUE(Writer().Run([&](store::Write& write) -> Result<void> {
    for (const Inbound& inbound : TRY(db::Find<Inbound>(write, ""))) {
      // The text is parsed twice, as UpdateClientTraffics compares the state before with the one
      // after, and ChangeClients alters its document in place.
      const auto before = TRY(SettingsDocument::Parse(inbound.Settings.Text));
      auto settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
      settings.ChangeClients([&](json::object& entry) {
        if (EmailOf(entry) != email) return false;
        ValueKeys keys;
        // The time isn't a value of its own but dates the others. With totalGB 7 and updated_at
        // 50, the entry gets the quota, the only key is totalGB, and TakeDates notes 50 for it.
        for (const auto& member : members)
          if (member.key() != "updated_at") entry[keys.emplace_back(member.key())] = member.value();
        if (keys.empty()) keys.emplace_back("security");  // something that doesn't matter
        TakeDates(entry, keys, ValueDates(DateOf(members)));
        return true;
      });
      TRY(store::SetInboundSettings(write, inbound.Id, settings.Text()));
      TRY(store::UpdateClientTraffics(write, inbound.Id, before, settings));
      TRY(Tables->SyncInbound(write, inbound.Id, settings));
    }
    // The node is marked even if no inbound has the client.
    return store::MarkNodeDirty(write, Far->Node().Id);
  }));
}

void MergeTest::MarkDirty() {
  ASSERT_TRUE(Writer().Run([&](store::Write& write) { return store::MarkNodeDirty(write, Far->Node().Id); }));
}

std::string MergeTest::Column(const std::string& sql) {
  return Join(Database().Query<std::string>(sql).value(), " ");
}

std::string MergeTest::Row(const std::string& email) {
  // The result is "" if there is no row, so a comparison with "0/0" also proves that the client
  // has one. The email goes into the SQL as it is and must not contain a quote.
  return Column("SELECT up || '/' || down FROM client_traffics WHERE email = '" + email + "'");
}

}  // namespace test
