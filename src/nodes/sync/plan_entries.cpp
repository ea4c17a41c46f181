#include "nodes/sync/plan_entries.h"

#include "base/text/text.h"
#include "changes/clients/inbound_clients.h"
#include "model/clients/dates.h"
#include "model/clients/rules.h"
#include "model/clients/shared.h"
#include "model/inbounds/repairs.h"
#include "model/protocols/shadowsocks.h"
#include "model/traffic/renewal.h"
#include "nodes/sync/entries.h"
#include "store/directory/rows.h"
#include "store/traffic/counters.h"

namespace nodes {
namespace {

using FindSeen = std::function<const json::object*()>;  // the client's entry as last reported, or null

// The expiry, the state, the email and the credentials of a client follow rules of their own. Comments are
// each panel's own, as are the ids of its hosts.
bool isMerged(std::string_view key) {
  constexpr std::string_view others[] = {"expiryTime", "enable", "email", "comment", "clientHostRuleIds"};
  return KindOfValue(key) == ClientValue::Shared && !std::ranges::count(others, key) &&
         !std::ranges::count(SharedCredentials, key, &SharedCredential::Key);
}

json::object entryOf(const ClientRecord& record) {
  return ParseJsonObject(ToJson(ToClient(record)).Text).value_or(json::object());
}

// Whether both have the credential.
bool isSharedKey(const json::object& ours, const json::object& entry, const char* key) {
  return std::ranges::count(SharedCredentials, key, &SharedCredential::Key) && !FindText(ours, key).empty() &&
         !FindText(entry, key).empty();
}

// Whether a value of the entry was taken away.
bool hasLost(const json::object& before, const json::object& entry) {
  return std::ranges::any_of(before, [&](const auto& member) {
    const char* key = member.key_c_str();
    return !HasSameMember(before, entry, key) && HasSameMember({}, entry, key);
  });
}

// Keeps the values that the node has never reported of the client, as its program doesn't know these fields.
// Both omit what is empty, so only the entry as last reported tells them from emptied ones. An inbound that
// was just pushed has none yet. Returns whether there are any such values.
bool keepUnreported(const InboundRow& inbound, const json::object& ours, const FindSeen& findSeen,
                    json::object& entry) {
  const bool wasReported = inbound.Seen && !inbound.Seen->TagHere.empty();
  bool isAny = false;
  for (const Field& field : Client::Fields()) {
    const char* key = field.Json;
    if (entry.contains(key) || HasSameMember(ours, {}, key)) continue;
    const json::object* seen = wasReported ? findSeen() : nullptr;
    if (!seen || !seen->contains(key)) isAny |= TakeMember(ours, key, entry);
  }
  return isAny;
}

// Whether a value that differs was changed on the node only. If the entry is new there, the later form
// counts.
bool isChangedThere(const FindSeen& findSeen, const json::object& ours, const json::object& entry,
                    const char* key) {
  const json::object* seen = findSeen();
  return seen ? HasSameMember(*seen, ours, key) : IsNewer(entry, ours);
}

// Returns the values of a client that were changed on the node only.
json::object changedThere(const FindSeen& findSeen, const json::object& ours, const json::object& entry,
                          bool takesKeys) {
  json::object changed;
  for (const Field& field : Client::Fields()) {
    const char* key = field.Json;
    const bool isKey = takesKeys && std::ranges::count(SharedCredentials, key, &SharedCredential::Key) &&
                       !FindText(entry, key).empty();
    if ((!isKey && !isMerged(key)) || HasSameMember(ours, entry, key)) continue;
    if (!isChangedThere(findSeen, ours, entry, key)) continue;
    const json::value* value = entry.if_contains(key);
    changed[key] = value ? *value : nullptr;
  }
  return changed;
}

bool hasOwnKeys(const SettingsDocument& settings) {
  return Shadowsocks2022KeyBytes(FindText(settings.Root(), "method"));
}

}  // namespace

const SettingsDocument& EntriesPlanner::seenOf(const InboundRow& row) {
  const auto known = seen_.find(row.Id);
  return known != seen_.end() ? known->second : seen_.emplace(row.Id, SettingsSeen(row, plan_)).first->second;
}

// Returns the client's entry as last reported, or null. Of whoever has joined the inbound since, it is that
// of another inbound.
const json::object* EntriesPlanner::findSeen(const InboundRow& row, const std::string& email) {
  const json::object* entry = seenOf(row).FindClient(email);
  for (const InboundRow& other : plan_.There.Inbounds)
    if (!entry && other.Seen) entry = seenOf(other).FindClient(email);
  return entry;
}

// Whether the node has the client on inbounds that this panel has, but here he is on none of them.
bool EntriesPlanner::isAbsent(const ReportedClient& client) const {
  const auto isOn = [&](const InboundRow* inbound) { return here_.IsOn(inbound->Id, client.Row.Email); };
  const auto isStored = [](const InboundRow* inbound) { return inbound->Here && inbound->Settings; };
  return !client.Row.Email.empty() && std::ranges::any_of(client.Inbounds, isStored) &&
         std::ranges::none_of(client.Inbounds, isOn);
}

Result<void> EntriesPlanner::FindAbsent() {
  std::unordered_map<std::string, ReportedClient*> absent;
  std::vector<std::string> emails;
  for (ReportedClient& client : plan_.There.Clients) {
    if (!isAbsent(client)) continue;
    absent[client.Row.Email] = &client;
    emails.push_back(client.Row.Email);
  }
  for (const auto& [email, record] : TRY(store::ClientRecordsByEmail(handle_, emails))) {
    ReportedClient& client = *absent.at(email);
    const bool isSameRow = client.Known && client.Known->Row.RowId.value_or(client.Row.Id) == client.Row.Id;
    for (const InboundRow* inbound : client.Inbounds) {
      const json::object* entry = inbound->FindEntry(email);
      if (!entry || !inbound->Here || context_.IsPending(inbound->Id)) continue;
      if (!isSameRow && !(record.CreatedAt && CreationIn(*entry) == record.CreatedAt)) continue;
      client.Absent = entryOf(record);
      if (hasLeft(client, *inbound)) left_.emplace_back(&client, inbound);
      else if (!view_.MayKnowMore && DateOf(*entry) != record.UpdatedAt)
        client.Form = DateOf(*entry) <=> record.UpdatedAt;
      break;
    }
  }
  return {};
}

// Whether he was on the inbound here, and the node has yet to hear that he has left.
bool EntriesPlanner::hasLeft(const ReportedClient& client, const InboundRow& inbound) {
  if (!view_.MayBeBehind) return false;
  const bool isMoved =
      client.Known && std::ranges::count(CommaList(client.Known->Row.Moved), std::to_string(inbound.Id));
  return isMoved || seenOf(inbound).FindClient(client.Row.Email);
}

void EntriesPlanner::PlanLeavers() {
  seen_.clear();  // the node's earlier forms may have become known
  for (const auto& [client, inbound] : left_) {
    const std::string& email = client->Row.Email;
    const auto findSeen = [&] { return seenOf(*inbound).FindClient(email); };
    json::object entry = *inbound->Settings->FindClient(email);
    keepUnreported(*inbound, client->Absent, findSeen, entry);
    json::object changed = changedThere(findSeen, client->Absent, entry, !hasOwnKeys(*inbound->Settings));
    if (changed.empty()) continue;
    if (IsNewer(entry, client->Absent)) changed["updated_at"] = DateOf(entry);
    plan_.Left.push_back({.Email = email, .Members = std::move(changed)});
    plan_.IsVisible = true;
  }
}

Result<bool> EntriesPlanner::Plan(InboundRow& row) {
  const Inbound& stored = *row.Here;
  SettingsDocument& settings = *row.Settings;
  const std::string& there = row.There->Settings.Text;
  bool isBehind = row.IsBehind;
  LiftClientLifecycleInSettings(settings, leaveAlone(row));
  isBehind |= LiftClientLifecycleInSettings(settings, here_.Rows);

  const auto found = here_.Attached.find(stored.Id);
  const Emails& attached = found == here_.Attached.end() ? Emails() : found->second;
  const Emails joining = findJoining(attached, settings);
  Emails leaving = attached;
  for (const json::value& entry : settings.Entries()) leaving.erase(Trim(EmailOf(entry)));
  const auto isUnchanged = [&] {
    return joining.empty() && leaving.empty() && settings.Text() == stored.Settings.Text;
  };
  if (isUnchanged()) return noteBehind(stored, isBehind) && settings.Text() == there;

  const SettingsDocument before = ParseOrNone(stored.Settings.Text);
  std::vector<changes::ClientValues> common;
  isBehind |= TRY(keepOwnValues(before, joining, row, common));
  const bool isAsThere = noteBehind(stored, isBehind) && settings.Text() == there;
  if (isUnchanged()) return isAsThere;
  EntriesPlan& plan = plan_.Entries.emplace_back(EntriesPlan{.Inbound = &row, .Common = std::move(common)});
  plan.Delta.Removed.assign(leaving.begin(), leaving.end());
  for (const json::value& entry : settings.Entries()) {
    const std::string email(EmailOf(entry));
    const json::object* old = before.FindClient(email);
    const bool isChanged = attached.contains(Trim(email)) && !(old && EqualJson(*old, entry));
    if (joining.contains(Trim(email)) || isChanged) plan.Delta.Changed.push_back(email);
    if (view_.Newcomers.contains(email)) plan.Emptied.push_back(email);
    if (!isChanged || !old) continue;
    if (hasLost(*old, entry.get_object())) plan.Emptied.push_back(email);
    if (!HasSameMember(*old, entry.get_object(), "group")) plan.LeftGroups.emplace(FindText(*old, "group"));
  }
  return isAsThere;
}

// Returns whether the node has everything from this panel.
bool EntriesPlanner::noteBehind(const Inbound& stored, bool isBehind) {
  if (isBehind) plan_.Unpushed.push_back(stored.Id);
  return !isBehind;
}

// Whether this panel has put the difference right lately.
bool EntriesPlanner::comesBack(const json::array& difference) {
  plan_.Differences.push_back(CompactJson(difference));
  return context_.Corrected.contains(plan_.Differences.back());
}

// Returns the clients whom the node has ended or renewed by itself, and who were put right there lately.
// Until that is forgotten, it would only do the same again. They keep their terms here. An older node renews
// somebody who has no renewals left, but only as often as his maximum says.
EntriesPlanner::Rows EntriesPlanner::leaveAlone(const InboundRow& row) {
  Rows alone;
  for (const std::string& email : row.OwnDoings) {
    const auto ours = here_.Rows.find(email);
    const json::object* entry = row.Settings->FindClient(email);
    const json::value* expiry = entry ? entry->if_contains("expiryTime") : nullptr;
    if (ours == here_.Rows.end() || !expiry || !expiry->is_int64()) continue;
    const bool isEnabled = changes::IsEnabled(*entry);
    if (expiry->get_int64() == ours->second.ExpiryTime && isEnabled == ours->second.Enable) continue;
    const bool isOver = RenewalRuleOf(ours->second).IsSet() && !HasRenewalsLeft(ours->second);
    if (isOver && expiry->get_int64() > ours->second.ExpiryTime) continue;
    if (!comesBack({email, *expiry, isEnabled})) continue;
    plan_.Differences.pop_back();
    alone.insert(*ours);
  }
  return alone;
}

// Returns the clients who are on an inbound here on which the node doesn't have them yet. What was changed on
// the others concerns this one, too.
const EntriesPlanner::Emails& EntriesPlanner::awaited() {
  if (awaited_) return *awaited_;
  awaited_.emplace();
  std::unordered_map<std::int64_t, std::unordered_set<std::string_view>> there;
  for (const ReportedClient& client : plan_.There.Clients)
    for (const InboundRow* inbound : client.Inbounds) there[inbound->Id].insert(client.Row.Email);
  for (const auto& [inboundId, attached] : here_.Attached)
    for (const std::string& email : attached)
      if (!there[inboundId].contains(email)) awaited_->insert(email);
  return *awaited_;
}

Result<void> EntriesPlanner::PlanAdoption(EntriesPlan& adoption) {
  InboundRow& row = *adoption.Inbound;
  SettingsDocument& settings = *row.Settings;
  LiftClientLifecycleInSettings(settings, here_.Rows);
  const Emails joining = findJoining({}, settings);
  TRY(keepOwnValues(ParseOrNone(""), joining, row, adoption.Common));
  for (const json::value& entry : settings.Entries())
    if (joining.contains(Trim(EmailOf(entry)))) adoption.Delta.Changed.emplace_back(EmailOf(entry));
  return {};
}

// Returns the clients that are to be attached.
EntriesPlanner::Emails EntriesPlanner::findJoining(const Emails& attached, const SettingsDocument& settings) {
  Emails joining;
  for (const json::value& entry : settings.Entries()) {
    const std::string email = Trim(EmailOf(entry));
    if (email.empty() || attached.contains(email)) continue;
    if (!here_.IsForeign(email)) joining.insert(email);
    if (!here_.IsShared(email)) plan_.Joining.push_back(email);
    if (here_.IsForeign(email))
      context_.WarnOnce(
          fmt::format("setRemoteTraffic: node {} reported client {}, which is attached only to inbounds of "
                      "another node — "
                      "not adopting (rename one side to remove the duplicate email)",
                      context_.NodeId, Quoted(email)));
  }
  return joining;
}

// Comments are this panel's own, unless it has gone back to an older backup: then the node has what was
// entered here since. What a client of several panels has in common is taken over if it was changed on the
// node, and added to `common`. Otherwise this panel's values are put back. So it is with whoever has joined
// the inbound there. Only he gets credentials back, as he may have got new ones here meanwhile. Returns
// whether the node lacks any of that.
Result<bool> EntriesPlanner::keepOwnValues(const SettingsDocument& stored, const Emails& joining,
                                           InboundRow& row, std::vector<changes::ClientValues>& common) {
  SettingsDocument& settings = *row.Settings;
  const auto records = TRY(store::ClientRecordsByEmail(handle_, {joining.begin(), joining.end()}));
  const bool takesKeys = !hasOwnKeys(settings);
  bool isBehind = false;
  settings.ChangeClients([&](json::object& entry) {
    const std::string email(EmailOf(entry));
    if (view_.Newcomers.contains(email)) return false;
    const auto record = records.find(Trim(email));
    const json::object known = record == records.end() ? json::object() : entryOf(record->second);
    const json::object* old = record == records.end() ? stored.FindClient(email) : &known;
    if (!old) return false;
    const auto findSeen = [&] { return this->findSeen(row, email); };
    const bool isKept = keepUnreported(row, *old, findSeen, entry);
    json::array difference;
    json::object taken;
    const bool isShared = here_.IsShared(email), isForeign = here_.IsForeign(email);
    const bool isJoining = record != records.end() && findSeen();
    const bool hasOtherForm = isJoining || record == records.end() || row.Bases.contains(email);
    if ((isShared || isJoining || awaited().contains(email)) && !isForeign)
      taken = changedThere(findSeen, *old, entry, takesKeys && hasOtherForm);
    if (isShared || isJoining)
      for (const Field& field : Client::Fields()) {
        const char* key = field.Json;
        const json::value* value = entry.if_contains(key);
        const json::value there = value ? *value : nullptr;
        const bool isOurs = isMerged(key) || (isJoining && takesKeys && isSharedKey(*old, entry, key));
        if (isOurs && !taken.contains(key) && TakeMember(*old, key, entry))
          difference.insert(difference.end(), {key, there});
      }
    const bool takesComment = view_.MayKnowMore && !isForeign && !HasSameMember(*old, entry, "comment") &&
                              isChangedThere(findSeen, *old, entry, "comment");
    if (takesComment) taken["comment"] = json::string(FindText(entry, "comment"));
    if (!taken.empty()) common.push_back({.Email = email, .Members = std::move(taken)});
    const bool isPutBack = !difference.empty();
    difference.push_back(json::string(email));
    if (isPutBack) isBehind |= !comesBack(difference);
    bool isChanged = isKept || isPutBack;
    // The node has disabled the client by counters of its own.
    if (isShared && !here_.Rows.contains(email)) isChanged |= TakeMember(*old, "enable", entry);
    return (!takesComment && TakeMember(*old, "comment", entry)) || isChanged;
  });
  return isBehind;
}

}  // namespace nodes
