// Previews the automatic renewal of a client that is not saved yet.
#pragma once

#include "base/json/fields.h"
#include "model/traffic/calendar.h"

// Members mean the same as in ClientTraffic (model/traffic/client.h).
struct ClientRenewalPreviewRequest {
  UnixMs ExpiryTime = 0;
  std::int64_t Reset = 0;
  std::int64_t ResetDay = 0;
  std::int64_t ResetWeekday = 0;
  std::int64_t ResetMax = 0;
  std::int64_t ResetCount = 0;

  static std::span<const Field> Fields();
};

// Times given as strings are RFC 3339 in the panel's time zone, and "" where they don't apply.
struct ClientRenewalPreview {
  std::string TimeZone;
  std::string RenewAt;  // when the current period is renewed
  std::string ValidThrough;  // the last second of the current period
  std::string NextExpiry;  // the expiry after the renewal
  UnixMs SuggestedExpiryTime = 0;  // the next date that matches a monthly or weekly rule
  std::string SuggestedExpiry;
  std::int64_t Renewals = 0;  // how many it takes to reach NextExpiry
  bool CanRenew = false;
  bool DelayedStart = false;  // the first period starts with the first use

  static std::span<const Field> Fields();
};

// Fails if the request is invalid, or if a monthly or weekly rule has no future date.
Result<ClientRenewalPreview> PreviewClientRenewal(const ClientRenewalPreviewRequest& request, UnixMs now,
                                                  const Calendar& calendar);
