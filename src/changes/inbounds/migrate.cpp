#include "changes/inbounds/migrate.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "changes/inbounds/share_address.h"
#include "core/template/template.h"
#include "db/expressions.h"
#include "db/sqlite_files.h"
#include "model/clients/emails_of.h"
#include "model/inbounds/repairs.h"
#include "store/directory/commit.h"
#include "store/directory/rows.h"
#include "store/inbounds/legacy.h"
#include "store/inbounds/rows.h"
#include "store/inbounds/tags.h"
#include "store/schema/tables.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

// The protocols whose clients were in the directory before those of the others.
const std::vector<std::string> oldestProtocols{"vmess", "vless", "trojan", "shadowsocks", "hysteria"};

Result<void> repairShareAddresses(store::Write& write) {
  for (const auto& [id, strategy, address] : TRY(store::GetInboundShareAddresses(write))) {
    Inbound inbound{.ShareAddrStrategy = strategy, .ShareAddr = address};
    if (!NormalizeInboundShareAddressStrict(inbound)) {
      inbound.ShareAddrStrategy = "node";
      inbound.ShareAddr.clear();
    }
    if (inbound.ShareAddrStrategy != strategy || inbound.ShareAddr != address)
      TRY(store::SetInboundShareAddress(write, {id, inbound.ShareAddrStrategy, inbound.ShareAddr}));
  }
  return {};
}

// Converts a Telegram id that was stored as text, such as "123 456", to a number.
void repairTgId(json::value& tgId) {
  if (!tgId.is_string()) return;
  std::string digits(tgId.get_string());
  std::erase(digits, ' ');
  if (const auto number = ParseInteger(digits)) tgId = *number;
}

// Leaves its date as it is: the clients of a restored backup are as old as that.
bool repairClient(json::object& client, UnixMs now) {
  const json::object before = client;
  client.emplace("email", "");
  if (json::value* tgId = client.if_contains("tgId")) repairTgId(*tgId);
  if (FindText(client, "flow") == "xtls-rprx-direct") client["flow"] = "";
  client.emplace("created_at", now);
  return client != before;
}

// Creates the missing traffic rows, directory rows and attachments of an inbound's clients.
Result<void> enterClients(store::Write& write, store::ClientTables& tables, std::int64_t inboundId,
                          const SettingsDocument& settings) {
  std::vector<Client> clients = TRY(settings.Clients());
  const auto known = TRY(store::EmailsWithTrafficRow(write, EmailsOf(clients)));
  std::erase_if(clients, [&](const Client& client) { return known.contains(client.Email); });
  TRY(store::AddClientStats(write, inboundId, clients));
  return tables.SyncInbound(write, inboundId, settings);
}

Result<void> repairClients(store::Write& write, store::ClientTables& tables, const Inbound& inbound) {
  SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
  if (const json::value* clients = FindMember(settings.Root(), "clients"); clients && clients->is_null())
    settings.Edit()["clients"] = json::array();
  settings.ChangeClients([&](json::object& client) { return repairClient(client, write.Now / 1000 * 1000); });
  if (inbound.Protocol == "vless" && settings.HasClients()) DropUnusedVisionSeed(settings);
  TRY(store::SetInboundSettings(write, inbound.Id, settings.Text()));
  return enterClients(write, tables, inbound.Id, settings);
}

Result<void> enterClientsOfOtherProtocols(store::Write& write, store::ClientTables& tables) {
  for (const Inbound& inbound : TRY(store::GetInboundsExceptProtocols(write, oldestProtocols))) {
    const auto settings = SettingsDocument::Parse(inbound.Settings.Text);
    if (!settings || !settings->HasClients()) continue;
    const auto entered =
        db::Savepoint(write, [&] { return enterClients(write, tables, inbound.Id, *settings); });
    logger::WarnIfFailed(entered, "MigrationRequirements: clients of inbound {} ({}) are left out",
                         inbound.Id, inbound.Tag);
  }
  return {};
}

Result<void> repairAllClients(store::Write& write, store::ClientTables& tables) {
  const bool hadDirectory = TRY(store::HasClientRecords(write));
  for (const Inbound& inbound : TRY(store::GetInboundsOfProtocols(write, oldestProtocols)))
    TRY(Wrap(repairClients(write, tables, inbound), "inbound {} ({})", inbound.Id, inbound.Tag));
  return hadDirectory ? Result<void>() : enterClientsOfOtherProtocols(write, tables);
}

