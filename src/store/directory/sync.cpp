#include "store/directory/sync.h"

#include <unordered_set>

#include "base/encoding/uuid.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/clients/rows.h"
#include "model/clients/rules.h"
#include "model/clients/shared.h"
#include "model/protocols/credentials.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/rows.h"
#include "store/directory/together.h"
#include "store/inbounds/earlier.h"

namespace store {
namespace {

using Ids = std::unordered_set<std::int64_t>;
using Emails = std::vector<std::string>;

constexpr const char* sharedUuid = "TUIC: duplicate client UUID within inbound";

Result<void> validateTuicIdentities(const SettingsDocument& settings) {
  std::unordered_map<std::string, std::string_view> emails;  // by UUID
  for (const json::value& client : settings.Entries()) {
    std::string_view text = FindText(client, "uuid");  // the server prefers it
    if (text.empty()) text = FindText(client, "id");
    if (text.empty()) continue;
    auto uuid = ParseUuid(text);
    if (!uuid) return FailAt({"id", "format"}, "TUIC: invalid client UUID");
    const auto [entry, isFirst] = emails.try_emplace(*std::move(uuid), EmailOf(client));
    if (!isFirst && entry->second != EmailOf(client)) return FailAt({"id", "taken"}, "{}", sharedUuid);
  }
  return {};
}

// Checks the identities that the protocol requires: TUIC entries need valid, distinct UUIDs, and MASQUE
// emails must not contain a colon. `changed` holds the entries of `settings` that are about to be stored.
Result<void> validateProtocolClients(std::string_view protocol, const SettingsDocument& settings,
                                     const std::vector<Client>& changed) {
  if (protocol == "tuic") return validateTuicIdentities(settings);
  if (protocol != "masque") return {};
  for (const Client& client : changed)
    if (client.Email.contains(':'))
      return FailAt({"email", "format"}, "MASQUE: client email {} cannot contain \":\"",
                    Quoted(client.Email));
  return {};
}

// Fails if two clients of a TUIC inbound have the same UUID in the directory. A client has one UUID for all
// its inbounds, so this checks the given inbound and every TUIC inbound of the clients in `emails`.
Result<void> checkTuicIdentities(db::Handle& handle, std::int64_t inboundId,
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
  if (!shared.empty()) return FailAt({"id", "taken"}, "{}", sharedUuid);
  return {};
}

// Merges the record made from an entry into the client's stored row. Limits and state are always copied;
// credentials, group and reset policy only if `incoming` has them.
void applyClientRecordMerge(ClientRecord& stored, const ClientRecord& incoming) {
  const ClientRecord old = std::exchange(stored, incoming);
  const auto keep = [&](auto... members) { ((stored.*members = old.*members), ...); };
  const auto keepUnlessGiven = [&](auto... members) {
    const auto keepOne = [&](auto member) {
      if ((incoming.*member).empty()) keep(member);
    };
    (keepOne(members), ...);
  };
  using C = ClientRecord;
  keep(&C::Id, &C::Email, &C::LimitHwid, &C::ForwardedPorts);
  keep(&C::Flow);  // settleFlows derives it from all attachments
  for (const SharedCredential& credential : SharedCredentials) keepUnlessGiven(credential.Stored);
  keepUnlessGiven(&C::AdTag, &C::Security, &C::PrivateKey, &C::PublicKey, &C::AllowedIPs, &C::Group,
                  &C::TrafficReset);
  if (incoming.Reverse.Text.empty()) keep(&C::Reverse);
  if (incoming.KeepAlive().Text.empty()) keep(&C::KeepAliveWhole, &C::KeepAliveRange);
  if (incoming.TrafficResetDay <= 0) keep(&C::TrafficResetDay);
  if (!incoming.ClientHostRuleIds) keep(&C::ClientHostRuleIds);
  stored.ClientHostRuleIds = NormalizeClientHostRuleIds(stored.ClientHostRuleIds);
  const bool isOlder = incoming.CreatedAt > 0 && (!old.CreatedAt || incoming.CreatedAt < old.CreatedAt);
  if (!isOlder) keep(&C::CreatedAt);
  ValueDates dates = DatesOf(old);
  dates.TakeLater(DatesOf(incoming));
  dates.Drop(JoinedKey);  // each inbound has its own
  SetDates(stored, dates);
}

// An entry may be older than the row, as when a node has told of a client on another of his inbounds.
Client withLaterValues(const Client& client, const ClientRecord& row) {
  const ValueDates stored = DatesOf(row), given = DatesOf(client);
  if (!stored.AreSingle() || !stored.HasLater(given)) return client;
  ValueKeys later;
  for (const Field& field : Client::Fields())
    if (KindOfValue(field.Json) == ClientValue::Shared && stored.Of(field.Json) > given.Of(field.Json))
      later.emplace_back(field.Json);
  return WithValues(client, ToClient(row), later);
}

Result<std::vector<Client>> changedClients(const SettingsDocument& settings,
                                           const ClientTables::Delta& delta) {
  std::vector<Client> clients;
  for (const std::string& email : delta.Changed)
    if (const json::object* client = settings.FindClient(email))
      clients.push_back(TRY(FromJson<Client>(*client)));
  return clients;
}

Emails trimmed(const Emails& emails) {
  Emails bare;
  for (const std::string& email : emails) bare.push_back(Trim(email));
  return bare;
}

Result<std::unordered_map<std::string, std::int64_t>> idsOf(db::Handle& handle, const Emails& emails) {
  using ByEmail = std::unordered_map<std::string, std::int64_t>;
  if (emails.empty()) return ByEmail();
  return handle.QueryAs<ByEmail>("SELECT email, id FROM clients WHERE " + db::In(handle, "email"),
                                 db::List(emails));
}

Result<std::string> protocolOf(db::Handle& handle, std::int64_t inboundId) {
  auto protocols = TRY(handle.Query<std::string>("SELECT protocol FROM inbounds WHERE id = ?", inboundId));
  if (protocols.empty()) return FailAs(db::NotFound, "record not found");
  return std::move(protocols[0]);
}

// What one inbound contributes to a synchronization.
struct Part {
  std::int64_t InboundId = 0;
  std::string Protocol = {};
  const SettingsDocument* Settings = nullptr;
  std::vector<Client> Clients = {};  // the entries that are written

