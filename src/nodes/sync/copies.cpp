#include "nodes/sync/copies.h"

#include "base/random.h"
#include "base/text/text.h"
#include "model/inbounds/document.h"
#include "nodes/sync/entries.h"
#include "store/nodes/forgotten_resets.h"
#include "store/nodes/reports.h"
#include "store/nodes/rows.h"
#include "store/nodes/seen.h"
#include "store/nodes/sync_marks.h"
#include "store/panel/setting_keys.h"

// Nothing is noted of a node's marks if it is new, or if this panel has just noticed that it is behind. Only
// this class notes marks, so one that is later than all that are noted, although this process has left some,
// was left by another panel with the same GUID.
namespace nodes {
namespace {

// Ends the marks of a node that was this panel's, was deleted here, and is added anew. For a while, it still
// has the counters of those whom it served before, also if it doesn't report them.
constexpr std::string_view addedAnew = "+";
constexpr UnixMs leaversMemory = 20 * 60'000;

// Returns the emails of those who were put on the node after it had gone back in time. Either panel may have
// dated them, so those of a node whose clock is behind can't be told.
std::unordered_set<std::string> addedSince(const Node& node, UnixMs since,
                                           const runtime::TrafficSnapshot& report) {
  const UnixMs latestKnown = since + std::max<std::int64_t>(node.ClockAheadSecs, 0) * 1000;
  std::unordered_set<std::string> added;
  for (const Inbound& inbound : report.Inbounds) {
    const SettingsDocument settings = ParseOrNone(inbound.Settings.Text);
    for (const json::value& entry : settings.Entries())
      if (entry.is_object() && CreationIn(entry.get_object()) > latestKnown) added.emplace(EmailOf(entry));
  }
  return added;
}

// Clients who were added on the node after it had gone back aren't known here, and must not be taken for
// those who were deleted here. So what is noted as seen of their inbounds lacks only them.
Result<void> keepNewClients(store::Write& write, const Node& node,
                            const std::unordered_set<std::string>& added,
                            const runtime::TrafficSnapshot& report) {
  for (const Inbound& inbound : report.Inbounds) {
    SettingsDocument seen = ParseOrNone(inbound.Settings.Text);
    const bool hasNew = seen.RemoveClients(
        [&](const json::object& entry) { return added.contains(std::string(EmailOf(entry))); });
    if (hasNew) TRY(store::SetSeenSettings(write, node.Id, inbound.Tag, seen.Text()));
  }
  return {};
}

// The clients of the copy. Those who were added since may have got the ids of others.
std::vector<ClientTraffic> clientsOfCopy(const std::unordered_set<std::string>& added,
                                         const runtime::TrafficSnapshot& report) {
  std::vector<ClientTraffic> clients;
  std::unordered_set<std::int64_t> ids;
  for (const Inbound& inbound : report.Inbounds)
    for (const ClientTraffic& row : inbound.ClientStats)
      if (!added.contains(row.Email) && ids.insert(row.Id).second) clients.push_back(row);
  return clients;
}

}  // namespace

Result<void> Copies::Check(const Context& context, const Node& node, runtime::Remote& remote,
                           runtime::TrafficSnapshot& report) {
  if (!report.Mark) {
    report.MayKnowMore = !report.DataId.empty() && node.DataId.empty();
    return checkData(node, report.DataId);
  }
  const std::string& guid = report.MasterGuid;
  const std::string noted = TRY(store::NotedMarks(sources_.Database, guid, node.Id));
  report.MayKnowMore = noted.empty();
  report.IsAddedAnew = clock_() - node.CreatedAt < leaversMemory &&
                       (noted.empty() ? !report.Mark->empty() : report.Mark->ends_with(addedAnew));
  const store::OlderCopy older = store::CompareMarks(noted, *report.Mark);
  const bool isMarked = hasMarked(node.Id);
  // Nodes report at the same time, and another's report may have led to a new GUID. takeGuid stores it before
  // it forgets the marks, so it is read after them here.
  if (TRY(sources_.Settings.GetPanelGuid()) != guid)
    return Fail("this panel has got a new identity since it asked");
  if (const std::string away = sources_.Leadership.GuidAway(); !away.empty() && guid != away)
    return takeGuid(away);
  if (older == store::OlderCopy::Here && isMarked) return takeGuid(NewUuid());
  if (older == store::OlderCopy::There) return bringUpToDate(node, guid, noted, report);
  if (older == store::OlderCopy::None)
    return report.MayKnowMore ? useOutdatedMarks(context, node, guid, remote, report) : Result<void>();
  sources_.Leadership.FoundOlder();
  return catchUp(node);
}

std::string Copies::Trouble() const {
  const std::set<std::int64_t> shared = sources_.Leadership.Contested();
  if (shared.empty()) return "";
  const auto nodes = store::GetNodes(sources_.Database);
  std::vector<std::string> names;
  for (const Node& node : nodes.value_or(std::vector<Node>()))
    if (node.Enable && node.Status == "online" && shared.contains(node.Id)) names.push_back(node.Name);
  return Join(names, ", ");
}

void Copies::Forget() {
  const LockGuard lock(mutex_);
  marked_.clear();
}

bool Copies::hasMarked(std::int64_t nodeId) const {
  const LockGuard lock(mutex_);
  return marked_.contains(nodeId);
}

// Of two panels with the same GUID, each takes itself for an older copy whenever the other changes something.
Result<void> Copies::takeGuid(const std::string& guid) {
  TRY(sources_.Settings.SetString(store::PanelGuidKey, guid));
  Forget();
  return Fail("another panel may have this one's identity, so this one has got a new one");
}

// Older panels tell only whether they have imported another database.
Result<void> Copies::checkData(const Node& node, const std::string& dataId) {
  if (dataId.empty() || dataId == node.DataId) return {};
  const bool isOther = TRY(
      sources_.Writer.Run([&](store::Write& write) { return store::NoteNodeData(write, node.Id, dataId); }));
  if (!isOther) return {};
  sources_.Router.InvalidateNode(node.Id);  // it remembers what was pushed before
  return Fail("it has restored a backup, and gets this panel's inbounds and clients again");
}

Result<void> Copies::bringUpToDate(const Node& node, const std::string& guid, const std::string& noted,
                                   const runtime::TrafficSnapshot& report) {
  TRY(sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    TRY(store::PushAllAnew(write, node.Id));
    TRY(store::SetSeenIds(write, node.Id, report.Inbounds));
    const auto added = addedSince(node, store::TimeOfLatest(noted), report);
    TRY(store::FollowOlderCopy(write, node.Id, clientsOfCopy(added, report)));
    TRY(keepNewClients(write, node, added, report));
    TRY(store::ForgetOutdatedMarks(write, node.Id));
    return store::NoteMarks(write, guid, node.Id, {*report.Mark});
  }));
  sources_.Router.InvalidateNode(node.Id);  // it remembers what was pushed before
  return Fail("its database is an older copy; it gets this panel's inbounds and clients again");
}

