// StoreTest with inbounds and their clients:
//
//   AddInbound(1, "vless", R"([{"email": "a"}])");
//   EXPECT_EQ(Links(), "1:a");
#pragma once

#include "base/text/text.h"
#include "db/record.h"
#include "model/clients/rows.h"
#include "store/directory/attachments.h"
#include "store/directory/commit.h"
#include "store/directory/rows.h"
#include "store/directory/sync.h"
#include "store/schema/tables.h"
#include "support/store_fixture.h"

namespace test {

class ClientsTest : public StoreTest {
 protected:
  // Inserts an inbound and syncs the directory. `clients` is a JSON array of entries; `more` holds further
  // fields of the settings: R"("method": "aes-128-gcm")".
  void AddInbound(std::int64_t id, const std::string& protocol, const std::string& clients,
                  const std::string& more = "", std::optional<std::int64_t> node = {}) {
    ASSERT_TRUE(Database().Execute(
        "INSERT INTO inbounds(id, remark, protocol, settings, tag, node_id) VALUES (?, ?, ?, ?, ?, ?)", id,
        fmt::format("no {}", id), protocol, settingsOf(clients, more), fmt::format("tag-{}", id), node));
    EXPECT_EQ(Put(id, clients, more), "");
  }

  // Replaces the settings and syncs the directory. Returns the error, or "".
  std::string Put(std::int64_t id, const std::string& clients, const std::string& more = "") {
    return Write([&](store::Write& write) -> Result<void> {
      const SettingsDocument settings = TRY(SettingsDocument::Parse(settingsOf(clients, more)));
      TRY(write.Execute("UPDATE inbounds SET settings = ? WHERE id = ?", settings.Text(), id));
      return Tables.SyncInbound(write, id, settings);
    });
  }

  std::string Write(const std::function<Result<void>(store::Write&)>& body) {
    const auto done = Writer().Run(body);
    return done ? "" : done.error().Text;
  }

  // Runs a write with each of its statements failing in turn, checking that nothing changes, and then without
  // a fault.
  void WriteDespiteFaults(const std::function<Result<void>(store::Write&)>& body) {
    const auto before = Dump(Database());
    for (int step = 0;; ++step) {
      FailAt(step);
      const std::string error = Write(body);
      FailNoMore();
      if (error.empty()) return;
      ASSERT_TRUE(error.ends_with("injected failure")) << error;
      ASSERT_EQ(Dump(Database()), before) << "failed at statement " << step;
    }
  }

  ClientRecord Row(const std::string& email) {
    return store::GetRecordByEmail(Database(), email).value_or(ClientRecord());
  }

  // Returns all attachments as "inbound:email", or "inbound:email=flow" if there is a flow.
  std::string Links() {
    const auto rows = Database().Query<std::int64_t, std::string, std::string>(
        "SELECT inbound_id, email, flow_override FROM client_inbounds JOIN clients ON clients.id = client_id "
        "ORDER BY inbound_id, email");
    std::vector<std::string> links;
    for (const auto& [inbound, email, flow] : rows.value())
      links.push_back(fmt::format("{}:{}{}{}", inbound, email, flow.empty() ? "" : "=", flow));
    return Join(links, " ");
  }

  // Returns the values of a query's only column, joined with spaces.
  template <class... Args>
  std::string Column(const std::string& sql, const Args&... args) {
    return Join(Database().Query<std::string>(sql, args...).value(), " ");
  }

  // Gives each table with this column a row that has the value there.
  void FillTablesWith(std::string_view column, const std::string& value) {
    for (const std::string& name : tablesWith(column)) {
      const auto table = std::ranges::find(store::Tables(), name, &db::Table::Name);
      if (Column("SELECT COUNT(*) FROM " + name) == "0") {
        ASSERT_TRUE(db::Insert(Database(), **table, (*table)->Blank, "")) << name;
      }
      ASSERT_TRUE(Database().Execute(fmt::format("UPDATE {} SET {} = '{}'", name, column, value))) << name;
    }
  }

  // Returns the tables that have such a row, joined with spaces.
  std::string TablesWith(std::string_view column, const std::string& value) {
    std::vector<std::string> names = tablesWith(column);
    std::erase_if(names, [&](const std::string& name) {
      return Column(fmt::format("SELECT COUNT(*) FROM {} WHERE {} = '{}'", name, column, value)) == "0";
    });
    return Join(names, " ");
  }

  store::ClientTombstones Tombstones{TestClock()};
  store::ClientTables Tables{Tombstones};

 private:
  static std::vector<std::string> tablesWith(std::string_view column) {
    std::vector<std::string> names;
    for (const db::Table* table : store::Tables())
      if (std::ranges::any_of(table->Columns, [&](const Field& field) { return field.Column == column; }))
        names.push_back(table->Name);
    return names;
  }

  static std::string settingsOf(const std::string& clients, const std::string& more) {
    return fmt::format("{{\"clients\": {}{}{}}}", clients, more.empty() ? "" : ", ", more);
  }
};

}  // namespace test
