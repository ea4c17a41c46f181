#include "nodes/sync/plan_entries.h"

#include "base/text/text.h"
#include "changes/clients/inbound_clients.h"
#include "model/clients/rules.h"
#include "model/clients/shared.h"
#include "model/inbounds/repairs.h"
#include "model/protocols/shadowsocks.h"
#include "nodes/sync/entries.h"
#include "store/directory/rows.h"
#include "store/traffic/counters.h"

namespace nodes {
namespace {

// The expiry, the state, the email and the credentials of a client follow rules of their own. Comments are
// each panel's own, as are the ids of its hosts.
bool isMerged(std::string_view key) {
  constexpr std::string_view others[] = {"expiryTime", "enable", "email", "comment", "clientHostRuleIds"};
  return KindOfValue(key) == ClientValue::Shared && !std::ranges::count(others, key) &&
         !std::ranges::count(SharedCredentials, key);
}

json::object entryOf(const ClientRecord& record) {
  return ParseJsonObject(ToJson(ToClient(record)).Text).value_or(json::object());
}

// Whether a value of the entry was taken away.
bool hasLost(const json::object& before, const json::object& entry) {
  return std::ranges::any_of(before, [&](const auto& member) {
    const char* key = member.key_c_str();
    return !HasSameMember(before, entry, key) && HasSameMember({}, entry, key);
  });
}

// Keeps the values that the node has never reported of the client, as its program doesn't know these fields.
// Both omit what is empty, so only `seen`, the entry as last reported, tells them from emptied ones. Returns
// whether there are any.
bool keepUnreported(const json::object& ours, const std::function<const json::object*()>& findSeen,
                    json::object& entry) {
  bool isAny = false;
  for (const Field& field : Client::Fields()) {
    const char* key = field.Json;
    if (entry.contains(key) || HasSameMember(ours, {}, key)) continue;
    const json::object* seen = findSeen();
    if (!seen || !seen->contains(key)) isAny |= TakeMember(ours, key, entry);
  }
  return isAny;
}

}  // namespace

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
// Until that is forgotten, it would only do the same again. They keep their terms here.
EntriesPlanner::Rows EntriesPlanner::leaveAlone(const InboundRow& row) {
  Rows alone;
  for (const std::string& email : row.OwnDoings) {
    const auto ours = here_.Rows.find(email);
    const json::object* entry = row.Settings->FindClient(email);
    const json::value* expiry = entry ? entry->if_contains("expiryTime") : nullptr;
    if (ours == here_.Rows.end() || !expiry || !expiry->is_int64()) continue;
    const bool isEnabled = changes::IsEnabled(*entry);
    if (expiry->get_int64() == ours->second.ExpiryTime && isEnabled == ours->second.Enable) continue;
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
// node, and added to `common`. Otherwise this panel's values are put back, except for credentials. Returns
// whether the node lacks any of that.
Result<bool> EntriesPlanner::keepOwnValues(const SettingsDocument& stored, const Emails& joining,
                                           InboundRow& row, std::vector<changes::ClientValues>& common) {
  SettingsDocument& settings = *row.Settings;
  const auto records = TRY(store::ClientRecordsByEmail(handle_, {joining.begin(), joining.end()}));
  std::optional<SettingsDocument> seen;
  const auto findSeen = [&](const json::object& entry) {
    if (!seen) seen = SettingsSeen(row, plan_);
    return seen->FindClient(EmailOf(entry));
  };
  const auto isChangedThere = [&](const json::object& old, const json::object& entry, const char* key) {
    if (here_.IsForeign(std::string(EmailOf(entry)))) return false;
    const json::object* base = findSeen(entry);
    return base ? HasSameMember(*base, old, key) : IsNewer(entry, old);
  };
  const bool hasOwnKeys = Shadowsocks2022KeyBytes(FindText(settings.Root(), "method"));
  bool isBehind = false;
  settings.ChangeClients([&](json::object& entry) {
    const std::string email(EmailOf(entry));
    if (view_.Newcomers.contains(email)) return false;
    const auto record = records.find(Trim(email));
    const json::object known = record == records.end() ? json::object() : entryOf(record->second);
    const json::object* old = record == records.end() ? stored.FindClient(email) : &known;
    if (!old) return false;
    const bool isKept = keepUnreported(
        *old, [&] { return findSeen(entry); }, entry);
    json::array difference;
    json::object taken;
    const bool isShared = here_.IsShared(email), isSpread = isShared || awaited().contains(email);
    if (isSpread)
      for (const Field& field : Client::Fields()) {
        const char* key = field.Json;
        if (!isMerged(key) || HasSameMember(*old, entry, key)) continue;
        const json::value* value = entry.if_contains(key);
        const json::value there = value ? *value : nullptr;
        if (isChangedThere(*old, entry, key)) taken[key] = there;
        else if (isShared && TakeMember(*old, key, entry)) difference.insert(difference.end(), {key, there});
      }
    const bool hasOtherForm = record == records.end() || row.Bases.contains(email);
    if (isSpread && hasOtherForm && !hasOwnKeys)
      for (const char* key : SharedCredentials)
        if (!FindText(entry, key).empty() && !HasSameMember(*old, entry, key) &&
            isChangedThere(*old, entry, key))
          taken[key] = entry.at(key);
    const bool takesComment =
        view_.MayKnowMore && !HasSameMember(*old, entry, "comment") && isChangedThere(*old, entry, "comment");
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
