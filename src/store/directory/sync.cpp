#include "store/directory/sync.h"

#include <unordered_set>

#include "base/text.h"
#include "base/uuid.h"
#include "db/expressions.h"
#include "db/record.h"
#include "db/send.h"
#include "model/clients/rows.h"
#include "model/clients/rules.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/rows.h"

namespace store {
namespace {

using Ids = std::unordered_set<std::int64_t>;

constexpr const char* sharedUuid = "TUIC: duplicate client UUID within inbound";

Result<void> validateTuicIdentities(const SettingsDocument& settings) {
  std::unordered_map<std::string, std::string_view> emails;  // by UUID
  for (const json::value& client : settings.Entries()) {
    std::string_view text = FindText(client, "uuid");  // the server prefers it
    if (text.empty()) text = FindText(client, "id");
    if (text.empty()) continue;
    auto uuid = ParseUuid(text);
    if (!uuid) return Fail("TUIC: invalid client UUID");
    const auto [entry, isFirst] = emails.try_emplace(*std::move(uuid), EmailOf(client));
    if (!isFirst && entry->second != EmailOf(client)) return Fail("{}", sharedUuid);
  }
  return {};
}

// One synchronization of an inbound's entries with the directory.
class Sync {
 public:
  Sync(Write& write, std::int64_t inboundId, const SettingsDocument& settings)
      : write_(write), inboundId_(inboundId), settings_(settings) {}

  // Returns the emails of the clients that it created. If `removed` is null, `clients` is complete and all
  // other clients are detached.
  Result<std::vector<std::string>> Run(std::vector<Client> clients, const std::vector<std::string>* removed);

 private:
  Result<void> readInbound();
  Result<void> readOtherInbounds();
  ClientRecord merge(const ClientRecord& stored, const Client& client) const;
  Result<std::vector<std::string>> writeRows(const std::vector<Client>& clients);
  std::vector<ClientInbound> wantedLinks(const std::vector<Client>& clients) const;
  Result<std::vector<ClientInbound>> readLinks(const Ids* clients);  // null: all of the inbound's
  Result<std::vector<std::int64_t>> writeLinks(std::vector<ClientInbound> wanted,
                                               const std::vector<std::string>* removed);
  Result<void> settleFlows(const std::vector<std::int64_t>& clientIds);

  Write& write_;
  const std::int64_t inboundId_;
  const SettingsDocument& settings_;

