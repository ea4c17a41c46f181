/*
 * Adds moved bytes to the stored counters of inbounds, clients and outbounds, and looks up the
 * names that belong to row ids. Callers gather bytes by name in TrafficSums first. For inbounds
 * and clients, the sums travel as one JSON text into a single UPDATE, which passes over names
 * without a row, whereas an outbound gets its row when it first appears.
 */
#include "store/traffic/charge.h"

#include "base/json/json.h"
#include "base/text/text.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/protocols.h"
#include "model/traffic/rows.h"
#include "store/traffic/counters.h"

namespace store {
namespace {

// Returns the rows for db::Given of the names that moved bytes, or "" if none did. A name that the database
// can't hold has no row, but would fail this charge and every later one.
std::string movedRows(const db::Handle& handle, const TrafficSums& sums) {
  std::string rows;
  for (const auto& [name, bytes] : sums.ByName()) {
    if ((!bytes.Up && !bytes.Down) || !db::CanStoreText(handle, name)) continue;
    // Two names become [["a",10,5],["b",0,7]]. The first row also opens the outer list, so an
    // empty result stays "" and tells the callers to write nothing.
    rows += rows.empty() ? "[[" : ",[";
    AppendJsonString(rows, name);
    fmt::format_to(std::back_inserter(rows), ",{},{}]", bytes.Up, bytes.Down);
  }
  if (!rows.empty()) rows += ']';
  return rows;
}

std::string addingGiven() {
  return fmt::format("up = {}, down = {}", CappedSumExpr("up", "given.more_up"),
                     CappedSumExpr("down", "given.more_down"));
}

// The order of the columns has to match that of the values in movedRows, and addingGiven uses the
// same names.
std::string given(const db::Handle& handle) { return db::Given(handle, "name", {"more_up", "more_down"}); }

// Returns the names that the database can hold; no other has a row.
std::vector<std::string> storable(const db::Handle& handle, std::vector<std::string> names) {
  std::erase_if(names, [&](const std::string& name) { return !db::CanStoreText(handle, name); });
  return names;
}

// `query` ends with the condition that takes the list.
template <class T>
Result<NamesById> namesById(db::Handle& handle, const std::string& query, const std::vector<T>& list) {
  return list.empty() ? NamesById() : handle.QueryAs<NamesById>(query, db::List(list));
}

}  // namespace

void TrafficSums::Add(const std::string& name, std::int64_t up, std::int64_t down) {
  // One sum per name is needed: an UPDATE with FROM applies just one of several given rows that
  // match the same stored row, and the bytes of the others would be lost.
  MovedBytes& sum = sums_[name];
  sum = {UsedTraffic(sum.Up, up), UsedTraffic(sum.Down, down)};
}

Result<void> AddInboundTraffic(Write& write, const TrafficSums& byTag, CountedBy counter) {
  const std::string rows = movedRows(write, byTag);
  if (rows.empty()) return {};
  std::string selected = "tag = given.name AND node_id IS NULL";
  if (counter == CountedBy::Core)
    selected += fmt::format(" AND protocol NOT IN ('{}')", Join(RelayedProtocols(), "', '"));
  return db::Send(
      write, fmt::format("UPDATE inbounds SET {} FROM {} WHERE {}", addingGiven(), given(write), selected),
      rows);
}

Result<void> AddClientTraffic(Write& write, const TrafficSums& byEmail) {
  const std::string rows = movedRows(write, byEmail);
  if (rows.empty()) return {};
  // last_online never moves back, even if the clock did, and a NULL counts as 0. The time is bound
  // before the rows because its placeholder stands in SET, ahead of FROM.
  return db::Send(
      write,
      fmt::format("UPDATE client_traffics SET {}, last_online = {} FROM {} WHERE email = given.name",
                  addingGiven(), db::GreatestExpr(write, "COALESCE(last_online, 0)", "?"), given(write)),
      write.Now, rows);
}

Result<void> AddOutboundTraffic(Write& write, const TrafficSums& byTag) {
  std::vector<OutboundTraffics> rows;
  // Names without bytes stay in, unlike in movedRows: a new tag gets its row with zeros, and the
  // condition on excluded.total leaves an existing row alone.
  for (const auto& [tag, bytes] : byTag.ByName())
    if (db::CanStoreText(write, tag))
      rows.push_back(
          {.Tag = tag, .Up = bytes.Up, .Down = bytes.Down, .Total = UsedTraffic(bytes.Up, bytes.Down)});
  // Transactions that take the same rows in the same order don't deadlock over them.
  std::ranges::sort(rows, {}, &OutboundTraffics::Tag);
  const std::string up = CappedSumExpr("outbound_traffics.up", "excluded.up");
  const std::string down = CappedSumExpr("outbound_traffics.down", "excluded.down");
  // The right sides of SET see the old row, so total repeats both sums. With 100 and 50 stored and
  // 10 and 5 added it becomes 165; from the columns it would stay at 150.
  return db::InsertAll(
      write, rows,
      fmt::format("ON CONFLICT(tag) DO UPDATE SET up = {}, down = {}, total = {} WHERE excluded.total > 0",
                  up, down, CappedSumExpr(up, down)));
}

Result<NamesById> EmailsOfTrafficRows(db::Handle& handle, const std::vector<std::int64_t>& ids) {
  return namesById(handle, "SELECT id, email FROM client_traffics WHERE " + db::InNumbers(handle, "id"), ids);
}

Result<NamesById> TrafficRowsOfEmails(db::Handle& handle, const std::vector<std::string>& emails) {
  // An id or email without a row is just absent from the result.
  return namesById(handle, "SELECT id, email FROM client_traffics WHERE " + db::In(handle, "email"),
                   storable(handle, emails));
}

Result<NamesById> TagsOfInbounds(db::Handle& handle, const std::vector<std::int64_t>& ids) {
  return namesById(handle, "SELECT id, tag FROM inbounds WHERE " + db::InNumbers(handle, "id"), ids);
}

}  // namespace store
