#include "nodes/sync/plan_terms.h"

#include "base/json/json_members.h"
#include "changes/clients/inbound_clients.h"
#include "nodes/sync/entries.h"
#include "store/traffic/counters.h"

namespace nodes {
namespace {

struct Terms {
  UnixMs ExpiryTime = 0;
  std::int64_t Total = 0;
  bool Enable = false;

  bool operator==(const Terms&) const = default;
};

Terms termsIn(const json::object& entry) {
  return {IntegerOf(At(entry, "expiryTime")), IntegerOf(At(entry, "totalGB")), changes::IsEnabled(entry)};
}

Terms termsOf(const ClientTraffic& row) { return {row.ExpiryTime, row.Total, row.Enable}; }

class TermsPlanner {
 public:
  TermsPlanner(const MergeContext& context, InboundRow& inbound, MergePlan& plan)
      : context_(context), inbound_(inbound), plan_(plan) {}

  void Run() {
    std::unordered_map<std::string_view, const ReportedClient*> reported;
    for (const json::value& entry : inbound_.Settings->Entries()) {
      const auto row = plan_.Here.Rows.find(std::string(EmailOf(entry)));
      if (row == plan_.Here.Rows.end() || !entry.is_object() || plan_.Here.IsForeign(row->first)) continue;
      if (termsIn(entry.get_object()) == termsOf(row->second)) continue;
      if (reported.empty())
        for (const ReportedClient& client : plan_.There.Clients) reported.emplace(client.Row.Email, &client);
      const auto there = reported.find(row->first);
      if (there != reported.end()) compare(*there->second, entry.get_object(), row->second);
    }
  }

 private:
  void compare(const ReportedClient& reported, const json::object& entry, ClientTraffic& ours);
  bool hasBegun(const json::object& entry, const std::string& email) const;
  bool isRenewal(const json::object& entry, const ReportedClient& reported, const ClientTraffic& ours);
  bool isUndecidedSince(const json::object* before, const json::object& entry) const;
  bool isOwnDoing(const json::object& entry, const ClientTraffic& there, const ClientTraffic& ours) const;
  bool isEndedThere(const json::object& entry, const ClientTraffic& there, const ClientTraffic& ours) const;
  void takeChanges(const ClientTraffic& there, const json::object& entry, ClientTraffic& ours);
  void take(const Terms& terms, const ValueDates& dates, ClientTraffic& ours);
  void readSettings();
  const json::object* findHere(const std::string& email) const;

