/*
 * Loads inbounds, attaches the traffic rows of their clients and shapes the result for each kind
 * of caller. Where inbounds and rows are shown together, both are read in one snapshot. Fallback
 * parents and origins are added afterwards from outside it, and a failure there costs only the
 * addition. The slim and bare lists then cut down the client entries, which are kept as JSON text
 * in the settings.
 */
#include "store/views/inbound_lists.h"

#include <unordered_set>

#include "base/logging/logger.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/emails.h"
#include "store/traffic/masters.h"

namespace store {
namespace {

constexpr const char* ofUser = "WHERE user_id = ? ORDER BY id";

// A client's one traffic row comes to each of its inbounds.
Result<void> loadClientStats(db::Handle& handle, std::vector<Inbound>& inbounds) {
  // The pointers hold only as long as `inbounds` isn't resized. The loop below fills the
  // ClientStats of its elements and leaves the vector itself alone.
  std::unordered_map<std::int64_t, Inbound*> byId;
  std::vector<std::int64_t> ids;
  for (Inbound& inbound : inbounds) {
    byId[inbound.Id] = &inbound;
    ids.push_back(inbound.Id);
  }
  // Both queries share this part and its ids, so the rows that are fetched belong to the same
  // clients that are then listed.
  const std::string attached = "FROM clients JOIN client_inbounds ON client_id = clients.id WHERE " +
                               db::InNumbers(handle, "inbound_id");
  std::unordered_map<std::string, ClientTraffic> rows;
  for (ClientTraffic& row : TRY(db::Find<ClientTraffic>(
           handle, fmt::format("WHERE email IN (SELECT email {})", attached), db::List(ids))))
    rows[row.Email] = std::move(row);
  for (auto& [inboundId, email, uuid, subId] :
       TRY((handle.Query<std::int64_t, std::string, std::string, std::string>(
           fmt::format("SELECT inbound_id, email, uuid, sub_id {} ORDER BY clients.id", attached),
           db::List(ids))))) {
    const auto row = rows.find(email);
    // A client who has no traffic row yet doesn't appear in ClientStats at all.
    if (row == rows.end()) continue;
    // The row is copied, since the client's other inbounds need it too. Each copy is given the
    // inbound it is shown under: a row stored with inbound 2 says 5 in the list of inbound 5.
    ClientTraffic& stats = byId.at(inboundId)->ClientStats.emplace_back(row->second);
    stats.InboundId = inboundId;
    stats.UUID = std::move(uuid);
    stats.SubId = std::move(subId);
  }
  return {};
}

// An inbound that is deleted hands on what is left of it to the first one.
Result<void> addLeavers(db::Handle& handle, std::vector<Inbound>& inbounds) {
  // Without an inbound there is nowhere to put the rows, and front() below would be undefined.
  if (inbounds.empty()) return {};
  for (ClientTraffic& row : TRY(db::Find<ClientTraffic>(
           handle,
           "WHERE email IN (SELECT email FROM clients WHERE NOT EXISTS "
           "(SELECT 1 FROM client_inbounds WHERE client_id = clients.id)) ORDER BY id"))) {
    // With inbounds 2 and 5, a leaver's row that names 5 goes to 5, and one that names 9 goes to
    // 2. The row keeps the InboundId that is stored.
    const auto last = std::ranges::find(inbounds, row.InboundId, &Inbound::Id);
    (last == inbounds.end() ? inbounds.front() : *last).ClientStats.push_back(std::move(row));
  }
  return {};
}

template <class... Args>
Result<std::vector<Inbound>> find(db::Handle& handle, const std::string& rest, const Args&... args) {
  std::vector<Inbound> inbounds = TRY(db::Find<Inbound>(handle, rest, args...));
  // With no inbounds there are no ids to look for, so the queries for clients are spared.
  if (!inbounds.empty()) TRY(loadClientStats(handle, inbounds));
  return inbounds;
}

// Somebody may be renamed meanwhile. If he were listed under one name and counted under the other, a master
// would take him for two.
template <class Read>
Result<std::vector<Inbound>> atOneMoment(db::Database& database, const Read& read) {
  std::vector<Inbound> inbounds;
  TRY(database.Snapshot([&](db::Handle& handle) -> Result<void> {
    inbounds = TRY(read(handle));
    return {};
  }));
  return inbounds;
}

// Members that an entry lacks stay missing and aren't filled with defaults. An empty comment is
// dropped as well.
json::object slim(const json::object& client) {
  json::object kept;
  for (const char* member : {"email", "enable"})
    if (const json::value* value = client.if_contains(member)) kept[member] = *value;
  const json::value* comment = client.if_contains("comment");
  if (comment && *comment != "") kept["comment"] = *comment;
  return kept;
}

// Settings that can't be parsed, or that list no clients, keep their text exactly as it is.
// Otherwise entries that aren't objects are dropped and the whole text is written anew, with its
// members sorted.
void slimSettingsClients(RawJson& text) {
  auto settings = ParseJsonObject(text.Text, OneBlock());
  json::array* clients = settings ? FindArray(*settings, "clients") : nullptr;
  if (!clients || clients->empty()) return;
  // The new array uses the storage of the old one, so that the assignment below can take over its
  // contents. With different storage, Boost.JSON would copy them.
  json::array kept(clients->storage());
  for (const json::value& client : *clients)
    if (client.is_object()) kept.push_back(slim(client.get_object()));
  *clients = std::move(kept);
  text.Text = SortedJson(*settings);
}

}  // namespace

std::span<const Field> BareInbound::Fields() {
  static const std::vector<Field> fields =
      WithMore(Inbound::Fields(),
               {Key<&BareInbound::ClientCount>("clientCount").Means("only with bare=1").OmitEmpty()});
  return fields;
}

BareInbound WithoutClients(Inbound inbound) {
  BareInbound bare{std::move(inbound)};
  bare.ClientStats.clear();
  auto settings = ParseJsonObject(bare.Settings.Text, OneBlock());
  const json::array* clients = settings ? FindArray(*settings, "clients") : nullptr;
  // Counted before the erase below, which destroys the array that `clients` points to. Settings
  // without a client list count as 0 and keep their text.
  bare.ClientCount = clients ? std::ssize(*clients) : 0;
  if (!clients) return bare;
  settings->erase("clients");
  bare.Settings.Text = SortedJson(*settings);
  return bare;
}

Result<std::vector<Inbound>> InboundLists::GetInbounds(std::int64_t userId) const {
  auto inbounds =
      TRY(atOneMoment(database_, [&](db::Handle& handle) { return find(handle, ofUser, userId); }));
  annotate(inbounds);
  return inbounds;
}

Result<std::vector<Inbound>> InboundLists::GetReport(std::int64_t userId) const {
  auto inbounds = TRY(atOneMoment(database_, [&](db::Handle& handle) -> Result<std::vector<Inbound>> {
    auto attached = TRY(find(handle, ofUser, userId));
    // Runs in the same snapshot as the list. Otherwise a client who leaves his last inbound
    // between the two reads could be in both or in neither.
    TRY(addLeavers(handle, attached));
    return attached;
  }));
  annotate(inbounds);
  return inbounds;
}

Result<Inbound> InboundLists::GetInboundDetail(std::int64_t id, UnixMs now) const {
  auto inbounds =
      TRY(atOneMoment(database_, [&](db::Handle& handle) { return find(handle, "WHERE id = ?", id); }));
  // The search by id yields one inbound or none, and an empty list is no error to the database, so
  // the failure is made here.
  if (inbounds.empty()) return FailAs(db::NotFound, "record not found");
  OverlayGlobalTraffic(database_, inbounds, now);
  return std::move(inbounds.front());
}

Result<std::vector<Inbound>> InboundLists::GetInboundsSlim(std::int64_t userId, UnixMs now) const {
  auto inbounds = TRY(GetInbounds(userId));
  OverlayGlobalTraffic(database_, inbounds, now);
  for (Inbound& inbound : inbounds) {
    slimSettingsClients(inbound.Settings);
    // The ids were filled in by loadClientStats and are blanked again, just as slimSettingsClients
    // removes them from the entries.
    for (ClientTraffic& row : inbound.ClientStats) row.UUID = row.SubId = "";
  }
  return inbounds;
}

Result<std::vector<BareInbound>> InboundLists::GetBareInbounds(std::int64_t userId) const {
  // Reads the inbounds directly and not through find(), so no traffic rows are loaded just to be
  // thrown away. A single query needs no snapshot.
  auto inbounds = TRY(db::Find<Inbound>(database_, ofUser, userId));
  annotate(inbounds);
  std::vector<BareInbound> bare;
  for (Inbound& inbound : inbounds) bare.push_back(WithoutClients(std::move(inbound)));
  return bare;
}

void InboundLists::annotate(std::vector<Inbound>& inbounds) const {
  annotateFallbackParents(inbounds);
  annotateLocalOriginGuid(inbounds);
}

void InboundLists::annotateFallbackParents(std::vector<Inbound>& inbounds) const {
  std::vector<std::int64_t> ids;
  for (const Inbound& inbound : inbounds) ids.push_back(inbound.Id);
  const auto rows = db::Find<InboundFallback>(
      database_, "WHERE " + db::InNumbers(database_, "child_id") + " ORDER BY sort_order, id", db::List(ids));
  if (logger::WarnIfFailed(rows, "annotateFallbackParents")) return;
  std::unordered_map<std::int64_t, InboundParent> parents;
  // try_emplace keeps the first row of each child. As rows are ordered by sort_order and then id,
  // a child with fallbacks of order 1 and 2 gets the parent of 1.
  for (const InboundFallback& row : *rows) parents.try_emplace(row.ChildId, row.ParentId, row.Path);
  for (Inbound& inbound : inbounds)
    if (const auto parent = parents.find(inbound.Id); parent != parents.end())
      inbound.FallbackParent = parent->second;
}

// Only inbounds that belong to no node and name no origin yet get this panel's GUID. If it can't
// be read, their origin stays empty.
void InboundLists::annotateLocalOriginGuid(std::vector<Inbound>& inbounds) const {
  if (inbounds.empty()) return;
  const std::string guid = settings_.GetPanelGuid().value_or("");
  for (Inbound& inbound : inbounds)
    if (inbound.OriginNodeGuid.empty() && !inbound.NodeID) inbound.OriginNodeGuid = guid;
}

Result<std::int64_t> CountClientStats(db::Handle& handle, std::int64_t userId) {
  constexpr const char* sql =
      "SELECT COUNT(*) FROM client_inbounds JOIN inbounds ON inbounds.id = inbound_id WHERE user_id = ?";
  // COUNT returns one row even if nothing matches, so at(0) finds a value whenever the query
  // succeeds.
  return TRY(handle.Query<std::int64_t>(sql, userId)).at(0);
}

Result<std::vector<Inbound>> GetInboundsByTrafficReset(db::Handle& handle, const std::string& policy) {
  return db::Find<Inbound>(handle, "WHERE traffic_reset = ? ORDER BY id", policy);
}

}  // namespace store
