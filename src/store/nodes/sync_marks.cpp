/*
 * Stores marks as words separated by blanks, one row for each pair of master GUID and node id. The
 * same table serves both roles of a panel: NoteMarks writes what its nodes may have, and LeaveMark
 * writes what its own masters have left. OutdateMarks puts a prefix before a list, which hides it
 * from NotedMarks and MarksThere. FindOutdatedMarks still reads it, until ForgetOutdatedMarks
 * empties the row.
 */
#include "store/nodes/sync_marks.h"

#include "base/random.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/node_notes.h"

namespace store {
namespace {

// The node id of rows that masters left on this panel. Rows with other ids are about the nodes
// that it leads.
constexpr std::int64_t thisPanel = 0;
// Stands in a list for a node without a mark, as an empty word would get lost between the blanks.
// Its time is 0, earlier than any real mark.
constexpr const char* none = "-";

// Marks that begin with this are forgotten. "?" follows if only the node says that they are outdated.
constexpr std::string_view outdated = "outdated";

// A mark is the time at which it was made, and a random text.
UnixMs timeOf(std::string_view mark) { return ParseInteger(mark.substr(0, mark.find('-'))).value_or(0); }

Result<std::string> find(db::Handle& handle, const std::string& masterGuid, std::int64_t nodeId) {
  const auto found = TRY(handle.Query<std::string>(
      "SELECT marks FROM node_sync_marks WHERE master_guid = ? AND node_id = ?", masterGuid, nodeId));
  return found.empty() ? "" : found.front();
}

Result<void> put(Write& write, const std::string& masterGuid, std::int64_t nodeId, const std::string& marks) {
  const SyncMark row{.MasterGuid = masterGuid, .NodeId = nodeId, .Marks = marks};
  // The upsert needs a unique key over exactly these two columns.
  return db::Insert(write, row, "ON CONFLICT(master_guid, node_id) DO UPDATE SET marks = excluded.marks");
}

}  // namespace

OlderCopy CompareMarks(const std::string& noted, const std::string& found) {
  if (noted.empty()) return OlderCopy::None;
  const std::vector<std::string> marks = Split(noted, ' ');
  // Any of the noted marks will do, not just the latest, as the last one may never have arrived.
  if (std::ranges::count(marks, found.empty() ? none : found)) return OlderCopy::None;
  // With "100-a 200-b" noted, "50-x" or no mark at all means that the node went back, and "300-c"
  // that this panel did. An unknown mark from between, such as "150-z", also counts as Here, since
  // only the earliest is compared.
  return timeOf(found) < timeOf(marks.front()) ? OlderCopy::There : OlderCopy::Here;
}

UnixMs TimeOfLatest(const std::string& noted) { return timeOf(Split(noted, ' ').back()); }

std::string NextMark(const std::string& found, UnixMs now) {
  // The mark must be later than the one found even if this clock is behind: 5000 found at 4000
  // gives 5001. The random text tells apart marks made in the same millisecond.
  return fmt::format("{}-{}", std::max(now, timeOf(found) + 1), RandomText(12));
}

Result<std::string> NotedMarks(db::Handle& handle, const std::string& ownGuid, std::int64_t nodeId) {
  std::string marks = TRY(find(handle, ownGuid, nodeId));
  return marks.starts_with(outdated) ? "" : std::move(marks);
}

Result<std::string> MarksThere(db::Handle& handle, std::int64_t nodeId) {
  const auto marks = TRY(handle.Query<std::string>(
      fmt::format("SELECT marks FROM node_sync_marks WHERE node_id = ? AND marks <> '' AND "
                  "marks NOT LIKE '{}%'",
                  outdated),
      nodeId));
  const std::string all = Join(marks, " ");
  // If the node may have no mark, none can be expected there.
  return std::ranges::count(Split(all, ' '), none) ? "" : all;
}

Result<void> NoteMarks(Write& write, const std::string& ownGuid, std::int64_t nodeId,
                       const std::vector<std::string>& marks) {
  std::vector<std::string> texts = marks;
  for (std::string& text : texts)
    if (text.empty()) text = none;
  return put(write, ownGuid, nodeId, Join(texts, " "));
}

// Copies of earlier versions have no other columns.
Result<void> OutdateMarks(db::Handle& handle, std::optional<std::int64_t> nodeId) {
  // For node 3 this puts "outdated? " before its marks. Without a node it puts "outdated " before
  // those of all nodes, but spares the marks of masters, which have the id 0. A list that has a
  // prefix already keeps the one it has.
  return handle.Execute(
      fmt::format("UPDATE node_sync_marks SET marks = '{0}{1} ' || marks WHERE node_id {2} ? AND "
                  "marks <> '' AND marks NOT LIKE '{0}%'",
                  outdated, nodeId ? "?" : "", nodeId ? "=" : "<>"),
      nodeId.value_or(thisPanel));
}

Result<std::optional<OutdatedMarks>> FindOutdatedMarks(db::Handle& handle, std::int64_t nodeId) {
  // The extra parentheses keep the macro from splitting its argument at the comma between the
  // template arguments.
  const auto found = TRY((handle.Query<std::string, std::string>(
      fmt::format("SELECT master_guid, marks FROM node_sync_marks WHERE node_id = ? AND marks LIKE '{}%'",
                  outdated),
      nodeId)));
  if (found.empty()) return std::nullopt;
  const auto& [guid, marks] = found.front();
  // "outdated? 100-a" gives "100-a" and false, "outdated 100-a" the same marks and true. Both
  // prefixes have a character after the word, so at() stays in range.
  return OutdatedMarks{guid, marks.substr(marks.find(' ') + 1), marks.at(outdated.size()) == ' '};
}

Result<void> ForgetOutdatedMarks(Write& write, std::int64_t nodeId) {
  return write.Execute(
      fmt::format("UPDATE node_sync_marks SET marks = '' WHERE node_id = ? AND marks LIKE '{}%'", outdated),
      nodeId);
}

Result<std::string> MarkOfMaster(db::Handle& handle, const std::string& masterGuid) {
  return find(handle, masterGuid, thisPanel);
}

Result<bool> HasLatestMark(db::Handle& handle, const std::string& marks) {
  const auto latest =
      TRY(handle.Query<std::string>("SELECT marks FROM node_sync_marks WHERE node_id = ?", thisPanel));
  return std::ranges::any_of(Split(marks, ' '),
                             [&](const std::string& mark) { return std::ranges::count(latest, mark) > 0; });
}

Result<void> LeaveMark(Write& write, const std::string& masterGuid, const std::string& mark) {
  // An equal time passes, so repeating a call does no harm.
  if (timeOf(mark) < timeOf(TRY(MarkOfMaster(write, masterGuid)))) return {};  // it comes late
  return put(write, masterGuid, thisPanel, mark);
}

}  // namespace store
