#include "nodes/sync/plan_entries.h"

#include "base/encoding/uuid.h"
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "changes/clients/inbound_clients.h"
#include "model/clients/dates.h"
#include "model/clients/rules.h"
#include "model/clients/shared.h"
#include "model/inbounds/repairs.h"
#include "model/protocols/credentials.h"
#include "model/protocols/readable.h"
#include "model/protocols/shadowsocks.h"
#include "model/traffic/renewal.h"
#include "nodes/sync/entries.h"

namespace nodes {
namespace {

bool isCredential(std::string_view key) {
  return std::ranges::count(SharedCredentials, key, &SharedCredential::Key) > 0;
}

// Whether a value of the entry was taken away.
bool hasLost(const json::object& before, const json::object& entry) {
  return std::ranges::any_of(before, [&](const auto& member) {
    const char* key = member.key_c_str();
    return !HasSameMember(before, entry, key) && HasSameMember({}, entry, key);
  });
}

// Keeps the values that the node has never reported of the client, as its program doesn't know these fields.
// An entry lacks them as it lacks emptied values, so only the entry as last reported tells which they are. An
// inbound that was just pushed has no such entry yet. Returns whether there are any such values.
bool keepUnreported(const InboundRow& inbound, const json::object& ours, const json::object* seen,
                    json::object& entry) {
  if (!inbound.Seen || inbound.Seen->TagHere.empty()) seen = nullptr;
  bool isAny = false;
  for (const Field& field : Client::Fields()) {
    const char* key = field.Json;
    if (KindOfValue(key) == ClientValue::Time || entry.contains(key) || HasSameMember(ours, {}, key))
      continue;
    if (!seen || !seen->contains(key)) isAny |= TakeMember(ours, key, entry);
  }
  return isAny;
}

// Keeps the value as it is here, with its date, so that the node keeps its own. Returns whether they differ.
bool keepApart(const json::object& ours, const char* key, json::object& entry) {
  if (!TakeMember(ours, key, entry)) return false;
  ValueDates dates = DatesOf(entry);
  dates.Set(key, DatesOf(ours).Of(key));
  SetDates(entry, dates);
  return true;
}

// Whether every panel takes the node's value. One that doesn't refuses the client's whole inbound.
bool isReadable(std::string_view key, const json::object& ours, const json::object& entry) {
  const std::string_view text = FindText(entry, key);
  if (key == "adTag") return CheckAdTag(text).has_value();
  return key != "id" || (CheckReadable("vless", json::object{{key, text}}) &&
                         (ParseUuid(text) || !ParseUuid(FindText(ours, key))));  // TUIC takes nothing else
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

// Whoever isn't on the inbound here is compared with what the directory has of him: he has joined it there,
// or left it here.
void EntriesPlanner::MergeValues(InboundRow& row) {
  const std::string stored = row.Here ? row.Here->Settings.Text : "";
  if (row.Settings->Text() == stored) return;
  const SettingsDocument before = ParseOrNone(stored);
  row.Settings->ChangeClients([&](json::object& entry) {
    const std::string email(EmailOf(entry));
    const auto other = here_.IsOn(row.Id, Trim(email)) ? here_.Others.end() : here_.Others.find(Trim(email));
    const bool isOther = other != here_.Others.end() && !here_.IsForeign(email);
    const json::object* ours = isOther ? &other->second : before.FindClient(email);
    if (view_.Newcomers.contains(email)) ours = nullptr;
    const bool isStrangers = here_.StrangersAccounts.contains(IntegerOf(At(entry, "tgId")));
    const bool isKept = isStrangers && keepApart(ours ? *ours : json::object(), "tgId", entry);
    return (ours && mergeEntry(row, *ours, isOther, entry)) || isKept;
  });
}

// Comments are this panel's own, unless it has gone back to an older backup: then the node has what was
// entered here since. So is the choice of hosts, whose ids mean nothing elsewhere. An inbound's own values,
// such as its keys for a tunnel, are as the node has them, unless it may lack a change from here.
bool EntriesPlanner::mergeEntry(InboundRow& row, const json::object& ours, bool isJoining,
                                json::object& entry) {
  const std::string email(EmailOf(entry));
  const bool isForeign = here_.IsForeign(email);
  bool isChanged = TakeMember(ours, "clientHostRuleIds", entry);
  if (!view_.MayKnowMore || isForeign) isChanged |= TakeMember(ours, "comment", entry);
  const bool isShared = !isForeign && here_.IsShared(email);
  // Rules and balancers of other panels may lead to the outbound that he becomes by it.
  if (isShared) isChanged |= keepApart(ours, "reverse", entry);
  if (isForeign || EqualJson(entry, ours)) return isChanged;
  const json::object* seen = findSeen(row, email);
  isChanged |= keepUnreported(row, ours, seen, entry);
  const Rivals rivals(entry, ours, seen, context_.Latest);
  const bool ownKeys = hasOwnKeys(*row.Settings);
  changes::ClientValues taken{.Email = email, .Dates = rivals.There()};
  json::array difference;
  ValueKeys putBack;
  json::object next = entry;
  for (const Field& field : Client::Fields()) {
    const std::string_view key = field.Json;
    const ClientValue kind = ownKeys && key == "password" ? ClientValue::Own : KindOfValue(key);
    const bool isOwn = kind == ClientValue::Own;
    if (kind == ClientValue::Time || (isOwn && (isJoining || !view_.MayBeBehind))) continue;
    const bool counts = rivals.CountsThere(field.Json);
    if (HasSameMember(ours, entry, field.Json)) {
      if (!isOwn && rivals.IsLaterThere(field.Json)) taken.Confirmed.emplace_back(key);
    } else if (key == "expiryTime" || key == "enable") {
      putBack.emplace_back(key);  // maybe; see TakeTerms
    } else if (isCredential(key) &&
               (FindText(entry, key).empty() || (FindText(ours, key).empty() && !counts))) {
      continue;  // only one of them needs it
    } else if (!counts || (isShared && !isOwn && !isReadable(key, ours, entry))) {
      difference.insert(difference.end(), {key, entry.contains(key) ? entry.at(key) : nullptr});
      TakeMember(ours, field.Json, next);
      putBack.emplace_back(key);
    } else if (!isOwn) {
      taken.Members[key] = entry.contains(key) ? entry.at(key) : nullptr;
    }
  }
  if (!difference.empty()) {
    difference.push_back(json::string(email));
    row.IsBehind |= !comesBack(difference);
  }
  if (!taken.Members.empty() || !taken.Confirmed.empty()) taken_[row.Id].push_back(std::move(taken));
  SetDates(next, rivals.Later(putBack));
  isChanged |= !EqualJson(next, entry);
  entry = std::move(next);
  return isChanged;
}

// Returns what the clients' entries elsewhere and their traffic rows get. Whoever has left the inbound here
// takes it along.
std::vector<changes::ClientValues> EntriesPlanner::takeCommon(const InboundRow& row) {
  std::vector<changes::ClientValues> common;
  for (changes::ClientValues& client : std::exchange(taken_[row.Id], {})) {
    const bool isThere = row.Settings->FindClient(client.Email);
    plan_.IsVisible |= !isThere;
    (isThere ? common : plan_.Left).push_back(std::move(client));
  }
  return common;
}

bool EntriesPlanner::Plan(InboundRow& row) {
  const Inbound& stored = *row.Here;
  SettingsDocument& settings = *row.Settings;
  std::vector<changes::ClientValues> common = takeCommon(row);
  LiftClientLifecycleInSettings(settings, leaveAlone(row));
  row.IsBehind |= LiftClientLifecycleInSettings(settings, here_.Rows);

  const auto found = here_.Attached.find(stored.Id);
  const Emails& attached = found == here_.Attached.end() ? Emails() : found->second;
  const Emails joining = findJoining(attached, settings);
  Emails leaving = attached;
  for (const json::value& entry : settings.Entries()) leaving.erase(Trim(EmailOf(entry)));
  const bool isAsStored = settings.Text() == stored.Settings.Text;
  const SettingsDocument before = ParseOrNone(isAsStored ? "" : stored.Settings.Text);
  settings.ChangeClients([&](json::object& entry) {  // the node has disabled them by counters of its own
    const std::string email(EmailOf(entry));
    const json::object* old = before.FindClient(email);
    return old && here_.IsShared(email) && !here_.Rows.contains(email) && TakeMember(*old, "enable", entry);
  });
  if (row.IsBehind) plan_.Unpushed.push_back(stored.Id);
  const bool isAsThere = !row.IsBehind && settings.Text() == row.There->Settings.Text;
  if (joining.empty() && leaving.empty() && settings.Text() == stored.Settings.Text) return isAsThere;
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

void EntriesPlanner::PlanAdoption(EntriesPlan& adoption) {
  InboundRow& row = *adoption.Inbound;
  SettingsDocument& settings = *row.Settings;
  MergeValues(row);
  adoption.Common = takeCommon(row);
  LiftClientLifecycleInSettings(settings, here_.Rows);
  const Emails joining = findJoining({}, settings);
  for (const json::value& entry : settings.Entries())
    if (joining.contains(Trim(EmailOf(entry)))) adoption.Delta.Changed.emplace_back(EmailOf(entry));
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

}  // namespace nodes
