// Tells when a node, or its master, goes on with an older copy of its database.
//
// Whenever a master has merged something from a node or pushed something to it, it leaves a new mark in the
// node's database. It notes the mark at home before, so that it knows whatever it may find there:
//
//   the node has a mark that is noted       both are as they were
//   the node has an earlier mark, or none   the node has an older copy
//   the node has a later mark               the master has an older copy, or a twin that leads the node, too
//
// Both panels file the marks under the master's GUID, so that a master that has got another one begins anew.
#pragma once

#include <unordered_map>

#include "store/writer.h"

namespace store {

enum class OlderCopy { None, There, Here };

// `noted` are the marks that may be on the node, and `found` is the one that is there, or "". Without any
// noted mark, nothing can be told, and the answer is None.
OlderCopy CompareMarks(const std::string& noted, const std::string& found);

// Returns when the latest of the noted marks was made, or 0 if there is none.
UnixMs TimeOfLatest(const std::string& noted);

// Returns a mark that is later than the one found on the node.
std::string NextMark(const std::string& found, UnixMs now);

// On the master: returns the marks that the node may have, or "" if it knows of none.
Result<std::string> NotedMarks(db::Handle& handle, const std::string& ownGuid, std::int64_t nodeId);

// On the master: returns the marks of which the node has one, separated by blanks, or "" if it may have none.
Result<std::string> MarksThere(db::Handle& handle, std::int64_t nodeId);

// On the master: replaces the marks that the node may have, the earliest first. "" stands for a node without
// any.
Result<void> NoteMarks(Write& write, const std::string& ownGuid, std::int64_t nodeId,
                       const std::vector<std::string>& marks);

// On the master, whose database is an older copy: the marks that its nodes may have don't count any more.
// With a node, only that one says so.
Result<void> OutdateMarks(db::Handle& handle, std::optional<std::int64_t> nodeId = {});

// The marks of which an older copy knows. They tell how old that is.
struct OutdatedMarks {
  std::string MasterGuid;  // that the panel had then
  std::string Marks;
  bool IsKnownHere = false;  // this panel knows of itself that it has gone back, as after an import
};
Result<std::optional<OutdatedMarks>> FindOutdatedMarks(db::Handle& handle, std::int64_t nodeId);

// Call it when the outdated marks have been made use of.
Result<void> ForgetOutdatedMarks(Write& write, std::int64_t nodeId);

// On the node: returns the latest mark of this master, or "".
Result<std::string> MarkOfMaster(db::Handle& handle, const std::string& masterGuid);

// On the node: whether one of these is still the latest mark of a master.
Result<bool> HasLatestMark(db::Handle& handle, const std::string& marks);

// On the node: replaces the latest mark of this master. A call that comes late, with an earlier one, changes
// nothing.
Result<void> LeaveMark(Write& write, const std::string& masterGuid, const std::string& mark);

}  // namespace store
