// What the renewal of a client would do, before the client is saved.
#pragma once

#include "base/fields.h"
#include "base/time_zone.h"

struct ClientRenewalPreviewRequest {
  UnixMs ExpiryTime = 0;
  std::int64_t Reset = 0;
  std::int64_t ResetDay = 0;
  std::int64_t ResetWeekday = 0;
  std::int64_t ResetMax = 0;
  std::int64_t ResetCount = 0;

  static std::span<const Field> Fields();
};

// Moments are texts in the panel's time zone, "" where there is none.
struct ClientRenewalPreview {
  std::string TimeZone;
  std::string RenewAt;  // when the present end renews
  std::string ValidThrough;  // the last second before it
  std::string NextExpiry;
  UnixMs SuggestedExpiryTime = 0;  // the next day that the calendar rule names
  std::string SuggestedExpiry;
  std::int64_t Renewals = 0;  // how many it takes until then
  bool CanRenew = false;
  bool DelayedStart = false;

  static std::span<const Field> Fields();
};

Result<ClientRenewalPreview> PreviewClientRenewal(const ClientRenewalPreviewRequest& request, UnixMs now,
                                                  const TimeZone& zone);