  const MergeContext& context_;
  InboundRow& inbound_;
  MergePlan& plan_;
  std::optional<SettingsDocument> here_, seen_;  // parsed when the first difference is found
};

void TermsPlanner::compare(const ReportedClient& reported, const json::object& entry, ClientTraffic& ours) {
  const ClientTraffic& there = reported.Row;
  plan_.LacksRenewals |= there.ResetCount > ours.ResetCount && ours.ExpiryTime > 0 &&
                         ours.ExpiryTime <= context_.Latest && !plan_.Here.IsRenewedByNodes(ours.Email);
  readSettings();
  if (!hasBegun(entry, ours.Email) && (isOwnDoing(entry, there, ours) || isRenewal(entry, reported, ours)))
    inbound_.OwnDoings.insert(ours.Email);
  else takeChanges(there, entry, ours);
}

// Whether a time that counts from the first use has begun on the node. Nobody decides that, so its end has
// the date of that time, or of a renewal since. An end that the node had already when last seen is a former
// one.
bool TermsPlanner::hasBegun(const json::object& entry, const std::string& email) const {
  const json::object *now = findHere(email), *seen = seen_->FindClient(email);
  const char* key = "expiryTime";
  if (!now || termsIn(*now).ExpiryTime >= 0 || termsIn(entry).ExpiryTime <= 0) return false;
  if (seen && HasSameMember(*seen, entry, key)) return false;
  return DatesOf(entry).Of(key) == DatesOf(*now).Of(key) ||
         (seen && HasSameMember(*seen, *now, key) &&
          Rivals(entry, *now, seen, context_.Latest).CountsThere(key));
}

// Whether the node has come to other terms without any operator. If its clock is ahead, it ends clients too
// early, and an older one doesn't say that it was no operator.
bool TermsPlanner::isOwnDoing(const json::object& entry, const ClientTraffic& there,
                              const ClientTraffic& ours) const {
  if (there.ResetCount > ours.ResetCount && there.ExpiryTime > ours.ExpiryTime) return true;
  const Terms terms = termsIn(entry);
  return isEndedThere(entry, there, ours) && terms.ExpiryTime == ours.ExpiryTime && terms.Total == ours.Total;
}

// An older node doesn't tell by what it has ended him. He may have got new limits here since.
bool TermsPlanner::isEndedThere(const json::object& entry, const ClientTraffic& there,
                                const ClientTraffic& ours) const {
  const Terms terms = termsIn(entry);
  const auto hasSpent = [&](std::int64_t total) {
    return total > 0 && store::UsedTraffic(there.Up, there.Down) >= total;
  };
  const UnixMs date = DatesOf(entry).AreSingle() ? 0 : DateOf(entry);
  const bool hadExpired = terms.ExpiryTime > 0 && date >= terms.ExpiryTime;
  return !terms.Enable && (IsEndedByLimits(there) || date > context_.Latest || hadExpired ||
                           hasSpent(terms.Total) || hasSpent(ours.Total));
}

// Whether the node has renewed the client by itself since the last look. Say, it had counted two renewals of
// Ann and now reports three, while her terms have the date that they had, or that on which the renewal was
// due: so no operator has changed them since. What this panel has counted doesn't tell, as the node may go by
// another calendar, and an older one counts from zero for whoever is new there. If there were several
// renewals, it isn't known when the last one was due, but that has dated her end and her state alike.
bool TermsPlanner::isRenewal(const json::object& entry, const ReportedClient& reported,
                             const ClientTraffic& ours) {
  if (!reported.Known) return false;
  const NodeClientTraffic& known = reported.Known->Row;
  const std::int64_t count = reported.Row.ResetCount;
  const std::int64_t renewals = count - known.ResetCount.value_or(known.RowId ? count : 0);
  if (renewals <= 0) return false;
  const ValueDates dates = DatesOf(entry);
  const bool areAlike = dates.AreSingle() && dates.Of("expiryTime") == dates.Of("enable");
  return (renewals > 1 && areAlike) || isUndecidedSince(seen_->FindClient(ours.Email), entry) ||
         isUndecidedSince(here_->FindClient(ours.Email), entry);
}

// `before` is a form that the node had, or null. An older node, which knows no calendar but its own, dates a
// renewal by when it was made, a few seconds after it was due.
bool TermsPlanner::isUndecidedSince(const json::object* before, const json::object& entry) const {
  if (!before) return false;
  const auto dateOf = [](const json::object& form) {
    const ValueDates dates = DatesOf(form);
    return std::max({dates.Of("expiryTime"), dates.Of("totalGB"), dates.Of("enable")});
  };
  const UnixMs due = IntegerOf(At(*before, "expiryTime")), date = dateOf(entry);
  const UnixMs delay = plan_.Here.Node.HasOtherCalendar ? 60'000 : 0;
  return date <= dateOf(*before) || (due <= date && date - due <= delay);
}

void TermsPlanner::readSettings() {
  if (here_) return;
  here_ = ParseOrNone(inbound_.Here ? inbound_.Here->Settings.Text : "");
  seen_ = SettingsSeen(inbound_, plan_);
}

// Returns the client's form here, or null if another of his inbounds tells it, or if he is somebody new.
const json::object* TermsPlanner::findHere(const std::string& email) const {
  const auto other = plan_.Here.Others.find(email);
  const bool isOther = other != plan_.Here.Others.end() && !plan_.Here.HasClient(email);
  const json::object* entry = here_->FindClient(email);
  return !entry && isOther ? &other->second : entry;
}

void TermsPlanner::takeChanges(const ClientTraffic& there, const json::object& entry, ClientTraffic& ours) {
  const json::object* now = findHere(ours.Email);
  if (!now) return;
  Terms next = termsOf(ours);
  next.Enable |= IsEndedByLimits(ours);  // nobody has switched him off
  json::object here = *now;
  here["enable"] = next.Enable;
  const Rivals rivals(entry, here, seen_->FindClient(ours.Email), context_.Latest);
  // An operator who switches him dates that. Limits that end him don't, nor does a reset that lets him in.
  const UnixMs switched = DatesOf(entry).Of("enable");
  const bool isUndated = switched && switched <= DatesOf(here).Of("enable");
  Terms terms = termsIn(entry);
  const bool isByItself = isUndated && (!terms.Enable || IsSwitchedOff(ours));
  if (isByItself || isEndedThere(entry, there, ours)) terms.Enable = next.Enable;
  bool isAny = false;
  const auto merge = [&](auto term, const char* key) {
    if (terms.*term == next.*term || !rivals.CountsThere(key)) return;
    next.*term = terms.*term;
    isAny = true;
  };
  if (!hasBegun(entry, ours.Email)) {
    merge(&Terms::ExpiryTime, "expiryTime");
  } else if (next.ExpiryTime < 0) {  // the node has reckoned the end by its own clock
    next.ExpiryTime = std::max<UnixMs>(terms.ExpiryTime - plan_.Here.Node.ClockAheadSecs * 1000, 1);
    isAny = true;
  }
  merge(&Terms::Total, "totalGB");
  merge(&Terms::Enable, "enable");
  if (isAny) take(next, rivals.There(), ours);
}

void TermsPlanner::take(const Terms& terms, const ValueDates& dates, ClientTraffic& ours) {
  ours.ExpiryTime = terms.ExpiryTime;
  ours.Total = terms.Total;
  const bool isOver = (ours.ExpiryTime > 0 && ours.ExpiryTime <= context_.Latest) ||
                      (ours.Total > 0 && store::UsedTraffic(ours.Up, ours.Down) >= ours.Total);
  ours.Enable = terms.Enable && !isOver;
  if (ours.Enable) ours.EndedBy.clear();
  plan_.States.push_back({.Email = ours.Email,
                          .ExpiryTime = ours.ExpiryTime,
                          .Enable = ours.Enable,
                          .Total = ours.Total,
                          .Dates = dates});
  plan_.IsVisible = true;
}

}  // namespace

void TakeTerms(const MergeContext& context, InboundRow& inbound, MergePlan& plan) {
  TermsPlanner(context, inbound, plan).Run();
}

}  // namespace nodes
