/*
 * Turns the rows of inbound_fallbacks into the JSON that the core takes, and reads such JSON back
 * into rows. The functions that build JSON each fill a Row, from the database or from rows that
 * needn't be stored, and leave the choice of destination and PROXY protocol version to toJson.
 * SetFallbacksOf replaces the whole list of a parent, and GetFallbacksOf turns to the parent's
 * settings if it has no rows. MoveFallbackPath and FollowingParents return the parents that a
 * change of a child concerns.
 */
#include "store/inbounds/fallbacks.h"

#include "base/json/json_members.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/inbounds/settings.h"
#include "model/ports.h"
#include "model/protocols.h"
#include "model/stream/rules.h"

namespace store {
namespace {

// One fallback and the inbound that it leads to.
struct Row {
  std::int64_t ParentId = 0;
  std::string Name;
  std::string Alpn;
  std::string Path;
  std::string Dest;
  std::int64_t Xver = 0;
  std::optional<std::int64_t> ChildPort;  // absent: there is no such inbound
  std::string ChildListen;
  std::string ChildStream;
};

// The LEFT JOIN keeps fallbacks without a child, whose last three columns are null then. read
// takes the columns by position, so a change here needs the same change there.
constexpr const char* select =
    "SELECT f.master_id, f.name, f.alpn, f.path, f.dest, f.xver, i.port, i.listen, i.stream_settings "
    "FROM inbound_fallbacks f LEFT JOIN inbounds i ON i.id = f.child_id ";
// The id settles equal sort orders, so that the list doesn't vary between calls.
constexpr const char* order = "ORDER BY f.master_id, f.sort_order, f.id";

void read(const db::Row& from, Row& row) {
  int column = 0;
  const auto next = [&](auto& member) { db::ReadColumn(from, column++, member); };
  // The comma operator runs these calls from left to right, which the counting of columns relies
  // on.
  next(row.ParentId), next(row.Name), next(row.Alpn), next(row.Path), next(row.Dest), next(row.Xver);
  next(row.ChildPort), next(row.ChildListen), next(row.ChildStream);
}

// Returns where the core reaches the child. Unless the child listens on a Unix socket, its port
// must be present, which toJson makes sure of.
std::string addressOf(const Row& row) {
  const std::string listen = Trim(row.ChildListen);
  if (listen.starts_with('@')) return listen;
  // From "/run/a.sock,0666" this takes "/run/a.sock".
  if (listen.starts_with('/'))
    return listen.substr(0, listen.find(','));  // the file's permissions may follow
  return JoinHostPort(IsAnyListen(listen) ? "127.0.0.1" : listen, *row.ChildPort);
}

// Returns what the core makes of a destination that has no type.
std::string_view typeOf(std::string_view destination) {
  if (destination == "serve-ws-none") return "serve";
  return destination.starts_with('/') || destination.starts_with('@') ? "unix" : "tcp";
}

// A destination of the row's own wins over the child. With neither, there is nothing to lead to,
// and the fallback is left out.
std::optional<json::object> toJson(const Row& row) {
  const std::string given = Trim(row.Dest);
  if (given.empty() && !row.ChildPort) return std::nullopt;
  json::object fallback{{"dest", given.empty() ? addressOf(row) : given}};
  if (!row.Name.empty()) fallback["name"] = row.Name;
  if (!row.Alpn.empty()) fallback["alpn"] = row.Alpn;
  if (!row.Path.empty()) fallback["path"] = row.Path;
  std::int64_t xver = row.Xver;
  // A fallback that follows its child also follows what the child's stream accepts: true becomes
  // version 1. A version set in the row wins, and a row with its own destination is never given
  // one. If the stream can't be parsed, the version stays 0 and is left out.
  if (xver == 0 && given.empty()) {
    const Result<json::value> stream = ParseJson(row.ChildStream);
    xver = stream && AcceptsProxyProtocol(*stream);
  }
  if (xver > 0) fallback["xver"] = xver;
  return fallback;
}

}  // namespace

Result<json::array> BuildFallbacksJSON(db::Handle& handle, std::int64_t parentId) {
  json::array fallbacks;
  TRY(handle.Run(std::string(select) + "WHERE f.master_id = ? " + order, std::array{db::Value(parentId)},
                 [&](const db::Row& from) {
                   Row row;
                   read(from, row);
                   if (auto fallback = toJson(row)) fallbacks.push_back(*std::move(fallback));
                 }));
  return fallbacks;
}

Result<std::unordered_map<std::int64_t, json::array>> BuildAllFallbacksJSON(db::Handle& handle) {
  std::unordered_map<std::int64_t, json::array> byParent;
  TRY(handle.Run(std::string(select) + order, {}, [&](const db::Row& from) {
    Row row;
    read(from, row);
    // The entry of a parent is made only here, so one whose fallbacks are all left out doesn't
    // appear in the map.
    if (auto fallback = toJson(row)) byParent[row.ParentId].push_back(*std::move(fallback));
  }));
  return byParent;
}

json::array SampleFallbacksJSON(std::int64_t parentId, const std::vector<InboundFallback>& rows) {
  json::array fallbacks;
  for (const InboundFallback& given : rows) {
    Row row{
        .Name = given.Name, .Alpn = given.Alpn, .Path = given.Path, .Dest = given.Dest, .Xver = given.Xver};
    // The port only marks the child as present, as nothing is looked up here. Without it, toJson
    // would leave out a row that has no destination of its own. A row that names its parent as
    // child is treated as having none, as in SetFallbacksOf.
    if (given.ChildId > 0 && given.ChildId != parentId) row.ChildPort = 80;
    if (auto fallback = toJson(row)) fallbacks.push_back(*std::move(fallback));
  }
  return fallbacks;
}

bool MayHaveFallbacks(std::string_view protocol, const json::value& stream) {
  return ProtocolOf(protocol).HasFallbacks && StreamSupportsFallbacks(stream);
}

Result<std::vector<InboundFallback>> FallbacksIn(const json::value& settings) {
  std::vector<InboundFallback> fallbacks;
  for (const json::value& one : Elements(settings, "fallbacks")) {
    const json::value& dest = At(one, "dest");
    // The destination may be a bare port: the number 80 becomes the text "80".
    const std::string to = dest.is_number() ? CompactJson(dest) : std::string(TextOf(&dest));
    // A row can't hold a type, so one is accepted only if the destination implies it. For "80" the
    // type "tcp" passes, while "unix" fails the whole list instead of getting lost.
    if (const std::string_view type = FindText(one, "type"); !type.empty() && type != typeOf(to))
      return FailAt({"fallbacks"}, "fallback to {}: the panel can't keep the type {}", Quoted(to),
                    Quoted(type));
    // The sort order is the number of entries before this one, so the rows keep the order of the
    // array.
    fallbacks.push_back({.Name = std::string(FindText(one, "name")),
                         .Alpn = std::string(FindText(one, "alpn")),
                         .Path = std::string(FindText(one, "path")),
                         .Dest = to,
                         .Xver = IntegerOf(At(one, "xver")),
                         .SortOrder = std::ssize(fallbacks)});
  }
  return fallbacks;
}

Result<std::vector<InboundFallback>> GetFallbacksOf(db::Handle& handle, std::int64_t parentId) {
  auto rows = TRY(db::Find<InboundFallback>(handle, "WHERE master_id = ? ORDER BY sort_order, id", parentId));
  if (!rows.empty()) return rows;
  // If there is no such inbound, the loop doesn't run and the result is empty.
  for (const std::string& text :
       TRY(handle.Query<std::string>("SELECT settings FROM inbounds WHERE id = ?", parentId)))
    rows = TRY(FallbacksIn(SettingsWithoutClients(text)));
  return rows;
}

Result<void> SetFallbacksOf(Write& write, std::int64_t parentId, std::vector<InboundFallback> rows) {
  for (std::size_t i = 0; i < rows.size(); ++i) {
    rows[i].ParentId = parentId;
    // An inbound that hands connections to itself would do so in a circle. Without the child, the
    // row remains only if it has a destination.
    if (rows[i].ChildId == parentId) rows[i].ChildId = 0;
    // 0 means that no order was given, and the position is used: 0, 5, 0 becomes 0, 5, 2.
    if (rows[i].SortOrder == 0) rows[i].SortOrder = static_cast<std::int64_t>(i);
  }
  // This comes after the loop, because clearing a child can leave a row without any target.
  std::erase_if(rows, [](const InboundFallback& row) { return row.ChildId <= 0 && Trim(row.Dest).empty(); });
  // The old rows go even if there are no new ones, so an empty list removes all fallbacks of the
  // parent.
  TRY(write.Execute("DELETE FROM inbound_fallbacks WHERE master_id = ?", parentId));
  return db::InsertAll(write, rows);
}

Result<std::vector<std::int64_t>> MoveFallbackPath(Write& write, std::int64_t childId,
                                                   const std::string& from, const std::string& to) {
  // The parents are read first, since after the update no row has the old path.
  auto parents = TRY(write.Query<std::int64_t>(
      "SELECT DISTINCT master_id FROM inbound_fallbacks WHERE child_id = ? AND path = ?", childId, from));
  TRY(write.Execute("UPDATE inbound_fallbacks SET path = ? WHERE child_id = ? AND path = ?", to, childId,
                    from));
  return parents;
}

// Only fallbacks without a destination take their address from the child, so parents that have
// just other ones are left out.
Result<std::vector<std::int64_t>> FollowingParents(db::Handle& handle, std::int64_t childId) {
  return handle.Query<std::int64_t>(
      "SELECT DISTINCT master_id FROM inbound_fallbacks WHERE child_id = ? AND TRIM(dest) = ''", childId);
}

}  // namespace store
