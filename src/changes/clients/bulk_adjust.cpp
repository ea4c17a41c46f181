/*
 * Moves the expiry and quota of many clients and sets their flow, ad tag and device limit.
 * BulkAdjust turns the request into Wishes and gives a Selection the four steps of an Adjustment:
 * Plan computes the new limits, Where picks the inbounds to edit, Edit changes entries, and Finish
 * updates the clients' own rows. The steps share state: limits_ comes from Plan, while flow_ and
 * adTag_ are collected by Edit and tell Finish who has changed. Reports and counts are read after
 * the selection's change, as they rest on what the steps left behind.
 */
#include "base/text/text.h"
#include "base/threads/guarded.h"
#include "changes/clients/bulk.h"
#include "changes/clients/fit.h"
#include "model/clients/dates.h"
#include "model/clients/rules.h"
#include "model/protocols/credentials.h"
#include "model/protocols/readable.h"
#include "store/clients/devices.h"
#include "store/panel/made_changes.h"
#include "store/traffic/calendars.h"
#include "store/traffic/limits.h"

namespace changes {
namespace {

using Emails = std::vector<std::string>;
using People = std::unordered_set<std::string>;

// The request in a checked form. An absent text leaves the value alone, an empty one removes it.
// Equality with a default object means that nothing is wanted.
struct Wishes {
  std::int64_t Days = 0;
  std::int64_t Time = 0;  // the same in ms
  std::int64_t Bytes = 0;
  std::optional<std::string> Flow;
  std::optional<std::string> AdTag;
  std::optional<std::int64_t> LimitHwid;

  bool operator==(const Wishes&) const = default;
};

Result<Wishes> wishesOf(const BulkAdjustment& adjustment) {
  Wishes wishes{.Days = adjustment.AddDays, .Bytes = adjustment.AddBytes, .LimitHwid = adjustment.LimitHwid};
  // A day is 86,400,000 ms, so 30 days give 2,592,000,000. The product overflows beyond
  // 106,751,991,167 days in either direction.
  if (__builtin_mul_overflow(adjustment.AddDays, 86'400'000, &wishes.Time))
    return FailAt({"addDays", "range"}, "addDays is out of range\n");
  const std::string flow = Trim(adjustment.Flow);
  if (flow == "none") wishes.Flow = "";
  else if (!flow.empty()) {
    // Checked as for a vless client, whatever inbounds the clients are on. Whether an inbound
    // takes the flow is decided in adjust.
    TRY(CheckReadable("vless", Client{.Flow = flow}));
    wishes.Flow = flow;
  }
  const std::string adTag = Trim(adjustment.AdTag);
  if (adTag == "none") wishes.AdTag = "";
  else if (!adTag.empty()) {
    TRY(CheckAdTag(adTag));
    wishes.AdTag = LowerAscii(adTag);
  }
  // A device limit of 0 is still a wish, as the optional then has a value. Texts of mere spaces
  // are none.
  if (wishes == Wishes()) return FailAt({"addDays", "required"}, "no adjustment specified\n");
  return wishes;
}

// Why a limit can't be changed.
struct Reasons {
  const char* Limit;  // the limit's key
  const char* Unlimited;
  const char* Exceeded;  // the limit would become zero or change its sign
  const char* Overflow;
  std::int64_t Highest = std::numeric_limits<std::int64_t>::max();  // a limit beyond it can only be reduced
};

// Adds `by` to a limit that may be negative, as a delayed expiry is. Zero means unlimited and
// can't be moved. The result must keep its sign: 5 moved by -5 gives 0, and -5 moved by 8 gives 3;
// both are refused as exceeded.
Result<std::int64_t> moved(std::int64_t value, std::int64_t by, const Reasons& reasons) {
  if (!value) return FailAt({reasons.Limit, "unlimited"}, "{}", reasons.Unlimited);
  std::int64_t sum = 0;
  const bool overflows = __builtin_add_overflow(value, by, &sum);
  // The bound applies only in the direction of the move. With Highest 100, 90 moved by 20 is
  // refused, and so is -90 moved by -20, but 150 moved by -20 passes with 130, so a limit that is
  // already too high can be lowered.
  const bool isTooHigh = by > 0 ? sum > reasons.Highest : sum < -reasons.Highest;
  if (overflows || isTooHigh) return FailAt({reasons.Limit, "range"}, "{}", reasons.Overflow);
  if (sum == 0 || (sum > 0) != (value > 0))
    return FailAt({reasons.Limit, "exceeded"}, "{}", reasons.Exceeded);
  return sum;
}

void note(Guarded<People>& takers, const std::string& email) {
  const auto people = takers.Lock();
  people->insert(email);
}

// Serves one bulk operation. It keeps a reference to the selection, which must outlive it, and
// copies of the wishes and the calendar.
class Adjustment {
 public:
  // Days are added to an end that is no earlier than `earliestEnd`.
  Adjustment(Wishes wishes, const Calendar& calendar, UnixMs earliestEnd, Selection& selection)
      : wishes_(std::move(wishes)), calendar_(calendar), earliestEnd_(earliestEnd), selection_(selection) {}