  std::string protocol_;
  bool hasOwnKeys_ = false;  // Shadowsocks 2022: its keys must not replace the password used elsewhere
  std::unordered_map<std::string, ClientRecord> rows_;  // by email
  Ids onLowerTunnel_;  // a client's first tunnel inbound owns its keys and addresses
  Ids onOtherInbounds_;
  bool hasNewIdentities_ = false;  // on some inbound
};

Result<void> Sync::readInbound() {
  const auto protocols =
      TRY(write_.Query<std::string>("SELECT protocol FROM inbounds WHERE id = ?", inboundId_));
  if (protocols.empty()) return FailAs(db::NotFound, "record not found");
  protocol_ = protocols[0];
  hasOwnKeys_ = protocol_ == "shadowsocks" && Shadowsocks2022KeyBytes(FindText(settings_.Root(), "method"));
  return {};
}

Result<void> Sync::readOtherInbounds() {
  std::vector<std::int64_t> ids;
  for (const auto& [email, row] : rows_) ids.push_back(row.Id);
  const auto read = [&](const std::string& rest, Ids& clients) -> Result<void> {
    const auto found =
        TRY(write_.Query<std::int64_t>("SELECT DISTINCT link.client_id FROM client_inbounds link " + rest +
                                           " AND " + db::InNumbers(write_, "link.client_id"),
                                       inboundId_, db::List(ids)));
    clients.insert(found.begin(), found.end());
    return {};
  };
  if (IsTunnelProtocol(protocol_) && !ids.empty())
    TRY(
        read("JOIN inbounds ON inbounds.id = link.inbound_id WHERE link.inbound_id < ? AND "
             "inbounds.protocol IN ('wireguard', 'amneziawg')",
             onLowerTunnel_));
  if (hasOwnKeys_ && !ids.empty()) TRY(read("WHERE link.inbound_id <> ?", onOtherInbounds_));
  return {};
}

ClientRecord Sync::merge(const ClientRecord& stored, const Client& client) const {
  ClientRecord row = stored;
  ApplyClientRecordMerge(row, ToRecord(client));
  row.Flow = stored.Flow;  // settleFlows derives it from all attachments
  row.SyncOrphanedAt = 0;
  if (!IsTunnelProtocol(protocol_) || onLowerTunnel_.contains(stored.Id)) {
    row.PrivateKey = stored.PrivateKey;
    row.PublicKey = stored.PublicKey;
    row.AllowedIPs = stored.AllowedIPs;
    row.PreSharedKey = stored.PreSharedKey;
    row.KeepAliveWhole = stored.KeepAliveWhole;
    row.KeepAliveRange = stored.KeepAliveRange;
  }
  if (protocol_ == "amneziawg" && client.ForwardedPorts) row.ForwardedPorts = *client.ForwardedPorts;
  if (onOtherInbounds_.contains(stored.Id)) row.Password = stored.Password;
  return row;
}

// The upsert clause that overwrites every column but the id and the email.
const std::string& overwrite() {
  static const std::string clause = [] {
    std::string text = "ON CONFLICT(email) DO UPDATE SET ";
    for (const Field& field : std::span(db::TableOf<ClientRecord>().Columns).subspan(2))
      text += fmt::format("{0} = excluded.{0}, ", field.Column);
    return text.substr(0, text.size() - 2);
  }();
  return clause;
}

Result<std::vector<std::string>> Sync::writeRows(const std::vector<Client>& clients) {
  std::vector<std::string> created;
  std::vector<std::string> changed;  // in the order of the entries, which new ids follow
  for (const Client& client : clients) {
    const auto [entry, isNew] = rows_.try_emplace(client.Email);
    ClientRecord& row = entry->second;
    if (isNew) {
      row = ToRecord(client);
      row.ClientHostRuleIds = EffectiveClientHostRuleIds(client);
      if (row.CreatedAt <= 0) row.CreatedAt = write_.Now;
      if (row.UpdatedAt <= 0) row.UpdatedAt = write_.Now;
      created.push_back(client.Email);
    } else {
      ClientRecord merged = row.Id ? merge(row, client) : row;  // of two new duplicates the first wins
      if (merged == row) continue;
      hasNewIdentities_ |= merged.UUID != row.UUID;
      row = std::move(merged);
    }
    changed.push_back(client.Email);
  }
  std::vector<ClientRecord> written;
  std::unordered_set<std::string_view> seen;
  for (const std::string& email : changed)
    if (seen.insert(email).second) written.push_back(rows_[email]);
  hasNewIdentities_ |= !created.empty();
  TRY(db::InsertAll(write_, written, overwrite()));
  if (created.empty()) return created;
  for (const auto& [id, email] : TRY((write_.Query<std::int64_t, std::string>(
           "SELECT id, email FROM clients WHERE " + db::In(write_, "email"), db::List(created)))))
    rows_[email].Id = id;
  return created;
}

std::vector<ClientInbound> Sync::wantedLinks(const std::vector<Client>& clients) const {
  std::vector<ClientInbound> links;
  Ids seen;
  for (const Client& client : clients) {
    const std::int64_t id = rows_.at(client.Email).Id;
    if (seen.insert(id).second)
      links.push_back({id, inboundId_, client.Flow, hasOwnKeys_ ? client.Password : "", write_.Now});
  }
  return links;
}

Result<std::vector<ClientInbound>> Sync::readLinks(const Ids* clients) {
  if (!clients) return db::Find<ClientInbound>(write_, "WHERE inbound_id = ?", inboundId_);
  return db::Find<ClientInbound>(write_, "WHERE inbound_id = ? AND " + db::InNumbers(write_, "client_id"),
                                 inboundId_, db::List(std::vector(clients->begin(), clients->end())));
}

// Returns the ids of the clients whose attachment changed.
Result<std::vector<std::int64_t>> Sync::writeLinks(std::vector<ClientInbound> wanted,
                                                   const std::vector<std::string>* removed) {
  std::vector<std::int64_t> leaving;
  Ids staying;
  for (const ClientInbound& link : wanted) staying.insert(link.ClientId);
  std::unordered_map<std::int64_t, ClientInbound> stored;
  for (ClientInbound& link : TRY(readLinks(removed ? &staying : nullptr))) {
    if (!removed && !staying.contains(link.ClientId)) leaving.push_back(link.ClientId);
    stored[link.ClientId] = std::move(link);
  }
  if (removed && !removed->empty())
    for (const std::int64_t id : TRY(write_.Query<std::int64_t>(
             "SELECT id FROM clients WHERE " + db::In(write_, "email"), db::List(*removed))))
      if (!staying.contains(id)) leaving.push_back(id);
  std::erase_if(wanted, [&](const ClientInbound& link) {
    const auto old = stored.find(link.ClientId);
    return old != stored.end() && old->second.FlowOverride == link.FlowOverride &&
           old->second.PasswordOverride == link.PasswordOverride;
  });

  hasNewIdentities_ |= !wanted.empty();
  if (!leaving.empty())
    TRY(db::Send(write_,
                 "DELETE FROM client_inbounds WHERE inbound_id = ? AND " + db::InNumbers(write_, "client_id"),
                 inboundId_, db::List(leaving)));
  TRY(db::InsertAll(
      write_, wanted,
      "ON CONFLICT(client_id, inbound_id) DO UPDATE SET flow_override = excluded.flow_override, "
      "password_override = excluded.password_override"));
  for (const ClientInbound& link : wanted) leaving.push_back(link.ClientId);
  return leaving;
}

// A client's flow in the directory is that of its first inbound on which it has one.
Result<void> Sync::settleFlows(const std::vector<std::int64_t>& clientIds) {
  if (clientIds.empty()) return {};
  const std::string settled =
      "COALESCE((SELECT flow_override FROM client_inbounds WHERE client_id = clients.id AND "
      "flow_override <> '' ORDER BY inbound_id LIMIT 1), '')";
  return db::Send(write_,
                  "UPDATE clients SET flow = " + settled + " WHERE " + db::InNumbers(write_, "id") +
                      " AND EXISTS (SELECT 1 FROM client_inbounds WHERE client_id = clients.id) AND "
                      "COALESCE(flow, '') <> " +
                      settled,
                  db::List(clientIds));
}

Result<std::vector<std::string>> Sync::Run(std::vector<Client> clients,
                                           const std::vector<std::string>* removed) {
  for (const Client& client : clients) TRY(ValidateClientRenewal(client));
  TRY(readInbound());
  TRY(ValidateProtocolClients(protocol_, settings_, clients));
  for (Client& client : clients) client.Email = Trim(client.Email);
  std::erase_if(clients, [](const Client& client) { return client.Email.empty(); });

  std::vector<std::string> emails;
  for (const Client& client : clients) emails.push_back(client.Email);
  rows_ = TRY(ClientRecordsByEmail(write_, emails));
  TRY(readOtherInbounds());
  std::vector<std::string> created = TRY(writeRows(clients));
  TRY(settleFlows(TRY(writeLinks(wantedLinks(clients), removed))));
  if (hasNewIdentities_) TRY(CheckTuicIdentities(write_, inboundId_, emails));
  return created;
}

}  // namespace

Result<void> ClientTables::SyncInbound(Write& write, std::int64_t inboundId,
                                       const SettingsDocument& settings) {
  return sync(write, inboundId, settings, TRY(settings.Clients()), nullptr);
}

Result<void> ClientTables::ApplyInboundClientDelta(Write& write, std::int64_t inboundId,
                                                   const SettingsDocument& settings, const Delta& delta) {
  std::vector<Client> clients;
  for (const std::string& email : delta.Changed)
    if (const json::object* client = settings.FindClient(email))
      clients.push_back(TRY(FromJson<Client>(*client)));
  std::vector<std::string> removed;
  for (const std::string& email : delta.Removed) removed.push_back(Trim(email));
  return sync(write, inboundId, settings, std::move(clients), &removed);
}

Result<void> ClientTables::sync(Write& write, std::int64_t inboundId, const SettingsDocument& settings,
                                std::vector<Client> clients, const std::vector<std::string>* removed) {
  std::vector<std::string> created = TRY(Sync(write, inboundId, settings).Run(std::move(clients), removed));
  if (!created.empty())
    write.OnCommit([this, created = std::move(created)] { tombstones_.Withdraw(created); });
  return {};
}

void ApplyClientRecordMerge(ClientRecord& stored, const ClientRecord& incoming) {
  const auto take = [&](auto... members) { ((stored.*members = incoming.*members), ...); };
  using C = ClientRecord;
  take(&C::Flow, &C::PreSharedKey, &C::SubID, &C::LimitIP, &C::TotalGB, &C::ExpiryTime, &C::Enable, &C::TgID,
       &C::Comment, &C::Reset, &C::ResetDay, &C::ResetWeekday, &C::ResetMax);

  const auto takeGiven = [&](auto... members) {
    const auto takeOne = [&](auto member) {
      if (!(incoming.*member).empty()) stored.*member = incoming.*member;
    };
    (takeOne(members), ...);
  };
  takeGiven(&C::UUID, &C::Password, &C::Auth, &C::Secret, &C::AdTag, &C::Security, &C::PrivateKey,
            &C::PublicKey, &C::AllowedIPs, &C::Group, &C::TrafficReset);
  if (!incoming.Reverse.Text.empty()) take(&C::Reverse);
  if (!incoming.KeepAlive().Text.empty()) take(&C::KeepAliveWhole, &C::KeepAliveRange);
  if (incoming.TrafficResetDay > 0) take(&C::TrafficResetDay);
  if (incoming.ClientHostRuleIds)
    stored.ClientHostRuleIds = NormalizeClientHostRuleIds(incoming.ClientHostRuleIds);
  if (incoming.CreatedAt > 0 && (stored.CreatedAt == 0 || stored.CreatedAt > incoming.CreatedAt))
    take(&C::CreatedAt);
  stored.UpdatedAt = std::max(stored.UpdatedAt, incoming.UpdatedAt);
}

Result<void> ValidateProtocolClients(std::string_view protocol, const SettingsDocument& settings,
                                     const std::vector<Client>& changed) {
  if (protocol == "tuic") return validateTuicIdentities(settings);
  if (protocol != "masque") return {};
  for (const Client& client : changed)
    if (client.Email.contains(':'))
      return Fail("MASQUE: client email {} cannot contain \":\"", Quoted(client.Email));
  return {};
}

Result<void> CheckTuicIdentities(db::Handle& handle, std::int64_t inboundId,
                                 const std::vector<std::string>& emails) {
  const auto tuic = TRY(handle.Query<std::int64_t>("SELECT id FROM inbounds WHERE protocol = 'tuic'"));
  if (tuic.empty()) return {};
  const auto shared = TRY(handle.Query<std::int64_t>(
      "SELECT link.inbound_id FROM client_inbounds link JOIN clients ON clients.id = link.client_id WHERE " +
          db::InNumbers(handle, "link.inbound_id") +
          " AND clients.uuid <> '' AND (link.inbound_id = ? OR link.inbound_id IN "
          "(SELECT inbound_id FROM client_inbounds JOIN clients ON clients.id = client_id WHERE " +
          db::In(handle, "clients.email") +
          ")) GROUP BY link.inbound_id, LOWER(clients.uuid) HAVING COUNT(*) > 1",
      db::List(tuic), inboundId, db::List(emails)));
  if (!shared.empty()) return Fail("{}", sharedUuid);
  return {};
}

}  // namespace store
