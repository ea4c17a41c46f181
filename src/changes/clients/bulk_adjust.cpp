#include <mutex>

#include "base/text.h"
#include "changes/clients/fanout.h"
#include "changes/clients/fit.h"
#include "changes/clients/selection.h"
#include "model/clients/rules.h"
#include "model/protocols/credentials.h"
#include "model/protocols/readable.h"
#include "store/clients/devices.h"
#include "store/directory/rows.h"
#include "store/traffic/limits.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

using Emails = std::vector<std::string>;
using People = std::unordered_set<std::string>;

struct Wishes {
  std::int64_t Time = 0;  // ms
  std::int64_t Bytes = 0;
  std::optional<std::string> Flow;
  std::optional<std::string> AdTag;
  std::optional<std::int64_t> LimitHwid;

  bool NeedAnInbound() const { return Flow || AdTag; }
};

Result<Wishes> wishesOf(const BulkAdjustment& adjustment) {
  Wishes wishes{.Bytes = adjustment.AddBytes, .LimitHwid = adjustment.LimitHwid};
  if (__builtin_mul_overflow(adjustment.AddDays, 86'400'000, &wishes.Time))
    return Fail("addDays is out of range\n");
  const std::string flow = Trim(adjustment.Flow);
  if (flow == "none") wishes.Flow = "";
  else if (!flow.empty()) {
    TRY(CheckReadable("vless", Client{.Flow = flow}));
    wishes.Flow = flow;
  }
  const std::string adTag = Trim(adjustment.AdTag);
  if (adTag == "none") wishes.AdTag = "";
  else if (!adTag.empty()) {
    TRY(CheckAdTag(adTag));
    wishes.AdTag = LowerAscii(adTag);
  }
  if (!wishes.Time && !wishes.Bytes && !wishes.LimitHwid && !wishes.NeedAnInbound())
    return Fail("no adjustment specified\n");
  return wishes;
}

// Why a limit can't be changed.
struct Reasons {
  const char* Unlimited;
  const char* Exceeded;  // the limit would become zero or change its sign
  const char* Overflow;
  std::int64_t Highest = std::numeric_limits<std::int64_t>::max();  // a limit beyond it can only be reduced
};

Result<std::int64_t> moved(std::int64_t value, std::int64_t by, const Reasons& reasons) {
  if (!value) return Fail("{}", reasons.Unlimited);
  std::int64_t sum = 0;
  const bool overflows = __builtin_add_overflow(value, by, &sum);
  const bool isTooHigh = by > 0 ? sum > reasons.Highest : sum < -reasons.Highest;
  if (overflows || isTooHigh) return Fail("{}", reasons.Overflow);
  if (sum == 0 || (sum > 0) != (value > 0)) return Fail("{}", reasons.Exceeded);
  return sum;
}

// For a flow or an ad tag: the clients with an inbound that accepted it, and those with one that doesn't
// support it.
struct Takers {
  People Took;
  People Refused;

  void Add(const std::string& email, bool took) { (took ? Took : Refused).insert(email); }
};

class Adjustment {
 public:
  Adjustment(Wishes wishes, Selection& selection) : wishes_(std::move(wishes)), selection_(selection) {
    for (const ClientRecord& client : selection.Clients()) plan(client);
  }

  std::vector<ClientRecord> ClientsOnInbounds() const;
  Selection::Change OnInbound(ClientsEdit& edit, UnixMs now);
  Emails WithNewLimits() const;  // without the clients that are left out

  // Adds the time to the expiries that the charge has set since the clients were read. Returns whether there
  // are any.
  Result<bool> FollowCharge(db::Handle& handle);

  // Returns how many clients were adjusted in any way.
  Result<std::int64_t> Store(store::Write& write) const;
  std::vector<SkippedClient> Skipped() const;

 private:
  void plan(const ClientRecord& client);
  bool adjust(ClientsEdit& edit, bool carriesFlow, const std::string& email, json::object& client);
  void reportRefused(const Takers& takers, const char* reason, std::vector<SkippedClient>& skipped) const;

