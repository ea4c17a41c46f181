#include "store/schema/migrations.h"

#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/certificates.h"
#include "model/inbounds/hosts.h"
#include "model/inbounds/settings.h"
#include "model/panel/rows.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tuic.h"
#include "model/stream/checks.h"
#include "model/stream/client_tls.h"
#include "model/stream/client_values.h"
#include "model/traffic/client.h"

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

// Tells who was last changed before his time was up, so the charge didn't switch him off then. It notes whole
// seconds.
constexpr const char* wasOffBefore =
    "email IN (SELECT email FROM clients WHERE updated_at > 0 AND updated_at < expiry_time - 999)";

// The release of 2026-12-28 leaves no reason when the charge switches somebody off, and goes by none that a
// later one left: whoever has one and is on, or could be, was prolonged meanwhile. Whoever was switched off
// by hand was so before his time was up.
Result<void> nameEnds(db::Handle& transaction) {
  constexpr const char* spent = "total > 0 AND up >= total - down";
  constexpr const char* spentAnywhere =
      "total > 0 AND (up >= total - down OR EXISTS (SELECT 1 FROM client_global_traffics AS told WHERE "
      "told.email = client_traffics.email AND told.up >= client_traffics.total - told.down))";
  constexpr const char* expired = "expiry_time > 0 AND expiry_time <= ?";
  for (const auto& [table, isSpent, isExempt] :
       {std::tuple("client_traffics", spentAnywhere, wasOffBefore), {"inbounds", spent, "FALSE"}}) {
    TRY(transaction.Execute(
        fmt::format("UPDATE {} SET ended_by = '' WHERE {} AND (enable OR NOT (({}) OR ({})))", table,
                    EndedByLimits, isSpent, expired),
        SystemClock()));
    TRY(transaction.Execute(
        fmt::format("UPDATE {} SET ended_by = CASE WHEN {} THEN '{}' ELSE '{}' END WHERE NOT enable AND "
                    "ended_by = '' AND (({}) OR ({} AND NOT {}))",
                    table, isSpent, EndedByQuota, EndedByExpiry, isSpent, expired, isExempt),
        SystemClock()));
  }
  // They also forgot to switch some of them on in one place, when their limits allowed it again.
  return transaction.Execute(
      fmt::format("UPDATE client_traffics SET ended_by = '{}' WHERE NOT enable AND ended_by = '' "
                  "AND email IN (SELECT email FROM clients WHERE enable)",
                  EndedByQuota));
}

// When the release of 2026-12-29 updated its predecessor's data, it took whoever was off and over his time
// for ended by the charge. Who was last changed before that release was so by its predecessor.
Result<void> keepOffByHand(db::Handle& transaction) {
  constexpr UnixMs released = 1798552716000;
  return transaction.Execute(
      fmt::format("UPDATE client_traffics SET ended_by = '' WHERE NOT enable AND ended_by = '{}' AND {} AND "
                  "email IN (SELECT email FROM clients WHERE updated_at < ?)",
                  EndedByExpiry, wasOffBefore),
      released);
}

// Whoever was off without a reason was switched off by an operator, unless a master had pushed that.
Result<void> noteSwitchedOff(db::Handle& transaction) {
  return transaction.Execute(
      "UPDATE client_traffics SET switched_off = ? WHERE NOT enable AND ended_by = '' AND email NOT IN "
      "(SELECT email FROM client_global_traffics)",
      true);
}

// The setting "secret" signed the logins. Every backup up to then holds it, so the panel has another one, in
// a file.
Result<void> dropLoginKey(db::Handle& transaction) {
  if (TRY(transaction.Execute("DELETE FROM settings WHERE key = 'secret'")))
    logger::Notice("everybody has to log in once more, as earlier backups could stand in for a login");
  return {};
}

// Neither release followed what nodes had changed of these fields, and the next push would take it back. A
// node that doesn't know a field has its default.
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

// Earlier versions told apps the hash of an inbound's certificate at each of its hosts, or that of the
// inbound before it. Now a host of which a CDN may be in charge has to pin it.
Result<void> pinCertificates(db::Handle& transaction) {
  const auto inbounds = TRY((transaction.Query<std::int64_t, std::string, std::string>(
      "SELECT id, stream_settings, COALESCE((SELECT front.stream_settings FROM inbound_fallbacks "
      "JOIN inbounds AS front ON front.id = master_id WHERE child_id = inbounds.id AND "
      "(inbounds.listen LIKE '127.%' OR inbounds.listen LIKE '@%') ORDER BY sort_order LIMIT 1), "
      "stream_settings) FROM inbounds")));
  for (const auto& [id, own, met] : inbounds) {
    const json::value stream = ParseJson(met).value_or(json::value());
    if (FindText(stream, "security") != "tls") continue;
    if (!IsHttp(FindText(ParseJson(own).value_or(json::value()), "network"))) continue;
    const std::vector<std::string> pins = TlsOfInbound("tls", stream, RealityNames::First).Pins;
    if (pins.empty()) continue;
    for (Host& host : TRY(db::Find<Host>(transaction, "WHERE inbound_id = ? AND address <> ''", id))) {
      if (!host.PinnedPeerCertSha256.empty() || !host.VerifyPeerCertByName.empty()) continue;
      host.PinnedPeerCertSha256 = pins;
      TRY(db::Save(transaction, host));
    }
  }
  return {};
}