  // nullopt if `Clients` is complete, so that all others are detached.
  std::optional<std::vector<std::string>> Removed = {};

  bool HasOwnKeys = false;  // Shadowsocks 2022: its keys must not replace the password used elsewhere

  // The emails of clients who are on a tunnel inbound with a lower id: the first one has their keys and
  // addresses.
  std::unordered_set<std::string> OnLowerTunnel = {};
  std::unordered_set<std::string> OnOtherInbounds = {};  // emails
};

// One synchronization of the entries of some inbounds with the directory. It asks the database as often for
// many inbounds as for one: it reads the clients' rows into `stored_`, which then stays as it is, enters one
// part after the other into `rows_`, and writes those rows and attachments that have become different.
class Sync {
 public:
  Sync(Write& write, std::vector<Part> parts) : write_(write), parts_(std::move(parts)) {}

  // Returns the emails of the clients that it created. While it runs and after a failure, `inboundId` says
  // which inbound is concerned.
  Result<std::vector<std::string>> Run(std::int64_t& inboundId);

 private:
  using Links = std::map<std::pair<std::int64_t, std::int64_t>, ClientInbound>;  // by inbound and client

  Result<void> readRows();
  Result<void> readOtherInbounds(Part& part);
  ClientRecord merge(const Part& part, const ClientRecord& stored, const Client& client) const;
  void enter(const Part& part);
  Result<std::vector<std::string>> writeRows();
  bool hasNewLogin(const Part& part, const std::string& email) const;
  std::vector<ClientInbound> wantedLinks(const Part& part) const;
  Result<Links> readLinks();
  Result<std::vector<std::int64_t>> writeLinks();
  Result<void> settleFlows(const std::vector<std::int64_t>& clientIds);