  const Wishes wishes_;
  Selection& selection_;
  std::unordered_map<std::string, store::ClientLimits> limits_;  // new ones, by email

  std::mutex mutex_;  // guards flow_ and adTag_, which parallel edits fill
  Takers flow_;
  Takers adTag_;
};

void Adjustment::plan(const ClientRecord& client) {
  store::ClientLimits limits{.Email = client.Email};
  const auto change = [&](std::int64_t value, std::int64_t by, const Reasons& reasons) {
    const auto changed = moved(value, by, reasons);
    if (!changed) selection_.Report(client.Email, changed.error().Text);
    return changed ? std::optional(*changed) : std::nullopt;
  };
  if (wishes_.Time) {
    const bool isDelayed = client.ExpiryTime < 0;
    const char* exceeded = isDelayed ? "reduction exceeds delay window" : "reduction exceeds remaining time";
    limits.ExpiryTime = change(client.ExpiryTime, isDelayed ? -wishes_.Time : wishes_.Time,
                               {"unlimited expiry", exceeded, "addDays is out of range", LatestExpiry});
  }
  if (wishes_.Bytes)
    limits.Total =
        change(client.TotalGB, wishes_.Bytes,
               {"unlimited traffic", "reduction exceeds remaining quota", "addBytes is out of range"});
  if (limits.ExpiryTime || limits.Total) limits_[client.Email] = limits;
}

Result<bool> Adjustment::FollowCharge(db::Handle& handle) {
  if (!wishes_.Time) return false;
  const auto records = TRY(store::ClientRecordsByEmail(handle, WithNewLimits()));
  bool isOutdated = false;
  for (const ClientRecord& client : selection_.Clients()) {
    const auto record = records.find(client.Email);
    if (record == records.end() || record->second.ExpiryTime == client.ExpiryTime) continue;
    limits_.erase(client.Email);
    plan(record->second);
    isOutdated = true;
  }
  return isOutdated;
}

std::vector<ClientRecord> Adjustment::ClientsOnInbounds() const {
  std::vector<ClientRecord> clients = selection_.Clients();
  if (!wishes_.NeedAnInbound())
    std::erase_if(clients, [&](const ClientRecord& client) { return !limits_.contains(client.Email); });
  return clients;
}

Selection::Change Adjustment::OnInbound(ClientsEdit& edit, UnixMs now) {
  edit.Applied = Applied::NotByTheCore;
  const bool carriesFlow = CarriesFlow(edit.Inbound, edit.Settings.Root());
  return [=, this, &edit](const std::string& email, json::object& client) {
    if (!adjust(edit, carriesFlow, email, client)) return false;
    client["updated_at"] = now;
    return true;
  };
}

bool Adjustment::adjust(ClientsEdit& edit, bool carriesFlow, const std::string& email, json::object& client) {
  const std::lock_guard lock(mutex_);
  bool took = false;
  if (const auto limits = limits_.find(email); limits != limits_.end()) {
    if (limits->second.ExpiryTime) client["expiryTime"] = *limits->second.ExpiryTime;
    if (limits->second.Total) client["totalGB"] = *limits->second.Total;
    took = true;
  }
  if (wishes_.Flow) {
    const bool takes = carriesFlow || wishes_.Flow->empty();
    if (takes && FindText(client, "flow") != *wishes_.Flow) {
      client["flow"] = *wishes_.Flow;
      edit.Applied = Applied::ByRestart;
    }
    flow_.Add(email, takes);
    took |= takes;
  }
  if (wishes_.AdTag) {
    const bool takes = edit.Inbound.Protocol == "mtproto";
    if (takes) client["adTag"] = *wishes_.AdTag;
    adTag_.Add(email, takes);
    took |= takes;
  }
  return took;
}

Emails Adjustment::WithNewLimits() const {
  Emails emails;
  for (const ClientRecord& client : selection_.Remaining())
    if (limits_.contains(client.Email)) emails.push_back(client.Email);
  return emails;
}