// Earlier versions looked at the certificate of a TUIC server whenever they told apps of it. Nodes of such a
// version don't report theirs.
Result<void> noteTuicCertificates(db::Handle& transaction) {
  net::ServedCertificates certificates(SystemClock);
  for (Inbound& inbound : TRY(db::Find<Inbound>(transaction, "WHERE protocol = 'tuic'"))) {
    const auto server = TuicServerOf(SettingsWithoutClients(inbound.Settings.Text));
    if (!server || (inbound.NodeID && !server->Certificate.contains('\n'))) continue;  // a file over there
    auto shown = certificates.Find(server->Certificate);
    if (!shown) continue;
    SetCertificates(inbound, {*std::move(shown)}, SystemClock());
    TRY(transaction.Execute("UPDATE inbounds SET certificates = ? WHERE id = ?", inbound.Certificates.Text,
                            inbound.Id));
  }
  return {};
}

// Whoever was told of what is usual is told of what has become usual.
Result<void> extendAlerts(db::Handle& transaction) {
  constexpr const char* before = "login.attempt,cpu.high,xray.crash,node.down";
  return transaction.Execute(
      "UPDATE settings SET value = value || ',client.disturbs' WHERE key LIKE '%EnabledEvents' AND value = ?",
      std::string(before));
}

// Attachments were also written anew without a move, as by an import. So nobody counts as moved before.
Result<void> forgetMoves(db::Handle& transaction) {
  return transaction.Execute(
      "UPDATE client_inbounds SET created_at = "
      "COALESCE((SELECT created_at FROM clients WHERE id = client_id), 0)");
}

constexpr Migration migrations[] = {
    {"Shadowsocks2022ServerKeys", renewShadowsocks2022Keys, ""},
    {"UsualStreamNames", normalizeStreams, ""},
    {"TrimmedGroupNames", trimGroups, ""},
    {"ReasonsOfEnds", nameEnds, "2026-12-28"},
    {"OffByHand", keepOffByHand, "2026-12-29"},
    {"NoLoginKey", dropLoginKey, "2026-12-28"},
    {"FieldsOfNodes", takeFieldsOfNodes, "2026-12-29"},
    {"PinsOfHosts", pinCertificates, "2026-12-28"},
    {"CertificatesOfTuic", noteTuicCertificates, "2026-12-29"},
    {"AlertsOfDisturbances", extendAlerts, "2026-12-29"},
    {"SwitchedOff", noteSwitchedOff, "2026-12-30"},
    {"NoMoves", forgetMoves, "2027-01-01"},
};

// What a version leaves in history_of_seeders, in place of all others' marks: the mark of the version before,
// which would otherwise repeat its migrations if an operator goes back to it, and its own. After a release,
// the next version needs another one, and ReleaseBehind a line for this one.
const std::vector<std::string> ownMarks = {"NoMoves", "SwitchedOff"};

Result<std::vector<std::string>> marksIn(db::Handle& handle) {
  return handle.Query<std::string>("SELECT seeder_name FROM history_of_seeders ORDER BY seeder_name");
}

}  // namespace

std::span<const Migration> Migrations() { return migrations; }

Result<std::string> ReleaseBehind(db::Handle& handle) {
  const std::vector<std::string> marks = TRY(marksIn(handle));
  const auto has = [&](const char* mark) { return std::ranges::count(marks, mark) > 0; };
  // The release of 2026-12-28 removes no later mark, but stores a key for the logins, as those before it did.
  const auto loginKeys = TRY(handle.Query<int>("SELECT 1 FROM settings WHERE key = 'secret'"));
  if (marks.empty() || !loginKeys.empty()) return has("TrimmedGroupNames") ? "2026-12-28" : "";
  if (has("NoLoginKey")) return "2026-12-29";
  if (!has("AlertsOfDisturbances")) return "later";
  return has("SwitchedOff") ? "2027-01-01" : "2026-12-30";
}

Result<void> RunMigrations(db::Database& database, std::span<const Migration> migrations) {
  // Even a write that changes nothing would keep the panel from starting on a full disk.
  if (TRY(marksIn(database)) == ownMarks) return {};
  return database.Transaction([&](db::Handle& transaction) -> Result<void> {
    const std::string release = TRY(ReleaseBehind(transaction));
    for (const Migration& migration : migrations)
      if (release <= migration.LastRelease)
        TRY(Wrap(migration.Body(transaction), "data migration {}", migration.Name));
    return MarkAsMigrated(transaction);
  });
}

Result<void> MarkAsMigrated(db::Handle& handle) {
  TRY(handle.Execute("DELETE FROM history_of_seeders"));
  for (const std::string& mark : ownMarks) TRY(db::Insert(handle, HistoryOfSeeders{.SeederName = mark}));
  return {};
}

}  // namespace store