// What this panel has last seen of the node stays, so that the next merge takes over whatever was changed
// there since then, and nothing that was pending then is done once more.
Result<void> Copies::catchUp(const Node& node) {
  TRY(sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    TRY(store::ForgetWhatIsPending(write, node.Id, startedAt_));
    return store::OutdateMarks(write, node.Id);
  }));
  return Fail("this panel's own database is an older copy; it takes over what the node has");
}

// The node may have gone back even farther than this panel, unless it has lost its marks: then it has
// imported a backup, which may be the later one.
Result<void> Copies::useOutdatedMarks(const Context& context, const Node& node, const std::string& guid,
                                      runtime::Remote& remote, runtime::TrafficSnapshot& report) {
  const auto outdated = TRY(store::FindOutdatedMarks(sources_.Database, node.Id));
  if (!outdated) return {};
  const auto& [masterGuid, marks, isKnownHere] = *outdated;
  report.MayBeForOlderCopy = true;
  report.IsForOlderCopy = isKnownHere;
  report.IsAddedAnew &= report.Mark->ends_with(addedAnew);
  const std::string found = masterGuid == guid ? *report.Mark : TRY(remote.FetchMark(context, masterGuid));
  if (!found.empty() && store::CompareMarks(marks, found) == store::OlderCopy::There)
    return bringUpToDate(node, guid, marks, report);
  const auto told = remote.FetchGlobalClientTraffics(context, masterGuid, store::TimeOfLatest(marks));
  if (!told && !told.error().Is(runtime::NodeRefused)) return tl::unexpected(told.error());
  return sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    // The usual comparison doesn't show a reset if the client had used his quota on another panel. An older
    // node refuses to tell.
    if (told) TRY(store::MakeUpForResets(write, node.Id, report.Inbounds, *told, isKnownHere));
    return store::ForgetOutdatedMarks(write, node.Id);
  });
}

Result<void> Copies::Renew(const Context& context, runtime::Remote& remote,
                           const runtime::TrafficSnapshot& report, bool hasChanged) {
  if (!report.Mark) return {};
  const std::string& guid = report.MasterGuid;
  const std::int64_t nodeId = remote.Node().Id;
  if (!hasChanged && TRY(store::NotedMarks(sources_.Database, guid, nodeId)) == *report.Mark &&
      !report.Mark->empty())
    return {};
  TRY(leave(context, remote, report));
  const LockGuard lock(mutex_);
  marked_.insert(nodeId);
  return {};
}

// If the answer gets lost, the node may have either mark.
Result<void> Copies::leave(const Context& context, runtime::Remote& remote,
                           const runtime::TrafficSnapshot& report) {
  const std::string &guid = report.MasterGuid, &found = *report.Mark;
  const std::int64_t nodeId = remote.Node().Id;
  std::string next = store::NextMark(found, clock_());
  if (report.IsAddedAnew) next += addedAnew;
  TRY(sources_.Writer.Run([&](store::Write& write) {
    return store::NoteMarks(write, guid, nodeId, {found, next});
  }));
  TRY(remote.LeaveMark(context, guid, next));
  return sources_.Writer.Run([&](store::Write& write) {
    write.MustLast = false;
    return store::NoteMarks(write, guid, nodeId, {next});
  });
}

}  // namespace nodes