Result<std::int64_t> Adjustment::Store(store::Write& write) const {
  std::vector<store::ClientLimits> limits;
  Emails tagged;
  std::vector<store::DeviceLimit> devices;
  std::int64_t adjusted = 0;
  for (const ClientRecord& client : selection_.Affected()) {
    const std::string& email = client.Email;
    const auto own = limits_.find(email);
    if (own != limits_.end()) limits.push_back(own->second);
    if (adTag_.Took.contains(email)) tagged.push_back(email);
    if (selection_.IsLeftOut(email)) continue;
    if (wishes_.LimitHwid) devices.push_back({email, *wishes_.LimitHwid});
    adjusted += own != limits_.end() || adTag_.Took.contains(email) || flow_.Took.contains(email) ||
                wishes_.LimitHwid;
  }
  TRY(store::SetClientLimits(write, limits));
  if (!tagged.empty()) TRY(store::SetClientsAdTag(write, tagged, *wishes_.AdTag));
  if (!devices.empty()) TRY(store::SetClientLimitHwids(write, devices));
  return adjusted;
}

void Adjustment::reportRefused(const Takers& takers, const char* reason,
                               std::vector<SkippedClient>& skipped) const {
  for (const ClientRecord& client : selection_.Clients())
    if (takers.Refused.contains(client.Email) && !takers.Took.contains(client.Email) &&
        !selection_.IsReported(client.Email))
      skipped.push_back({client.Email, reason});
}

std::vector<SkippedClient> Adjustment::Skipped() const {
  std::vector<SkippedClient> skipped = selection_.Skipped();
  reportRefused(flow_, "flow not supported on inbound", skipped);
  reportRefused(adTag_, "adTag not supported on inbound", skipped);
  return skipped;
}

// Returns the clients that were disabled for their quota or expiry.
Result<Emails> emailsSwitchedOff(db::Handle& handle, const Emails& emails, UnixMs now) {
  Emails depleted = TRY(store::DepletedEmails(handle, emails, now));
  const People disabled = TRY(store::TrafficDisabledEmails(handle, depleted));
  std::erase_if(depleted, [&](const std::string& email) { return !disabled.contains(email); });
  return depleted;
}

Result<Emails> notDepleted(db::Handle& handle, Emails emails, UnixMs now) {
  const Emails depleted = TRY(store::DepletedEmails(handle, emails, now));
  const People still(depleted.begin(), depleted.end());
  std::erase_if(emails, [&](const std::string& email) { return still.contains(email); });
  return emails;
}

}  // namespace

Result<BulkAdjustResult> BulkClients::BulkAdjust(const Emails& emails, const BulkAdjustment& wanted) {
  return ChangingClients(hooks_, [&]() -> Result<BulkAdjustResult> {
    if (emails.empty()) return BulkAdjustResult();
    const Wishes wishes = TRY(wishesOf(wanted));
    const auto turn = locks_.LockClients(emails);
    Selection selection = TRY(Selection::Of(database_, emails));
    Adjustment adjustment(wishes, selection);
    std::int64_t adjusted = 0;
    Emails relieved;
    const auto edit = [&](ClientsEdit& inbound) {
      return adjustment.OnInbound(inbound, clock_() / 1000 * 1000);
    };
    const auto finish = [&](store::Write& write) -> Result<void> {
      Emails switchedOff = TRY(emailsSwitchedOff(write, adjustment.WithNewLimits(), write.Now));
      adjusted = TRY(adjustment.Store(write));
      relieved = TRY(notDepleted(write, std::move(switchedOff), write.Now));
      return {};
    };
    const auto replan = [&](db::Handle& handle) { return adjustment.FollowCharge(handle); };
    TRY(selection.ChangeOnInbounds(database_, inbounds_, adjustment.ClientsOnInbounds(), edit, finish,
                                   replan));
    if (!relieved.empty()) TRY(Partly(BulkSetEnable(turn, relieved, true)));
    return BulkAdjustResult{.Adjusted = adjusted, .Skipped = adjustment.Skipped()};
  });
}

}  // namespace changes
