// The traffic and expiry of a subscription as a whole, and the two places where apps see them.
#pragma once

#include "base/time/time_zone.h"
#include "store/views/subscription.h"
#include "subscription/collect/content.h"

namespace subscription {

// Adds up the clients' traffic rows. The sum has a quota only if every client has one, and an expiry or
// EndedBy only if all have the same. A delayed start is counted from now.
ClientTraffic AggregateTraffic(const std::vector<const store::Subscriber*>& subscribers, UnixMs now);

// Returns "upload=1; download=2; total=3; expire=4". With `calendar`, a monthly renewal at the start of a
// month is reported one second early, so that apps show the last day of the month before.
std::string SubscriptionUserinfo(const ClientTraffic& traffic, const std::optional<TimeZone>& calendar);

// Templates for the name of the info entry.
struct InfoTemplates {
  std::string Active;
  std::string Expired;
  std::string Depleted;
  TimeZone Zone = TimeZone::Utc();  // for dates
  std::function<std::string(std::string_view reason)> WordsFor;  // a hindrance without a template
};

// `client` supplies the email and the subscription id for the templates. Apps keep the entry for hours, so
// what may pass by itself is told with its time.
InfoEntry ResolveInfoNodeRemark(const InfoTemplates& templates, const Client& client,
                                const ClientTraffic& traffic, const ClientService& service, UnixMs now);

}  // namespace subscription