  // See Selection::Operation.
  void Plan();
  InboundIds Where(const ClientRecord& client, const InboundIds& attached) const;
  Selection::People Edit(ClientsEdit& edit, const Selection::People& people);
  Result<void> Finish(store::Write& write);

  // Reports whose inbounds don't take the flow or the ad tag. Call it when all is done.
  void ReportUnsupported();

  // How many clients were changed in any way, without those who are left out.
  std::int64_t Adjusted() const { return adjusted_; }

  // Returns the clients that have new limits.
  Emails Limited() const;

  // Whether a client with new limits was off.
  bool MayLetGoOn() const;

  std::vector<SkippedClient> Skipped() const { return selection_.Skipped(changed_); }

 private:
  void plan(const ClientRecord& client);
  ValueKeys adjust(ClientsEdit& edit, bool carriesFlow, const std::string& email, json::object& client);

  const Wishes wishes_;
  const Calendar calendar_;
  const UnixMs earliestEnd_;
  Selection& selection_;
  std::unordered_map<std::string, store::ClientLimits> limits_;  // new ones, by email
  std::int64_t adjusted_ = 0;
  People changed_;  // those who are left out included

  // The clients with an inbound that has taken the flow or the ad tag. Parallel edits fill them.
  Guarded<People> flow_;
  Guarded<People> adTag_;
};

void Adjustment::Plan() {
  // Begins anew, so that a repeated plan keeps no limits or takers of an earlier run.
  limits_.clear();
  flow_.Set({});
  adTag_.Set({});
  for (const ClientRecord& client : selection_.Clients()) plan(client);
}

// Expiry and quota are judged separately: if one can't move, this is reported and the other still
// changes.
void Adjustment::plan(const ClientRecord& client) {
  store::ClientLimits limits{.Email = client.Email};
  const auto change = [&](std::int64_t value, std::int64_t by, const Reasons& reasons) {
    const auto changed = moved(value, by, reasons);
    if (!changed) selection_.Report(client.Email, changed.error());
    return changed ? std::optional(*changed) : std::nullopt;
  };
  if (wishes_.Time) {
    // A negative expiry is a delay, so it grows by moving away from zero. For a delay of 10 days,
    // -864,000,000, adding 5 days subtracts 432,000,000 and gives -1,296,000,000. Taking 10 days
    // away gives 0 and is refused.
    const bool isDelayed = client.ExpiryTime < 0;
    const char* exceeded = isDelayed ? "reduction exceeds delay window" : "reduction exceeds remaining time";
    const bool isAdded = client.ExpiryTime > 0 && wishes_.Days > 0;
    // Matters when days are added to an end that has passed. With an end of 1,000 and an earliest
    // end of 5,000 counting starts at 5,000; with an earliest end of 0 it starts at 1,000. A
    // reduction always starts from the real end.
    const UnixMs end = isAdded ? std::max(client.ExpiryTime, earliestEnd_) : client.ExpiryTime;
    limits.ExpiryTime =
        change(end, isDelayed ? -wishes_.Time : wishes_.Time,
               {"expiryTime", "unlimited expiry", exceeded, "addDays is out of range", LatestExpiry});
    // The sum with days of 24 hours serves for the checks above; the value that is kept comes from
    // the calendar. The comparison is false for a refused change, which has no value, and for a
    // delay, which keeps its plain sum.
    if (limits.ExpiryTime > 0) limits.ExpiryTime = calendar_.DaysAfter(end, wishes_.Days);
  }
  if (wishes_.Bytes)
    limits.Total = change(
        client.TotalGB, wishes_.Bytes,
        {"totalGB", "unlimited traffic", "reduction exceeds remaining quota", "addBytes is out of range"});
  // Being in the map means that at least one limit has moved; the other steps rely on this.
  if (limits.ExpiryTime || limits.Total) limits_[client.Email] = limits;
}

// Entries have no device limit, and nothing changes in them for a client whose quota or expiry can't move.
InboundIds Adjustment::Where(const ClientRecord& client, const InboundIds& attached) const {
  Wishes ofEntries = wishes_;
  ofEntries.LimitHwid.reset();
  if (!limits_.contains(client.Email)) ofEntries.Days = ofEntries.Time = ofEntries.Bytes = 0;
  // If only a device limit is wanted, the rest equals the default, no inbound is edited, and
  // Finish does all the work.
  return ofEntries == Wishes() ? InboundIds() : attached;
}

Selection::People Adjustment::Edit(ClientsEdit& edit, const Selection::People& people) {
  const bool carriesFlow = CarriesFlow(edit.Inbound, edit.Settings.Root());
  // Set only for a flow on an inbound that carries it, its removal included. New limits or an ad
  // tag don't set it.
  edit.ConcernsCore = carriesFlow && wishes_.Flow;
  return ChangeEntries(edit, people, [&](const std::string& email, json::object& client) {
    const ValueKeys changed = adjust(edit, carriesFlow, email, client);
    // Only the keys that were written get a new decision date, and an untouched entry is reported
    // as unchanged.
    if (!changed.empty()) DateDecision(client, changed, edit.Now);
    return !changed.empty();
  });
}

// Returns the keys of the values that the client gets.
ValueKeys Adjustment::adjust(ClientsEdit& edit, bool carriesFlow, const std::string& email,
                             json::object& client) {
  ValueKeys changed;
  // Writes the value and records its key in one step, so the dates can't miss a value.
  const auto set = [&](const char* key, const auto& value) {
    client[key] = value;
    changed.emplace_back(key);
  };
  if (const auto limits = limits_.find(email); limits != limits_.end()) {
    if (limits->second.ExpiryTime) set("expiryTime", *limits->second.ExpiryTime);
    if (limits->second.Total) set("totalGB", *limits->second.Total);
  }
  if (wishes_.Flow) {
    // Any inbound accepts the removal of a flow, but only one that carries flows accepts a new
    // one.
    const bool takes = carriesFlow || wishes_.Flow->empty();
    if (takes && FindText(client, "flow") != *wishes_.Flow) set("flow", *wishes_.Flow);
    // Noted even if the entry had this flow already: the client then counts as adjusted and isn't
    // reported as unsupported.
    if (takes) note(flow_, email);
  }
  if (wishes_.AdTag) {
    const bool takes = edit.Inbound.Protocol == "mtproto";
    if (takes) set("adTag", *wishes_.AdTag);
    if (takes) note(adTag_, email);
  }
  return changed;
}

// Gathers all rows first and writes afterwards. Clients who got nothing are passed over, and if
// none is left the step fails before it has written anything.
Result<void> Adjustment::Finish(store::Write& write) {
  std::vector<store::ClientLimits> limits;
  Emails tagged;
  std::vector<store::DeviceLimit> devices;
  // Copies, so the loop needs no lock.
  const People flow = flow_.Get(), adTag = adTag_.Get();
  adjusted_ = 0;
  changed_.clear();
  for (const ClientRecord& client : selection_.Affected()) {
    const std::string& email = client.Email;
    const auto own = limits_.find(email);
    if (own != limits_.end()) {
      limits.push_back(own->second);
      // The date is put on the copy for the store; the plan in limits_ stays as it is.
      limits.back().DecidedAt = selection_.DateWithoutEntry(client, write.Now);
    }
    if (adTag.contains(email)) tagged.push_back(email);
    const bool isLeftOut = selection_.IsLeftOut(email);
    // Someone who is left out gets no device limit, though his planned limits and ad tag are still
    // written.
    const bool hasDevices = wishes_.LimitHwid && !isLeftOut;
    if (hasDevices) devices.push_back({email, *wishes_.LimitHwid});
    if (own == limits_.end() && !adTag.contains(email) && !flow.contains(email) && !hasDevices) continue;
    changed_.insert(email);
    // Adds 1 or 0. If three clients get new limits and one of them is left out, changed_ has three
    // and adjusted_ is 2.
    adjusted_ += !isLeftOut;
  }
  if (changed_.empty()) return FailAs(store::NothingMade, "nobody has changed");
  TRY(store::SetClientLimits(write, limits));
  // The wish has a value here, as adjust notes takers of an ad tag only if one is wanted.
  if (!tagged.empty()) TRY(store::SetClientsAdTag(write, tagged, *wishes_.AdTag));
  if (!devices.empty()) TRY(store::SetDeviceLimits(write, devices));
  return {};
}

Emails Adjustment::Limited() const {
  Emails emails;
  // limits_ is only the plan; a client in it who is not among the affected has no new limits.
  for (const ClientRecord& client : selection_.Affected())
    if (limits_.contains(client.Email)) emails.push_back(client.Email);
  return emails;
}

bool Adjustment::MayLetGoOn() const {
  return std::ranges::any_of(selection_.Clients(), [&](const ClientRecord& client) {
    return !client.Enable && limits_.contains(client.Email);
  });
}

void Adjustment::ReportUnsupported() {
  const auto report = [&](const char* key, const People& takers) {
    // FailAt gives an unexpected, whose value() is the error itself.
    const Error unsupported = FailAt({key, "unsupported"}, "{} not supported on inbound", key).value();
    // One inbound that takes the value is enough for a client not to be reported.
    for (const ClientRecord& client : selection_.Clients())
      if (!takers.contains(client.Email)) selection_.Report(client.Email, unsupported);
  };
  // Removing a flow is accepted everywhere, so there is nobody to report. An ad tag needs an
  // mtproto inbound even for its removal.
  if (wishes_.Flow && !wishes_.Flow->empty()) report("flow", flow_.Get());
  if (wishes_.AdTag) report("adTag", adTag_.Get());
}

}  // namespace

Result<BulkAdjustResult> BulkClients::BulkAdjust(const Emails& emails, const BulkAdjustment& wanted) {
  return ChangingClients(hooks_, [&]() -> Result<BulkAdjustResult> {
    // Comes before the request is checked, so an empty list succeeds whatever the adjustment says.
    if (emails.empty()) return BulkAdjustResult();
    // Done before the clients are locked, so a bad request doesn't hold up others.
    const Wishes wishes = TRY(wishesOf(wanted));
    const auto calendars = TRY(store::Calendars::Read(database_, settings_, clock_()));
    const auto turn = locks_.LockClients(emails);
    Selection selection(emails);
    // The clock is read once the turn has come, so time spent waiting doesn't count.
    Adjustment adjustment(wishes, calendars.Main(), wanted.FromNow ? clock_() : 0, selection);
    const Selection::Operation operation{
        .Plan = [&] { adjustment.Plan(); },
        .Where = [&](auto& client, auto& attached) { return adjustment.Where(client, attached); },
        .Edit = [&](ClientsEdit& edit, auto& people) -> Result<Selection::People> {
          return adjustment.Edit(edit, people);
        },
        .Finish = [&](store::Write& write) { return adjustment.Finish(write); },
    };
    TRY(selection.Change(turn, inbounds_, operation));
    // Must come before Skipped() is read below, as it adds to the selection's reports.
    adjustment.ReportUnsupported();
    // Needed only if someone who was off has new limits, as these may let him on again.
    if (adjustment.MayLetGoOn()) hooks_.EnforceLimits();
    return BulkAdjustResult{.Adjusted = adjustment.Adjusted(),
                            .Skipped = adjustment.Skipped(),
                            .StillOff = FindStillOff(database_, adjustment.Limited(), clock_())};
  });
}

}  // namespace changes
