#include "nodes/sync/plan_terms.h"

#include "base/json/json_members.h"
#include "changes/clients/inbound_clients.h"
#include "model/clients/dates.h"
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
  TermsPlanner(const MergeContext& context, const InboundRow& inbound, MergePlan& plan)
      : context_(context), inbound_(inbound), plan_(plan) {}

  std::unordered_set<std::string> Run() {
    std::unordered_map<std::string_view, const ReportedClient*> reported;
    for (const json::value& entry : inbound_.Settings->Entries()) {
      const auto row = plan_.Here.Rows.find(std::string(EmailOf(entry)));
      if (row == plan_.Here.Rows.end() || !entry.is_object() || plan_.Here.IsForeign(row->first)) continue;
      if (termsIn(entry.get_object()) == termsOf(row->second)) continue;
      if (reported.empty())
        for (const ReportedClient& client : plan_.There.Clients) reported.emplace(client.Row.Email, &client);
      const auto there = reported.find(row->first);
      if (there != reported.end()) compare(entry.get_object(), *there->second, row->second);
    }
    return std::move(ownDoings_);
  }

 private:
  void compare(const json::object& entry, const ReportedClient& reported, ClientTraffic& ours);
  bool isRenewal(const json::object& entry, const ReportedClient& reported, const ClientTraffic& ours);
  bool isUndecidedSince(const json::object* before, const json::object& entry) const;
  bool isOwnDoing(const json::object& entry, const ClientTraffic& there, const ClientTraffic& ours) const;
  bool isEndedThere(const json::object& entry, const ClientTraffic& there, const ClientTraffic& ours) const;
  void takeChanges(const json::object& entry, const ReportedClient& reported, ClientTraffic& ours);
  void take(const Terms& terms, const json::object& entry, ClientTraffic& ours);
  void readSettings();

  const MergeContext& context_;
  const InboundRow& inbound_;
  MergePlan& plan_;
  std::optional<SettingsDocument> here_, seen_;  // parsed when the first difference is found
  std::optional<SettingsDocument> lastLook_;  // whatever this panel has pushed since, or heard elsewhere
  std::unordered_set<std::string> ownDoings_;
};

void TermsPlanner::compare(const json::object& entry, const ReportedClient& reported, ClientTraffic& ours) {
  const ClientTraffic& there = reported.Row;
  if (ours.ExpiryTime < 0 && there.ExpiryTime > 0) return;  // his time has begun there; see ClientPlanner
  plan_.LacksRenewals |= there.ResetCount > ours.ResetCount && ours.ExpiryTime > 0 &&
                         ours.ExpiryTime <= context_.Latest && !plan_.Here.IsRenewedByNodes(ours.Email);
  if (isOwnDoing(entry, there, ours) || isRenewal(entry, reported, ours)) ownDoings_.insert(ours.Email);
  else takeChanges(entry, reported, ours);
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
  const bool hadExpired = terms.ExpiryTime > 0 && DateOf(entry) >= terms.ExpiryTime;
  return !terms.Enable && (IsEndedByLimits(there) || DateOf(entry) > context_.Latest || hadExpired ||
                           hasSpent(terms.Total) || hasSpent(ours.Total));
}

// Whether the node has renewed him since the last look, and no operator has decided anything since. It may go
// by another calendar, or have counted fewer renewals than this panel: an older one counts those of whoever
// is new there from zero. A renewal keeps the date of his form, unless it was due later.
bool TermsPlanner::isRenewal(const json::object& entry, const ReportedClient& reported,
                             const ClientTraffic& ours) {
  if (!reported.Known) return false;
  const NodeClientTraffic& known = reported.Known->Row;
  const std::int64_t count = reported.Row.ResetCount;
  if (count <= known.ResetCount.value_or(known.RowId ? count : 0)) return false;
  readSettings();
  if (!lastLook_) lastLook_ = ParseOrNone(inbound_.Seen ? inbound_.Seen->Settings : "");
  return isUndecidedSince(lastLook_->FindClient(known.Email), entry) ||
         isUndecidedSince(here_->FindClient(ours.Email), entry);
}

// `before` is a form that the node had, or null. An older one, which knows no calendar but its own, dates a
// renewal by when it was made, a few seconds after it was due.
bool TermsPlanner::isUndecidedSince(const json::object* before, const json::object& entry) const {
  if (!before) return false;
  const UnixMs due = IntegerOf(At(*before, "expiryTime")), date = DateOf(entry);
  const UnixMs delay = plan_.Here.Node.HasOtherCalendar ? 60'000 : 0;
  return date <= DateOf(*before) || (due <= date && date <= due + delay);
}

void TermsPlanner::readSettings() {
  if (here_) return;
  here_ = ParseOrNone(inbound_.Here->Settings.Text);
  seen_ = SettingsSeen(inbound_, plan_);
}

// Takes over each of his terms that was changed there only. Of one that both sides have changed, the later
// change counts. Earlier terms that are there again were put back by a master that hasn't heard of the
// change. The charge of an older panel dates the client anew when it ends him, but that is no change by an
// operator.
void TermsPlanner::takeChanges(const json::object& entry, const ReportedClient& reported,
                               ClientTraffic& ours) {
  readSettings();
  const json::object* before = seen_->FindClient(ours.Email);
  const json::object* now = here_->FindClient(ours.Email);
  const bool isAbsent = !reported.Absent.empty();
  if (isAbsent) now = &reported.Absent;
  if (!now) return;  // another of his inbounds tells it, or he is somebody new
  const bool isLater =
      !IsEndedByLimits(reported.Row) && (before || isAbsent ? IsNewer(entry, *now) : CountsMore(entry, *now));
  Terms there = termsIn(entry);
  if (!before) {
    if (isLater) take(there, entry, ours);
    return;
  }
  const Terms then = termsIn(*before);
  const bool isPutBack = !IsEndedByLimits(ours) && IsNewer(*before, entry);
  Terms next = termsOf(ours);
  next.Enable |= IsEndedByLimits(ours);  // nobody has switched him off
  // An operator who switches him dates his form anew. A reset, which lets in whom his limits had ended,
  // doesn't.
  const bool isUndated = DateOf(entry) && DateOf(entry) <= DateOf(*before);
  const bool isByItself = isUndated && (!there.Enable || IsSwitchedOff(ours));
  if (isByItself || isEndedThere(entry, reported.Row, ours)) there.Enable = then.Enable;
  bool isAny = false;
  const auto merge = [&](auto term) {
    if (there.*term == then.*term || there.*term == next.*term) return;
    if (next.*term == then.*term ? isPutBack : !isLater) return;
    next.*term = there.*term;
    isAny = true;
  };
  merge(&Terms::ExpiryTime);
  merge(&Terms::Total);
  merge(&Terms::Enable);
  if (isAny) take(next, entry, ours);
}

void TermsPlanner::take(const Terms& terms, const json::object& entry, ClientTraffic& ours) {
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
                          .DecidedAt = DateOf(entry)});
  plan_.IsVisible = true;
}

}  // namespace

std::unordered_set<std::string> TakeTerms(const MergeContext& context, const InboundRow& inbound,
                                          MergePlan& plan) {
  return TermsPlanner(context, inbound, plan).Run();
}

}  // namespace nodes
