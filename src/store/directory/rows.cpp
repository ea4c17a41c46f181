#include "store/directory/rows.h"

#include "base/text/text.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/emails.h"
#include "model/inbounds/document.h"

namespace store {
namespace {

// Returns the longest part of the text that no JSON serializer escapes, to search stored JSON for.
std::string longestPlainPart(std::string_view text) {
  std::string longest;
  std::string part;
  for (const char c : text) {
    const bool isPlain = std::isalnum(static_cast<unsigned char>(c)) || std::string_view("@._-").contains(c);
    part = isPlain ? part + c : "";
    if (part.size() > longest.size()) longest = part;
  }
  return longest;
}

}  // namespace

Result<ClientRecord> GetRecordByEmail(db::Handle& handle, const std::string& email) {
  return db::First<ClientRecord>(handle, "WHERE email = ?", email);
}

Result<ClientRecord> GetRecordByID(db::Handle& handle, std::int64_t id) {
  return db::First<ClientRecord>(handle, "WHERE id = ?", id);
}

Result<std::vector<ClientRecord>> GetRecordsBySubID(db::Handle& handle, const std::string& subId) {
  if (subId.empty()) return Fail("sub_id must not be empty");
  return db::Find<ClientRecord>(handle, "WHERE sub_id = ? ORDER BY id", subId);
}

Result<std::vector<ClientRecord>> GetRecordsByTgID(db::Handle& handle, std::int64_t tgId) {
  if (tgId <= 0) return Fail("tg_id must be a positive integer");
  return db::Find<ClientRecord>(handle, "WHERE tg_id = ? ORDER BY id", tgId);
}

Result<std::vector<ClientRecord>> GetRecordsOfAccounts(db::Handle& handle,
                                                       const std::vector<std::int64_t>& tgIds) {
  if (tgIds.empty()) return {};
  return db::Find<ClientRecord>(handle, "WHERE " + db::InNumbers(handle, "tg_id"), db::List(tgIds));
}

Result<std::unordered_map<std::string, ClientRecord>> ClientRecordsByEmail(
    db::Handle& handle, const std::vector<std::string>& emails) {
  std::unordered_map<std::string, ClientRecord> records;
  if (emails.empty()) return records;
  for (ClientRecord& record :
       TRY(db::Find<ClientRecord>(handle, "WHERE " + db::In(handle, "email"), db::List(emails)))) {
    std::string email = record.Email;
    records.emplace(std::move(email), std::move(record));
  }
  return records;
}

Result<std::unordered_map<std::int64_t, std::string>> ClientEmailsByID(db::Handle& handle,
                                                                       const std::vector<std::int64_t>& ids) {
  return handle.QueryAs<std::unordered_map<std::int64_t, std::string>>(
      "SELECT id, email FROM clients WHERE " + db::InNumbers(handle, "id"), db::List(ids));
}

Result<bool> HasClientRecords(db::Handle& handle) {
  return !TRY(handle.Query<std::int64_t>("SELECT id FROM clients LIMIT 1")).empty();
}

Result<void> InsertClientRecord(Write& write, const ClientRecord& record) {
  return db::Insert(write, record);
}

Result<void> SaveClientRecord(Write& write, const ClientRecord& record) { return db::Save(write, record); }

Result<void> DeleteLostDevices(Write& write, const std::vector<std::string>& subIds) {
  if (subIds.empty()) return {};
  return db::Send(write,
                  "DELETE FROM client_hwids WHERE " + db::In(write, "sub_id") +
                      " AND NOT EXISTS (SELECT 1 FROM clients WHERE clients.sub_id = client_hwids.sub_id)",
                  db::List(subIds));
}

Result<void> StoreEmptiedValues(Write& write, const Client& client) {
  const ClientRecord row = ToRecord(client);
  TRY(db::Send(write,
               "UPDATE clients SET security = ?, reverse = ?, ad_tag = ?, group_name = ? WHERE email = ?",
               row.Security, row.Reverse.Text, row.AdTag, row.Group, row.Email));
  if (const HostRuleIds ids = EffectiveClientHostRuleIds(client))
    TRY(db::Send(write, "UPDATE clients SET client_host_rule_ids = ? WHERE email = ?",
                 EncodeClientHostRuleIds(ids), row.Email));
  return {};
}

Result<std::vector<std::int64_t>> GetInboundIdsForRecord(db::Handle& handle, std::int64_t clientId) {
  return handle.Query<std::int64_t>(
      "SELECT inbound_id FROM client_inbounds WHERE client_id = ? ORDER BY inbound_id", clientId);
}

Result<std::unordered_map<std::int64_t, std::vector<std::int64_t>>> GetInboundIdsForRecords(
    db::Handle& handle, const std::vector<std::int64_t>& clientIds) {
  std::unordered_map<std::int64_t, std::vector<std::int64_t>> inbounds;
  for (const auto& [client, inbound] : TRY((handle.Query<std::int64_t, std::int64_t>(
           "SELECT client_id, inbound_id FROM client_inbounds WHERE " + db::InNumbers(handle, "client_id") +
               " ORDER BY inbound_id",
           db::List(clientIds)))))
    inbounds[client].push_back(inbound);
  return inbounds;
}

Result<std::vector<std::string>> AttachedEmails(db::Handle& handle, std::int64_t inboundId) {
  return handle.Query<std::string>(
      "SELECT email FROM client_inbounds JOIN clients ON clients.id = client_id WHERE inbound_id = ? "
      "ORDER BY client_id",
      inboundId);
}

Result<std::vector<std::int64_t>> FindInboundIdsByClientEmail(db::Handle& handle, const std::string& email) {
  std::vector<std::int64_t> ids;
  for (auto& [id, text] : TRY((handle.Query<std::int64_t, std::string>(
           "SELECT id, settings FROM inbounds WHERE " + db::Contains(handle, "settings") + " ORDER BY id",
           longestPlainPart(email))))) {
    const auto settings = SettingsDocument::Parse(std::move(text));
    if (settings && settings->FindClient(email)) ids.push_back(id);
  }
  return ids;
}

Result<std::string> EffectiveFlow(db::Handle& handle, std::int64_t clientId) {
  const auto flows = TRY(handle.Query<std::string>(
      "SELECT flow_override FROM client_inbounds WHERE client_id = ? AND flow_override <> '' "
      "ORDER BY inbound_id LIMIT 1",
      clientId));
  return flows.empty() ? "" : flows[0];
}

Result<std::unordered_map<std::string, std::string>> EffectiveFlowsByEmails(
    db::Handle& handle, const std::vector<std::string>& emails) {
  using Flows = std::unordered_map<std::string, std::string>;
  if (emails.empty()) return Flows();
  return handle.QueryAs<Flows>(
      "SELECT email, flow_override FROM client_inbounds JOIN clients ON clients.id = client_id WHERE "
      "flow_override <> '' AND " +
          db::In(handle, "email") + " ORDER BY inbound_id",
      db::List(emails));
}

Result<std::map<std::int64_t, std::string>> TunnelAllowedIPsByInbound(
    db::Handle& handle, const std::string& email, const std::vector<std::int64_t>& inboundIds) {
  std::map<std::int64_t, std::string> addresses;
  for (auto& [id, text] : TRY((handle.Query<std::int64_t, std::string>(
           "SELECT id, settings FROM inbounds WHERE protocol IN ('wireguard', 'amneziawg') AND " +
               db::InNumbers(handle, "id"),
           db::List(inboundIds)))))
    for (const Client& client : TRY(ParseInboundSettingsClients(text)))
      if (SamePerson(client.Email, email)) {
        addresses[id] = Join(client.AllowedIPs, ",");
        break;
      }
  return addresses;
}

}  // namespace store