// Converts the legacy list "domains" of the TLS settings to external proxies. Returns whether there was one.
bool moveDomains(json::object& stream, std::int64_t port) {
  json::object* tls = FindText(stream, "security") == "tls" ? FindObject(stream, "tlsSettings") : nullptr;
  json::object* settings = tls ? FindObject(*tls, "settings") : nullptr;
  json::value* domains = settings ? settings->if_contains("domains") : nullptr;
  if (!domains || domains->is_null()) return false;
  for (json::value& entry : Elements(*settings, "domains")) {
    if (!entry.is_object()) continue;
    json::object& proxy = entry.get_object();
    proxy["forceTls"] = "same";
    proxy["port"] = port;
    proxy["dest"] = json::value(FindText(proxy, "domain"));
    proxy.erase("domain");
  }
  json::value moved = std::move(*domains);
  settings->erase("domains");
  stream["externalProxy"] = std::move(moved);
  return true;
}

Result<bool> moveAllDomains(store::Write& write) {
  bool found = false;
  for (const auto& [id, port, text] : TRY(store::GetStreamsWithDomains(write))) {
    auto stream = ParseJsonObject(text);
    if (!stream || !moveDomains(*stream, port)) continue;
    found = true;
    TRY(store::SetInboundStreamSettings(write, id, WrittenJson(*stream)));
  }
  return found;
}

// What names an inbound by its tag follows it.
Result<void> shortenTags(store::Write& write, const store::Settings& settings) {
  constexpr std::string_view prefix = "0.0.0.0:";
  const auto rows = TRY(store::GetInboundTagsById(write));
  std::unordered_set<std::string> taken;
  for (const auto& [id, tag] : rows) taken.insert(tag);
  for (auto [id, tag] : rows) {
    const std::size_t place = tag.find(prefix);
    if (place == std::string::npos) continue;
    const std::string before = tag;
    tag.erase(place, prefix.size());
    if (!taken.insert(tag).second) continue;
    TRY(store::SetInboundTag(write, id, tag));
    TRY(store::RenameManagedTag(write, before, tag));
    TRY(core::PropagateInboundTagRename(write, settings, before, tag));
  }
  return {};
}

Result<void> migrationRequirements(store::Write& write, store::ClientTables& tables,
                                   const store::Settings& settings) {
  TRY(store::DropRetiredColumns(write));
  TRY(repairShareAddresses(write));
  TRY(repairAllClients(write, tables));
  return TRY(moveAllDomains(write)) ? shortenTags(write, settings) : Result<void>();
}

Result<void> removeOrphanedTraffics(store::Write& write) {
  const std::int64_t removed = TRY(store::DelOrphanedClientStats(write));
  if (removed > 0)
    logger::Info("MigrationRemoveOrphanedTraffics: removed {} orphaned client_traffics row(s)", removed);
  return {};
}

Result<bool> restoreVisionFlow(store::Write& write, store::ClientTables& tables, Inbound& inbound) {
  SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
  if (!store::RestoreVisionFlowForEligibleInbound(write, inbound, settings)) return false;
  TRY(store::CommitInboundClientSettings(write, inbound, settings));
  TRY(tables.SyncInbound(write, inbound.Id, settings));
  return true;
}

void restoreVisionFlows(db::Database& database, store::Writer& writer, store::ClientTables& tables) {
  auto inbounds = store::GetInboundsAllowingFlow(database);
  if (logger::WarnIfFailed(inbounds, "MigrationRestoreVisionFlow: load inbounds failed")) return;
  for (Inbound& inbound : *inbounds) {
    const auto restored =
        writer.Run([&](store::Write& write) { return restoreVisionFlow(write, tables, inbound); });
    if (logger::WarnIfFailed(restored, "MigrationRestoreVisionFlow: update inbound {} failed", inbound.Id))
      continue;
    if (*restored)
      logger::Info("MigrationRestoreVisionFlow: restored XTLS Vision flow on inbound {}", inbound.Id);
  }
}

}  // namespace

Result<void> MigrateDB(db::Database& database, store::Writer& writer, store::ClientTables& tables,
                       const store::Settings& settings) {
  const auto migrated =
      writer.Run([&](store::Write& write) { return migrationRequirements(write, tables, settings); });
  if (!migrated) logger::Error("MigrationRequirements failed: {}", migrated.error().Text);
  else logger::WarnIfFailed(db::Vacuum(database), "VACUUM failed");
  logger::WarnIfFailed(writer.Run(removeOrphanedTraffics), "MigrationRemoveOrphanedTraffics failed");
  restoreVisionFlows(database, writer, tables);
  return migrated;
}

}  // namespace changes
