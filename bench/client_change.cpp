// How long a change of one client takes in an inbound of 50,000, from the read of its row to the commit: at
// most a fifth more than what the JSON library and the database take for the same text.
#include <filesystem>

#include "db/record.h"
#include "store/directory/attachments.h"
#include "store/directory/commit.h"
#include "store/directory/sync.h"
#include "store/inbounds/rows.h"
#include "store/schema/tables.h"
#include "table.h"

namespace {

constexpr int clientCount = 50'000;
// Must be an email that `makeSettings` writes. Number 25,000 stands in the middle of the list, so
// a search from either end passes half of it.
constexpr const char* changed = "client-25000@example.org";

// Passes through the JSON library, so the text is already in the form in which it will be written
// back.
std::string makeSettings() {
  std::vector<Client> clients;
  for (int i = 0; i < clientCount; ++i)
    clients.push_back({.ID = fmt::format("{:08d}-0000-4000-8000-000000000000", i),
                       .Email = fmt::format("client-{}@example.org", i),
                       .Enable = true,
                       .SubID = fmt::format("{:016d}", i),
                       .CreatedAt = 1'767'225'600'000});
  return WrittenJson(json::object{{"clients", *ParseJson(ToJson(clients).Text)}, {"decryption", "none"}});
}

// The panel's way to change a client: read the inbound, parse it, edit one client, then commit the
// settings and the client's own rows in one write.
Result<void> changeClient(db::Database& database, store::Writer& writer, store::ClientTables& tables,
                          std::int64_t id, int comment) {
  Inbound inbound = TRY(store::GetInbound(database, id));
  // Moves the text out, so from here on `settings` holds the document and inbound.Settings.Text
  // must not be read.
  SettingsDocument settings = TRY(SettingsDocument::Parse(std::move(inbound.Settings.Text)));
  // The callback tells whether it changed the client it was given, here for one email alone.
  settings.ChangeClients([&](json::object& client) {
    if (EmailOf(client) != changed) return false;
    client["comment"] = std::to_string(comment);
    return true;
  });
  return writer.Run([&](store::Write& write) -> Result<void> {
    // The settings and the table rows describe the same client, so both are written in the same
    // Run. The delta names only the changed email, which spares the other 49,999 a comparison.
    TRY(store::CommitInboundClientSettings(write, inbound, settings));
    return tables.ApplyInboundClientDelta(write, id, settings, {.Changed = {changed}});
  });
}

// The same read, parse, write and update, and the comparison with the row within the transaction.
Result<void> rewrite(db::Database& database, std::int64_t id, int comment) {
  const Inbound inbound = TRY(store::GetInbound(database, id));
  json::value settings = json::parse(inbound.Settings.Text);
  // Set on the document itself and not on a client: it is enough to make the text differ, without
  // a search for the client.
  settings.as_object()["comment"] = comment;
  const std::string text = json::serialize(settings);
  return database.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(store::GetInbound(transaction, id));
    // The value holds a pointer to `text`, which is declared outside the transaction and so lives
    // until the statement is done.
    TRY(transaction.Run("UPDATE inbounds SET settings = ? WHERE id = ?", std::array<db::Value, 2>{&text, id},
                        [](const db::Row&) {}));
    return {};
  });
}

int measure() {
  const std::string file = std::filesystem::temp_directory_path() / fmt::format("bench-clients-{}", getpid());
  db::Database database(db::Sqlite(file));
  store::Writer writer(database, SystemClock);
  store::ClientTombstones tombstones(SystemClock);
  store::ClientTables tables(tombstones);
  // A lambda of its own because TRY returns a Result from the function around it, while `measure`
  // returns an int.
  const auto fill = [&]() -> Result<std::int64_t> {
    TRY(store::PrepareSchema(database));
    const std::string settings = makeSettings();
    const std::int64_t id =
        TRY(db::Insert(database, Inbound{.Protocol = "vless", .Settings = {settings}, .Tag = "in"}));
    // Fills the client tables from the settings, so that the later delta finds a row to update.
    TRY(writer.Run([&](store::Write& write) -> Result<void> {
      return tables.SyncInbound(write, id, TRY(SettingsDocument::Parse(settings)));
    }));
    return id;
  };
  const auto id = fill();
  if (!id) return fmt::print("{}\n", id.error().Text), 1;
  // Shared by both sides, so every call writes a comment that no call before it has written, and
  // no update leaves the text as it was.
  int round = 0;
  // Turns a failure into an exception, so that a call that did nothing can't pass for a fast one,
  // and otherwise gives the number that the bench takes.
  const auto check = [&](const Result<void>& done) {
    if (!done) throw std::runtime_error(done.error().Text);
    return 1;
  };
  // Both sides rewrite the same row, so they handle text of practically the same length. A ratio
  // of 1.2 is the fifth more that is allowed.
  const bool fast = bench::AtMost(
      "one of 50,000 clients changed, beside rewriting their settings", 1.2,
      [&] { return check(changeClient(database, writer, tables, *id, ++round)); },
      [&] { return check(rewrite(database, *id, ++round)); });
  std::filesystem::remove(file);
  return fast ? 0 : 1;
}

}  // namespace

int main() { return bench::OnAWorker(measure); }