  Write& write_;
  std::vector<Part> parts_;
  std::unordered_map<std::string, ClientRecord> stored_;  // by email
  std::unordered_map<std::string, ClientRecord> rows_;  // by email, as they will be
  std::vector<std::string> touched_;  // the emails of rows_ in the order of the entries, which new ids follow
  bool hasNewIdentities_ = false;  // on some inbound
};

Result<void> Sync::readRows() {
  std::vector<std::string> emails;
  for (const Part& part : parts_)
    for (const Client& client : part.Clients) emails.push_back(Trim(client.Email));
  rows_ = stored_ = TRY(ClientRecordsByEmail(write_, emails));
  return {};
}

// Finds out which clients of the part are on other inbounds too, those of the same synchronization included.
Result<void> Sync::readOtherInbounds(Part& part) {
  const bool isTunnel = IsTunnelProtocol(part.Protocol);
  if (!isTunnel && !part.HasOwnKeys) return {};
  for (const Part& other : parts_)
    for (const Client& client : other.Clients) {
      if (isTunnel && other.InboundId < part.InboundId && IsTunnelProtocol(other.Protocol))
        part.OnLowerTunnel.insert(client.Email);
      if (other.InboundId != part.InboundId) part.OnOtherInbounds.insert(client.Email);
    }
  std::vector<std::int64_t> ids;
  std::unordered_map<std::int64_t, std::string_view> emails;
  for (const Client& client : part.Clients)
    if (const auto row = stored_.find(client.Email); row != stored_.end()) {
      ids.push_back(row->second.Id);
      emails[row->second.Id] = client.Email;
    }
  if (ids.empty()) return {};
  const auto read = [&](const std::string& rest, std::unordered_set<std::string>& clients) -> Result<void> {
    for (const std::int64_t id :
         TRY(write_.Query<std::int64_t>("SELECT DISTINCT link.client_id FROM client_inbounds link " + rest +
                                            " AND " + db::InNumbers(write_, "link.client_id"),
                                        part.InboundId, db::List(ids))))
      clients.emplace(emails.at(id));
    return {};
  };
  constexpr const char* onLowerTunnel =
      "JOIN inbounds ON inbounds.id = link.inbound_id WHERE link.inbound_id < ? AND "
      "inbounds.protocol IN ('wireguard', 'amneziawg')";
  if (isTunnel) TRY(read(onLowerTunnel, part.OnLowerTunnel));
  if (part.HasOwnKeys) TRY(read("WHERE link.inbound_id <> ?", part.OnOtherInbounds));
  return {};
}

ClientRecord Sync::merge(const Part& part, const ClientRecord& stored, const Client& client) const {
  ClientRecord row = stored;
  applyClientRecordMerge(row, ToRecord(withLaterValues(client, stored)));
  if (!IsTunnelProtocol(part.Protocol) || part.OnLowerTunnel.contains(stored.Email)) {
    row.PrivateKey = stored.PrivateKey;
    row.PublicKey = stored.PublicKey;
    row.AllowedIPs = stored.AllowedIPs;
    row.PreSharedKey = stored.PreSharedKey;
    row.KeepAliveWhole = stored.KeepAliveWhole;
    row.KeepAliveRange = stored.KeepAliveRange;
  }
  if (part.Protocol == "amneziawg" && client.ForwardedPorts) row.ForwardedPorts = *client.ForwardedPorts;
  if (part.HasOwnKeys && part.OnOtherInbounds.contains(stored.Email)) row.Password = stored.Password;
  return row;
}

void Sync::enter(const Part& part) {
  std::unordered_set<std::string_view> created;
  for (const Client& client : part.Clients) {
    const auto [entry, isNew] = rows_.try_emplace(client.Email);
    ClientRecord& row = entry->second;
    touched_.push_back(client.Email);
    if (isNew) {
      row = ToRecord(client);
      row.ClientHostRuleIds = EffectiveClientHostRuleIds(client);
      if (row.CreatedAt <= 0) row.CreatedAt = write_.Now;
      if (row.UpdatedAt <= 0) row.UpdatedAt = row.CreatedAt;
      created.insert(client.Email);
    } else if (!created.contains(client.Email)) {  // of two new duplicates the first wins
      row = merge(part, row, client);
    }
  }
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

// Returns the emails of the clients that it created.
Result<std::vector<std::string>> Sync::writeRows() {
  std::vector<std::string> created;
  std::vector<ClientRecord> written;
  std::vector<std::string> lostSubIds, relinked;
  std::unordered_set<std::string_view> seen;
  for (const std::string& email : touched_) {
    if (!seen.insert(email).second) continue;
    const ClientRecord& row = rows_.at(email);
    const auto stored = stored_.find(email);
    if (stored == stored_.end()) created.push_back(email);
    else if (stored->second == row) continue;
    else if (stored->second.SubID != row.SubID) {
      lostSubIds.push_back(stored->second.SubID);
      relinked.push_back(email);
    }
    hasNewIdentities_ |= stored == stored_.end() || stored->second.UUID != row.UUID;
    written.push_back(row);
  }
  TRY(db::InsertAll(write_, written, overwrite()));
  TRY(DeleteLostDevices(write_, lostSubIds));
  if (!relinked.empty())
    TRY(db::Send(write_, "UPDATE client_traffics SET last_sub_fetch = 0 WHERE " + db::In(write_, "email"),
                 db::List(relinked)));
  for (const auto& [email, id] : TRY(idsOf(write_, created))) rows_[email].Id = id;
  return created;
}

// Whether the client's apps can't connect to the inbound any more with what they were told before.
bool Sync::hasNewLogin(const Part& part, const std::string& email) const {
  const auto before = stored_.find(email);
  if (before == stored_.end()) return false;
  if (IsTunnelProtocol(part.Protocol) && before->second.PublicKey != rows_.at(email).PublicKey) return true;
  const Identity* login = LogsInWith(part.Protocol);
  return std::ranges::any_of(SharedCredentials, [&](const SharedCredential& one) {
    const bool isUsed =
        (login && login->Key == one.Key) || (one.Key == "password" && NeedsPassword(part.Protocol));
    return isUsed && before->second.*one.Stored != rows_.at(email).*one.Stored;
  });
}

std::vector<ClientInbound> Sync::wantedLinks(const Part& part) const {
  std::vector<ClientInbound> links;
  Ids seen;
  for (const Client& client : part.Clients) {
    const ClientRecord& row = rows_.at(client.Email);
    // Whoever is new here, as after an import, wasn't moved.
    const UnixMs since = stored_.contains(client.Email) ? write_.Now : std::min(row.CreatedAt, write_.Now);
    if (seen.insert(row.Id).second)
      links.push_back({row.Id, part.InboundId, client.Flow, part.HasOwnKeys ? client.Password : "", since});
  }
  return links;
}

// Returns the attachments of the known clients, and all of the inbounds whose entries are complete.
Result<Sync::Links> Sync::readLinks() {
  std::vector<std::int64_t> complete, others, clients;
  for (const Part& part : parts_) (part.Removed ? others : complete).push_back(part.InboundId);
  for (const auto& [email, row] : stored_) clients.push_back(row.Id);
  Links links;
  const auto take = [&](std::vector<ClientInbound> found) {
    for (ClientInbound& link : found) links[{link.InboundId, link.ClientId}] = std::move(link);
  };
  const std::string ofInbounds = "WHERE " + db::InNumbers(write_, "inbound_id");
  if (!complete.empty()) take(TRY(db::Find<ClientInbound>(write_, ofInbounds, db::List(complete))));
  if (!others.empty() && !clients.empty())
    take(TRY(db::Find<ClientInbound>(write_, ofInbounds + " AND " + db::InNumbers(write_, "client_id"),
                                     db::List(others), db::List(clients))));
  return links;
}

// Returns the ids of the clients whose attachment changed.
Result<std::vector<std::int64_t>> Sync::writeLinks() {
  const Links stored = TRY(readLinks());
  std::vector<std::string> removed;
  for (const Part& part : parts_)
    if (part.Removed) removed.insert(removed.end(), part.Removed->begin(), part.Removed->end());
  const auto removedIds = TRY(idsOf(write_, removed));

  std::vector<std::int64_t> changed;
  std::vector<ClientInbound> written;
  for (const Part& part : parts_) {
    Ids staying, renewed;
    for (const Client& client : part.Clients)
      if (hasNewLogin(part, client.Email)) renewed.insert(rows_.at(client.Email).Id);
    for (ClientInbound& link : wantedLinks(part)) {
      staying.insert(link.ClientId);
      const auto old = stored.find({part.InboundId, link.ClientId});
      if (old != stored.end() && old->second.FlowOverride == link.FlowOverride &&
          old->second.PasswordOverride == link.PasswordOverride && !renewed.contains(link.ClientId))
        continue;
      changed.push_back(link.ClientId);
      written.push_back(std::move(link));
    }
    std::vector<std::int64_t> leaving;
    const auto leave = [&](std::int64_t id) {
      if (!staying.contains(id)) leaving.push_back(id);
    };
    if (part.Removed) {
      for (const std::string& email : *part.Removed)
        if (const auto id = removedIds.find(email); id != removedIds.end()) leave(id->second);
    } else {
      for (auto link = stored.lower_bound({part.InboundId, 0});
           link != stored.end() && link->first.first == part.InboundId; ++link)
        leave(link->first.second);
    }
    if (leaving.empty()) continue;
    TRY(NoteLoss(write_, part.InboundId, leaving));
    // The sum keeps PostgreSQL from looking for each of the inbound's attachments in the whole list.
    TRY(db::Send(
        write_,
        "DELETE FROM client_inbounds WHERE inbound_id + 0 = ? AND " + db::InNumbers(write_, "client_id"),
        part.InboundId, db::List(leaving)));
    changed.insert(changed.end(), leaving.begin(), leaving.end());
  }
  hasNewIdentities_ |= !written.empty();
  TRY(db::InsertAll(
      write_, written,
      "ON CONFLICT(client_id, inbound_id) DO UPDATE SET flow_override = excluded.flow_override, "
      "password_override = excluded.password_override, created_at = excluded.created_at"));
  return changed;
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

Result<std::vector<std::string>> Sync::Run(std::int64_t& inboundId) {
  for (Part& part : parts_) {
    inboundId = part.InboundId;
    part.HasOwnKeys =
        part.Protocol == "shadowsocks" && Shadowsocks2022KeyBytes(FindText(part.Settings->Root(), "method"));
    for (const Client& client : part.Clients) TRY(ValidateClientRenewal(client));
    TRY(validateProtocolClients(part.Protocol, *part.Settings, part.Clients));
    for (Client& client : part.Clients) client.Email = Trim(client.Email);
    std::erase_if(part.Clients, [](const Client& client) { return client.Email.empty(); });
  }
  TRY(readRows());
  for (Part& part : parts_) {
    inboundId = part.InboundId;
    TRY(readOtherInbounds(part));
    enter(part);
  }
  std::vector<std::string> created = TRY(writeRows());
  TRY(settleFlows(TRY(writeLinks())));
  const bool mayBeOnTuic = !stored_.empty() || std::ranges::count(parts_, "tuic", &Part::Protocol);
  if (hasNewIdentities_ && mayBeOnTuic) TRY(checkTuicIdentities(write_, inboundId, touched_));
  return created;
}

}  // namespace

Result<void> ClientTables::SyncInbound(Write& write, std::int64_t inboundId,
                                       const SettingsDocument& settings) {
  return sync(write, inboundId, settings, TRY(settings.Clients()), std::nullopt);
}

Result<void> ClientTables::ApplyInboundClientDelta(Write& write, std::int64_t inboundId,
                                                   const SettingsDocument& settings, const Delta& delta) {
  return sync(write, inboundId, settings, TRY(changedClients(settings, delta)), trimmed(delta.Removed));
}

Result<void> ClientTables::sync(Write& write, std::int64_t inboundId, const SettingsDocument& settings,
                                std::vector<Client> clients, std::optional<Emails> removed) {
  std::vector<Part> parts(1);
  parts[0] = {.InboundId = inboundId,
              .Protocol = TRY(protocolOf(write, inboundId)),
              .Settings = &settings,
              .Clients = std::move(clients),
              .Removed = std::move(removed)};
  NoteCreated(write, TRY(Sync(write, std::move(parts)).Run(inboundId)));
  return {};
}

void ClientTables::NoteCreated(Write& write, std::vector<std::string> emails) {
  if (!emails.empty()) write.OnCommit([this, emails = std::move(emails)] { tombstones_.Withdraw(emails); });
}

Result<void> ApplyTogether(Write& write, ClientTables& tables, std::span<const InboundDelta> inbounds,
                           std::int64_t& inboundId) {
  std::vector<Part> parts;
  for (const InboundDelta& inbound : inbounds) {
    inboundId = inbound.InboundId;
    parts.push_back({.InboundId = inbound.InboundId,
                     .Protocol = inbound.Protocol,
                     .Settings = &inbound.Settings,
                     .Clients = TRY(changedClients(inbound.Settings, inbound.Clients)),
                     .Removed = trimmed(inbound.Clients.Removed)});
  }
  tables.NoteCreated(write, TRY(Sync(write, std::move(parts)).Run(inboundId)));
  return {};
}

}  // namespace store
