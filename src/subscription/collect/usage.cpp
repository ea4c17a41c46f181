#include "subscription/collect/usage.h"

#include "base/text/text.h"
#include "store/traffic/counters.h"
#include "subscription/collect/remark.h"

namespace subscription {
namespace {

// Returns the client's traffic row, completed from the directory, with the expiry as a point in time.
ClientTraffic limitsOf(const store::Subscriber& subscriber, UnixMs now) {
  const ClientTraffic& row = *subscriber.Traffic;
  const ClientRecord& record = subscriber.Record;
  const UnixMs expiry = row.ExpiryTime ? row.ExpiryTime : record.ExpiryTime;
  return {
      .Up = row.Up,
      .Down = row.Down,
      .ExpiryTime = expiry < 0 ? now - std::max(expiry, -db::LargestCounter) : expiry,
      .Total = row.Total ? row.Total : record.TotalGB,
      .ResetDay = expiry > 0 ? record.ResetDay : 0,
      .EndedBy = row.EndedBy,
      .LastOnline = row.LastOnline,
  };
}

bool beginsMonth(UnixMs moment, const TimeZone& zone) {
  const CivilTime time = zone.At(moment);
  return moment % 1000 == 0 && time.Day == 1 && time.Hour == 0 && time.Minute == 0 && time.Second == 0;
}

// The hindrances that are told without a template of the settings. Whoever updates his app knows an ended
// certificate by then, and has his device among the allowed ones.
constexpr struct {
  std::string_view Reason;
  bool Lasts;
} notices[] = {{Hindrance::Off, true},        {Hindrance::NoServer, true},     {Hindrance::InboundOff, true},
               {Hindrance::BeyondIPs, false}, {Hindrance::CoreStopped, false}, {Hindrance::ServerAway, false},
               {Hindrance::LeftOut, false}};

// A time of day after Persian or Arabic words would turn around without this mark (U+200E).
constexpr std::string_view leftToRight = "\xE2\x80\x8E";

}  // namespace

ClientTraffic AggregateTraffic(const std::vector<const store::Subscriber*>& subscribers, UnixMs now) {
  std::optional<ClientTraffic> sum;
  for (const store::Subscriber* subscriber : subscribers) {
    if (!subscriber->Traffic) continue;
    const ClientTraffic one = limitsOf(*subscriber, now);
    if (!sum) {
      sum = one;
      continue;
    }
    sum->Up = store::UsedTraffic(sum->Up, one.Up);
    sum->Down = store::UsedTraffic(sum->Down, one.Down);
    sum->Total = sum->Total && one.Total ? store::UsedTraffic(sum->Total, one.Total) : 0;
    if (sum->ExpiryTime != one.ExpiryTime) sum->ExpiryTime = 0;
    if (sum->ResetDay != one.ResetDay) sum->ResetDay = 0;
    if (sum->EndedBy != one.EndedBy) sum->EndedBy.clear();
    sum->LastOnline = std::max(sum->LastOnline, one.LastOnline);
  }
  return sum.value_or(ClientTraffic());
}

std::string SubscriptionUserinfo(const ClientTraffic& traffic, const std::optional<TimeZone>& calendar) {
  const bool endsWithMonth = calendar && traffic.ResetDay == 1 && traffic.ExpiryTime > 0 &&
                             beginsMonth(traffic.ExpiryTime, *calendar);
  return fmt::format("upload={}; download={}; total={}; expire={}", traffic.Up, traffic.Down, traffic.Total,
                     traffic.ExpiryTime / 1000 - (endsWithMonth ? 1 : 0));
}

InfoEntry ResolveInfoNodeRemark(const InfoTemplates& templates, const Client& client,
                                const ClientTraffic& traffic, const ClientService& service, UnixMs now) {
  const auto expand = [&](const std::string& text, const char* ifBlank) {
    std::string name =
        ExpandRemarkVars(text, {.Client = client, .Traffic = traffic, .Now = now, .Zone = templates.Zone});
    return Trim(name).empty() ? ifBlank : name;
  };
  const std::string reason = service.Hindrances.empty() ? "" : service.Hindrances.front().Reason;
  if (reason == Hindrance::Ended) return {InfoEntry::Expired, expand(templates.Expired, "Expired")};
  if (reason == Hindrance::UsedUp)
    return {InfoEntry::Depleted, expand(templates.Depleted, "Traffic Depleted")};
  for (const auto& notice : notices) {
    if (notice.Reason != reason || (service.IsServed && reason != Hindrance::BeyondIPs)) continue;
    const std::string words = templates.WordsFor(reason);
    if (notice.Lasts) return {InfoEntry::Unserved, expand(fmt::format("🚫 {{{{EMAIL}}}} | {}", words), "")};
    const std::string minute = FormatTime(now, templates.Zone).substr(0, 16);
    return {InfoEntry::Info,
            expand(fmt::format("⚠️ {{{{EMAIL}}}} | {} | {}{}", words, leftToRight, minute), "")};
  }
  std::string name = expand(templates.Active, "");
  return {name.empty() ? InfoEntry::None : InfoEntry::Info, name};
}

}  // namespace subscription
