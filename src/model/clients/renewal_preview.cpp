/*
 * Computes what automatic renewal would do for the given fields at the given moment, without
 * storing anything. PreviewClientRenewal checks the request, copies it into a temporary
 * ClientTraffic and passes that to the renewal functions of the traffic model. A monthly or weekly
 * rule yields a suggested expiry, whatever the current one is. If there is also a fixed expiry,
 * renew adds the dates around it and the number of renewals.
 */
#include "model/clients/renewal_preview.h"

#include "model/clients/rules.h"
#include "model/meanings.h"
#include "model/traffic/renewal.h"

namespace {

constexpr const char* noFutureExpiry = "calendar renewal could not find a future expiry\n";

Result<void> check(const ClientRenewalPreviewRequest& request) {
  TRY(ValidateClientRenewal(
      {.Reset = request.Reset, .ResetDay = request.ResetDay, .ResetWeekday = request.ResetWeekday}));
  TRY(ValidateClientResetMax(request.ResetMax));
  // ValidateClientRenewal looks at Reset only when it is positive, so negative values are caught
  // here. If both are negative, the error names reset.
  if (request.ResetCount < 0 || request.Reset < 0)
    return FailAt({request.Reset < 0 ? "reset" : "resetCount", "min", "0"},
                  "renewal preview reset and resetCount must not be negative\n");
  // Only the upper end is limited: a negative expiry is valid and means a delayed start.
  if (request.ExpiryTime > LatestRenewal)
    return FailAt({"expiryTime", "max"}, "expiryTime is out of range\n");
  return {};
}

// Expects a positive expiry and a rule that is set; the caller checks both.
Result<void> renew(const ClientTraffic& client, UnixMs now, const Calendar& calendar,
                   ClientRenewalPreview& preview) {
  const TimeZone& zone = calendar.Zone();
  const UnixMs day = CanonicalRenewalExpiry(client.ExpiryTime, RenewalRuleOf(client), calendar);
  // The canonical date is used if it is earlier than the expiry or at most a second later. An
  // expiry at 23:59:59 thus counts as the midnight that follows, while one that is 1001 ms short
  // of the canonical date stays as it is.
  const UnixMs end = day - client.ExpiryTime <= 1000 ? day : client.ExpiryTime;
  preview.RenewAt = FormatRfc3339(end, zone);
  // Rounds down to the last full second before the expiry: 5000 gives 4000, and 5001 gives 5000.
  preview.ValidThrough = FormatRfc3339((client.ExpiryTime - 1) / 1000 * 1000, zone);
  // Looking from just after the end previews the next renewal even while the period still runs. If
  // it ended long ago, now is later, and several renewals may be counted.
  const CaughtUp next = CatchUpClientRenewal(client, std::max(now, end + 1), calendar);
  // No renewals is a proper answer once the limit is reached, as with ResetMax 3 and ResetCount 3.
  // A ResetMax of 0 sets no limit. A weekly rule that has renewals left but finds none is an
  // error.
  const bool isUsedUp = client.ResetMax > 0 && client.ResetCount >= client.ResetMax;
  if (next.Renewals == 0 && client.ResetWeekday > 0 && !isUsedUp) return Fail("{}", noFutureExpiry);
  preview.Renewals = next.Renewals;
  preview.CanRenew = next.Renewals > 0 && next.Expiry > end && next.Expiry > now;
  if (next.Renewals > 0) preview.NextExpiry = FormatRfc3339(next.Expiry, zone);
  return {};
}

}  // namespace

Result<ClientRenewalPreview> PreviewClientRenewal(const ClientRenewalPreviewRequest& request, UnixMs now,
                                                  const Calendar& calendar) {
  TRY(check(request));
  ClientRenewalPreview preview{.TimeZone = calendar.Zone().Name(), .DelayedStart = request.ExpiryTime < 0};
  const ClientTraffic client{.ExpiryTime = request.ExpiryTime,
                             .Reset = request.Reset,
                             .ResetDay = request.ResetDay,
                             .ResetWeekday = request.ResetWeekday,
                             .ResetMax = request.ResetMax,
                             .ResetCount = request.ResetCount};
  const RenewalRule rule = RenewalRuleOf(client);
  if (rule.ResetDay > 0 || rule.ResetWeekday > 0) {
    preview.SuggestedExpiryTime = NextClientRenewal(now, rule, calendar);
    // A date that isn't after now means that the search found nothing usable, so it is not offered
    // as a suggestion.
    if (preview.SuggestedExpiryTime <= now) return Fail("{}", noFutureExpiry);
    preview.SuggestedExpiry = FormatRfc3339(preview.SuggestedExpiryTime, calendar.Zone());
  }
  // An expiry of 0 or a delayed start has no end to renew from, so the preview then holds the
  // suggestion at most.
  if (client.ExpiryTime > 0 && rule.IsSet()) TRY(renew(client, now, calendar, preview));
  return preview;
}

std::span<const Field> ClientRenewalPreviewRequest::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientRenewalPreviewRequest::ExpiryTime>("expiryTime").Means(EndMeaning),
      Key<&ClientRenewalPreviewRequest::Reset>("reset").Means(ResetMeaning),
      Key<&ClientRenewalPreviewRequest::ResetDay>("resetDay").Means(ResetDayMeaning),
      Key<&ClientRenewalPreviewRequest::ResetWeekday>("resetWeekday").Means(ResetWeekdayMeaning),
      Key<&ClientRenewalPreviewRequest::ResetMax>("resetMax").Means(ResetMaxMeaning),
      Key<&ClientRenewalPreviewRequest::ResetCount>("resetCount").Means("renewals so far"),
  };
  return fields;
}

std::span<const Field> ClientRenewalPreview::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientRenewalPreview::TimeZone>("timeZone"),
      Key<&ClientRenewalPreview::RenewAt>("renewAt"),
      Key<&ClientRenewalPreview::ValidThrough>("validThrough"),
      Key<&ClientRenewalPreview::NextExpiry>("nextExpiry"),
      Key<&ClientRenewalPreview::SuggestedExpiryTime>("suggestedExpiryTime")
          .Means("the next day that the rule names: Unix time in milliseconds"),
      Key<&ClientRenewalPreview::SuggestedExpiry>("suggestedExpiry"),
      Key<&ClientRenewalPreview::Renewals>("renewals"),
      Key<&ClientRenewalPreview::CanRenew>("canRenew"),
      Key<&ClientRenewalPreview::DelayedStart>("delayedStart"),
  };
  return fields;
}
