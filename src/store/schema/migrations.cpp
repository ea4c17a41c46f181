#include "store/schema/migrations.h"

#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/inbound.h"
#include "model/panel/rows.h"
#include "model/protocols/shadowsocks.h"
#include "model/stream/checks.h"
#include "model/traffic/ended_by.h"

namespace store {
namespace {

// The core refuses its whole configuration for one key of the wrong length.
Result<void> renewShadowsocks2022Keys(db::Handle& transaction) {
  const auto inbounds = TRY((transaction.Query<std::int64_t, std::string, std::string>(
      "SELECT id, tag, settings FROM inbounds WHERE protocol = 'shadowsocks'")));
  for (const auto& [id, tag, text] : inbounds) {
    auto settings = ParseJsonObject(text);
    if (!settings) continue;
    const std::string method(FindText(*settings, "method"));
    const std::size_t keyBytes = Shadowsocks2022KeyBytes(method);
    if (!keyBytes || ValidShadowsocks2022Key(method, FindText(*settings, "password"))) continue;
    (*settings)["password"] = Base64Encode(RandomBytes(keyBytes));
    TRY(transaction.Execute("UPDATE inbounds SET settings = ? WHERE id = ?", WrittenJson(*settings), id));
    logger::Warning("inbound {}: its Shadowsocks key did not fit its method and was replaced", tag);
  }
  return {};
}

// Inbounds were once stored with whatever names they came with.
Result<void> normalizeStreams(db::Handle& transaction) {
  const auto inbounds =
      TRY((transaction.Query<std::int64_t, std::string>("SELECT id, stream_settings FROM inbounds")));
  for (const auto& [id, text] : inbounds) {
    auto stream = ParseJson(text);
    if (stream && NormalizeStreamSettings(*stream))
      TRY(transaction.Execute("UPDATE inbounds SET stream_settings = ? WHERE id = ?", WrittenJson(*stream),
                              id));
  }
  return {};
}

// Operations on groups trim the name that they are given, so they didn't find these clients.
Result<void> trimGroups(db::Handle& transaction) {
  const auto names =
      TRY(transaction.Query<std::string>("SELECT DISTINCT group_name FROM clients WHERE group_name <> ''"));
  for (const std::string& name : names)
    if (const std::string trimmed = Trim(name); trimmed != name)
      TRY(transaction.Execute("UPDATE clients SET group_name = ? WHERE group_name = ?", trimmed, name));
  for (const ClientGroup& group : TRY(db::Find<ClientGroup>(transaction, ""))) {
    const std::string trimmed = Trim(group.Name);
    if (trimmed == group.Name) continue;
    const auto merged = TRY(transaction.Execute(
        "UPDATE client_groups SET reset_up = reset_up + ?, reset_down = reset_down + ? WHERE name = ?",
        group.ResetUp, group.ResetDown, trimmed));
    TRY(merged || trimmed.empty()
            ? transaction.Execute("DELETE FROM client_groups WHERE id = ?", group.Id)
            : transaction.Execute("UPDATE client_groups SET name = ? WHERE id = ?", trimmed, group.Id));
  }
  return {};
}

// Nothing else tells any more who was switched off by the charge, and goes on when he is extended.
Result<void> nameEnds(db::Handle& transaction) {
  for (const char* table : {"client_traffics", "inbounds"})
    TRY(transaction.Execute(
        fmt::format(
            "UPDATE {} SET ended_by = CASE WHEN total > 0 AND up >= total - down THEN '{}' ELSE '{}' END "
            "WHERE NOT enable AND ((expiry_time > 0 AND expiry_time <= ?) OR (total > 0 AND up >= total - "
            "down))",
            table, EndedByQuota, EndedByExpiry),
        SystemClock()));
  // Earlier versions forgot to switch some of them on in one place, when their limits allowed it again.
  TRY(transaction.Execute(
      fmt::format("UPDATE client_traffics SET ended_by = '{}' WHERE NOT enable AND ended_by = '' "
                  "AND email IN (SELECT email FROM clients WHERE enable)",
                  EndedByQuota)));
  return {};
}

// The setting "secret" signed the logins. Every backup up to now holds it, so the panel has another one, in a
// file.
Result<void> dropLoginKey(db::Handle& transaction) {
  if (TRY(transaction.Execute("DELETE FROM settings WHERE key = 'secret'")))
    logger::Notice("everybody has to log in once more, as earlier backups could stand in for a login");
  return {};
}

// Earlier versions didn't follow what nodes had changed of these fields, and the next push would take it
// back. A node that doesn't know a field has its default.
Result<void> takeFieldsOfNodes(db::Handle& transaction) {
  for (const auto& [id, form] : TRY((transaction.Query<std::int64_t, std::string>(
           "SELECT inbound_id, form FROM node_seen_inbounds")))) {
    const auto there = FromJson<Inbound>(form);
    if (!there) continue;
    const auto set = [&, id = id](const char* column, const auto& value) {
      return transaction.Execute(fmt::format("UPDATE inbounds SET {} = ? WHERE id = ?", column), value, id);
    };
    if (there->ExcludeFromSub) TRY(set("exclude_from_sub", true));
    if (there->DisableFlow) TRY(set("disable_flow", true));
    if (there->ShareAddrStrategy != Inbound().ShareAddrStrategy)
      TRY(set("share_addr_strategy", there->ShareAddrStrategy));
    if (!there->ShareAddr.empty()) TRY(set("share_addr", there->ShareAddr));
  }
  return {};
}

constexpr Migration migrations[] = {
    {"Shadowsocks2022ServerKeys", renewShadowsocks2022Keys},
    {"UsualStreamNames", normalizeStreams},
    {"TrimmedGroupNames", trimGroups},
    {"ReasonsOfEnds", nameEnds},
    {"NoLoginKey", dropLoginKey},
    {"FieldsOfNodes", takeFieldsOfNodes},
};

// Inserts the name first: of two panels that start at once, the second blocks here and then finds it taken.
Result<void> runOnce(db::Handle& transaction, const Migration& migration) {
  if (TRY(db::Insert(transaction, HistoryOfSeeders{.SeederName = migration.Name}, "ON CONFLICT DO NOTHING")))
    return migration.Body(transaction);
  return {};
}

}  // namespace

std::span<const Migration> Migrations() { return migrations; }

Result<void> RunMigrations(db::Database& database, std::span<const Migration> migrations) {
  // Even an insert that does nothing is a write, which would keep the panel from starting on a full disk.
  const std::vector<HistoryOfSeeders> done = TRY(db::Find<HistoryOfSeeders>(database, ""));
  for (const Migration& migration : migrations) {
    if (std::ranges::find(done, migration.Name, &HistoryOfSeeders::SeederName) != done.end()) continue;
    auto run = database.Transaction([&](db::Handle& handle) { return runOnce(handle, migration); });
    if (!run) return Wrap(std::move(run).error(), "data migration {}", migration.Name);
  }
  return {};
}

Result<void> RecordMigrations(db::Database& database, std::span<const Migration> migrations) {
  std::vector<HistoryOfSeeders> records;
  for (const Migration& migration : migrations) records.push_back({.SeederName = migration.Name});
  TRY(db::InsertAll(database, records, "ON CONFLICT DO NOTHING"));
  return {};
}

}  // namespace store
