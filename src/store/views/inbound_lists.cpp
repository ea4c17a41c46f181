#include "store/views/inbound_lists.h"

#include <unordered_set>

#include "base/logger.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/emails.h"
#include "store/traffic/masters.h"

namespace store {
namespace {

struct Identity {
  std::string UUID;
  std::string Email;
  std::string SubID;
};
using Identities = std::unordered_map<std::int64_t, std::vector<Identity>>;  // by inbound

Result<Identities> listStatsIdentitiesForInbounds(db::Handle& handle, const std::vector<Inbound>& inbounds) {
  std::vector<std::int64_t> ids;
  for (const Inbound& inbound : inbounds) ids.push_back(inbound.Id);
  Identities identities;
  for (auto& [inbound, uuid, email, subId] :
       TRY((handle.Query<std::int64_t, std::string, std::string, std::string>(
           "SELECT inbound_id, uuid, email, sub_id FROM clients "
           "JOIN client_inbounds ON client_id = clients.id WHERE " +
               db::InNumbers(handle, "inbound_id") + " ORDER BY inbound_id, clients.id",
           db::List(ids)))))
    identities[inbound].push_back({std::move(uuid), std::move(email), std::move(subId)});
  return identities;
}

Result<void> addMissingRows(db::Handle& handle, std::vector<Inbound>& inbounds,
                            const Identities& identities) {
  std::vector<std::string> missing;
  std::vector<std::pair<Inbound*, const Identity*>> places;
  for (Inbound& inbound : inbounds) {
    const auto known = identities.find(inbound.Id);
    if (known == identities.end()) continue;
    auto shown = FoldedEmails(inbound.ClientStats, &ClientTraffic::Email);
    for (const Identity& identity : known->second) {
      if (identity.Email.empty() || !shown.insert(FoldedEmail(identity.Email)).second) continue;
      missing.push_back(identity.Email);
      places.emplace_back(&inbound, &identity);
    }
  }
  if (missing.empty()) return {};
  std::unordered_map<std::string, ClientTraffic> rows;
  for (ClientTraffic& row :
       TRY(db::Find<ClientTraffic>(handle, "WHERE " + db::In(handle, "email"), db::List(missing))))
    rows[row.Email] = row;
  for (const auto& [inbound, identity] : places)
    if (const auto row = rows.find(identity->Email); row != rows.end())
      inbound->ClientStats.push_back(row->second);
  return {};
}

Identities backfill(db::Handle& handle, std::vector<Inbound>& inbounds) {
  auto identities = listStatsIdentitiesForInbounds(handle, inbounds);
  const auto added = identities ? addMissingRows(handle, inbounds, *identities) : Result<void>();
  if (!identities) logger::Warning("backfillClientStats: {}", identities.error().Text);
  if (!added) logger::Warning("backfillClientStats: {}", added.error().Text);
  return identities ? *std::move(identities) : Identities();
}

Result<void> loadClientStats(db::Handle& handle, std::vector<Inbound>& inbounds) {
  std::unordered_map<std::int64_t, Inbound*> byId;
  std::vector<std::int64_t> ids;
  for (Inbound& inbound : inbounds) {
    byId[inbound.Id] = &inbound;
    ids.push_back(inbound.Id);
  }
  for (ClientTraffic& row : TRY(db::Find<ClientTraffic>(
           handle, "WHERE " + db::InNumbers(handle, "inbound_id") + " ORDER BY id", db::List(ids))))
    byId[row.InboundId]->ClientStats.push_back(std::move(row));
  return {};
}

template <class... Args>
Result<std::vector<Inbound>> find(db::Handle& handle, const std::string& rest, const Args&... args) {
  std::vector<Inbound> inbounds = TRY(db::Find<Inbound>(handle, rest, args...));
  if (!inbounds.empty()) TRY(loadClientStats(handle, inbounds));
  return inbounds;
}

json::object slim(const json::object& client) {
  json::object kept;
  for (const char* member : {"email", "enable"})
    if (const json::value* value = client.if_contains(member)) kept[member] = *value;
  const json::value* comment = client.if_contains("comment");
  if (comment && *comment != "") kept["comment"] = *comment;
  return kept;
}

void slimSettingsClients(RawJson& text) {
  auto settings = ParseJsonObject(text.Text, OneBlock());
  json::array* clients = settings ? FindArray(*settings, "clients") : nullptr;
  if (!clients || clients->empty()) return;
  json::array kept(clients->storage());
  for (const json::value& client : *clients)
    if (client.is_object()) kept.push_back(slim(client.get_object()));
  *clients = std::move(kept);
  text.Text = SortedJson(*settings);
}

}  // namespace

std::span<const Field> BareInbound::Fields() {
  static const std::vector<Field> fields = [] {
    std::vector<Field> fields(Inbound::Fields().begin(), Inbound::Fields().end());
    fields.push_back(Key<&BareInbound::ClientCount>("clientCount"));
    return fields;
  }();
  return fields;
}

BareInbound WithoutClients(Inbound inbound) {
  BareInbound bare{std::move(inbound)};
  bare.ClientStats.clear();
  auto settings = ParseJsonObject(bare.Settings.Text, OneBlock());
  const json::array* clients = settings ? FindArray(*settings, "clients") : nullptr;
  if (!clients) return bare;
  bare.ClientCount = std::ssize(*clients);
  settings->erase("clients");
  bare.Settings.Text = SortedJson(*settings);
  return bare;
}

Result<std::vector<Inbound>> InboundLists::GetInbounds(std::int64_t userId) const {
  auto inbounds = TRY(find(handle_, "WHERE user_id = ? ORDER BY id", userId));
  EnrichClientStats(handle_, inbounds);
  annotateFallbackParents(inbounds);
  annotateLocalOriginGuid(inbounds);
  return inbounds;
}

Result<std::vector<Inbound>> InboundLists::GetAllInbounds() const {
  auto inbounds = TRY(find(handle_, "ORDER BY id"));
  EnrichClientStats(handle_, inbounds);
  return inbounds;
}

Result<Inbound> InboundLists::GetInboundDetail(std::int64_t id, UnixMs now) const {
  auto inbounds = TRY(find(handle_, "WHERE id = ?", id));
  if (inbounds.empty()) return FailAs(db::NotFound, "record not found");
  EnrichClientStats(handle_, inbounds);
  OverlayGlobalTraffic(handle_, inbounds, now);
  return std::move(inbounds.front());
}

Result<std::vector<Inbound>> InboundLists::GetInboundsSlim(std::int64_t userId, UnixMs now) const {
  auto inbounds = TRY(find(handle_, "WHERE user_id = ? ORDER BY id", userId));
  BackfillClientStats(handle_, inbounds);
  annotateFallbackParents(inbounds);
  annotateLocalOriginGuid(inbounds);
  OverlayGlobalTraffic(handle_, inbounds, now);
  for (Inbound& inbound : inbounds) slimSettingsClients(inbound.Settings);
  return inbounds;
}

Result<std::vector<BareInbound>> InboundLists::GetBareInbounds(std::int64_t userId) const {
  auto inbounds = TRY(db::Find<Inbound>(handle_, "WHERE user_id = ? ORDER BY id", userId));
  annotateFallbackParents(inbounds);
  annotateLocalOriginGuid(inbounds);
  std::vector<BareInbound> bare;
  for (Inbound& inbound : inbounds) bare.push_back(WithoutClients(std::move(inbound)));
  return bare;
}

Result<std::vector<Inbound>> InboundLists::SearchInbounds(const std::string& remark) const {
  return find(handle_, "WHERE remark LIKE ? ORDER BY id", "%" + remark + "%");
}

void InboundLists::annotateFallbackParents(std::vector<Inbound>& inbounds) const {
  std::vector<std::int64_t> ids;
  for (const Inbound& inbound : inbounds) ids.push_back(inbound.Id);
  const auto rows = db::Find<InboundFallback>(
      handle_, "WHERE " + db::InNumbers(handle_, "child_id") + " ORDER BY sort_order, id", db::List(ids));
  if (!rows) return logger::Warning("annotateFallbackParents: {}", rows.error().Text);
  std::unordered_map<std::int64_t, InboundParent> parents;
  for (const InboundFallback& row : *rows) parents.try_emplace(row.ChildId, row.MasterId, row.Path);
  for (Inbound& inbound : inbounds)
    if (const auto parent = parents.find(inbound.Id); parent != parents.end())
      inbound.FallbackParent = parent->second;
}

void InboundLists::annotateLocalOriginGuid(std::vector<Inbound>& inbounds) const {
  if (inbounds.empty()) return;
  const std::string guid = settings_.GetPanelGuid().value_or("");
  for (Inbound& inbound : inbounds)
    if (inbound.OriginNodeGuid.empty() && !inbound.NodeID) inbound.OriginNodeGuid = guid;
}

void BackfillClientStats(db::Handle& handle, std::vector<Inbound>& inbounds) { backfill(handle, inbounds); }

void EnrichClientStats(db::Handle& handle, std::vector<Inbound>& inbounds) {
  const Identities identities = backfill(handle, inbounds);
  for (Inbound& inbound : inbounds) {
    const auto known = identities.find(inbound.Id);
    if (known == identities.end() || inbound.ClientStats.empty()) continue;
    std::unordered_map<std::string, const Identity*> byEmail;
    for (const Identity& identity : known->second) byEmail[FoldedEmail(identity.Email)] = &identity;
    for (ClientTraffic& row : inbound.ClientStats) {
      const auto identity = byEmail.find(FoldedEmail(row.Email));
      if (identity == byEmail.end()) continue;
      row.UUID = identity->second->UUID;
      row.SubId = identity->second->SubID;
    }
  }
}

Result<std::int64_t> CountClientStats(db::Handle& handle, std::int64_t userId) {
  constexpr const char* sql =
      "SELECT (SELECT COUNT(*) FROM client_traffics traffic "
      "JOIN inbounds ON inbounds.id = traffic.inbound_id WHERE user_id = ?) + "
      "(SELECT COUNT(*) FROM client_inbounds link JOIN inbounds ON inbounds.id = link.inbound_id "
      "JOIN clients ON clients.id = link.client_id "
      "JOIN client_traffics traffic ON traffic.email = clients.email "
      "WHERE user_id = ? AND traffic.inbound_id <> link.inbound_id)";
  return TRY(handle.Query<std::int64_t>(sql, userId, userId)).at(0);
}

Result<std::vector<Inbound>> GetInboundsByTrafficReset(db::Handle& handle, const std::string& policy) {
  return db::Find<Inbound>(handle, "WHERE traffic_reset = ? ORDER BY id", policy);
}

Result<std::vector<Inbound>> FindInbounds(db::Handle& handle, std::optional<std::int64_t> id) {
  return id ? db::Find<Inbound>(handle, "WHERE id = ?", *id) : db::Find<Inbound>(handle, "ORDER BY id");
}

Result<std::vector<std::string>> GetAllEmails(db::Handle& handle) {
  const std::string email = db::JSONFieldText(handle, "client.value", "email");
  return handle.Query<std::string>(fmt::format("SELECT DISTINCT {} {} WHERE {} IS NOT NULL", email,
                                               db::JSONClientsFromInbound(handle), email));
}

}  // namespace store
