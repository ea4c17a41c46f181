/*
 * Checks what PreviewClientRenewal foretells for a client's expiry and renewal rules. The helper
 * turns each answer, or the error, into one line of text, with a fixed now and the UTC calendar,
 * so that no case depends on the clock or the local time zone.
 */
#include "model/clients/renewal_preview.h"

#include <gtest/gtest.h>

namespace {

constexpr UnixMs newYear = 1'893'456'000'000;  // 2030-01-01, a Tuesday
constexpr UnixMs day = 86'400'000;
constexpr UnixMs midDecember = newYear - 17 * day;

std::string preview(const ClientRenewalPreviewRequest& request, UnixMs now = midDecember) {
  const auto preview = PreviewClientRenewal(request, now, Calendar(TimeZone::Utc()));
  if (!preview) return preview.error().Text;
  // The fields are renewal time, last valid second, next expiry, suggested expiry and number of
  // renewals. Times that don't apply stay empty.
  return fmt::format("{}|{}|{}|{}|{}x{}{}", preview->RenewAt, preview->ValidThrough, preview->NextExpiry,
                     preview->SuggestedExpiry, preview->Renewals, preview->CanRenew ? "" : " no",
                     preview->DelayedStart ? " delayed" : "");
}

TEST(RenewalPreviewTest, TellsWhatTheRulesWouldDo) {
  const char* monthly =
      "2030-01-01T00:00:00Z|2029-12-31T23:59:59Z|2030-02-01T00:00:00Z|2030-01-01T00:00:00Z|1x";
  EXPECT_EQ(preview({.ExpiryTime = newYear, .ResetDay = 1}), monthly);
  // Half a second before midnight is rounded up to the full second, so the answer is the same as
  // for midnight.
  EXPECT_EQ(preview({.ExpiryTime = newYear - 500, .ResetDay = 1}), monthly);
  EXPECT_EQ(preview({.ExpiryTime = newYear - 60'000, .ResetDay = 1}),
            "2029-12-31T23:59:00Z|2029-12-31T23:58:59Z|2030-02-01T00:00:00Z|2030-01-01T00:00:00Z|1x");
  EXPECT_EQ(preview({.ExpiryTime = newYear, .Reset = 30}),
            "2030-01-01T00:00:00Z|2029-12-31T23:59:59Z|2030-01-31T00:00:00Z||1x");
  // The expiry is 2 December and now is 15 December. One step of 7 days gives the 9th, which has
  // passed, so a second one leads to the 16th.
  EXPECT_EQ(preview({.ExpiryTime = newYear - 30 * day, .Reset = 7}),
            "2029-12-02T00:00:00Z|2029-12-01T23:59:59Z|2029-12-16T00:00:00Z||2x");
  // All 3 of 3 renewals are used, so there is no next expiry.
  EXPECT_EQ(preview({.ExpiryTime = newYear, .ResetDay = 1, .ResetMax = 3, .ResetCount = 3}),
            "2030-01-01T00:00:00Z|2029-12-31T23:59:59Z||2030-01-01T00:00:00Z|0x no");
  // Now is itself a Tuesday, weekday 2, and the suggestion is the Tuesday after it.
  EXPECT_EQ(preview({.ResetWeekday = 2}, newYear), "|||2030-01-08T00:00:00Z|0x no");
  // A negative expiry is a duration that has yet to start, so there is no date to renew at.
  EXPECT_EQ(preview({.ExpiryTime = -day, .ResetDay = 31}), "|||2029-12-31T00:00:00Z|0x no delayed");
  // So many days lead far beyond the year 9999, so no next expiry is given and the client can't
  // renew.
  EXPECT_EQ(preview({.ExpiryTime = newYear, .Reset = 100'000'000'000}),
            "2030-01-01T00:00:00Z|2029-12-31T23:59:59Z|||0x no");
  EXPECT_EQ(preview({}), "||||0x no");
}

TEST(RenewalPreviewTest, RefusesWhatNoClientMayHave) {
  EXPECT_EQ(preview({.Reset = -1}), "renewal preview reset and resetCount must not be negative\n");
  EXPECT_EQ(preview({.ResetCount = -1}), "renewal preview reset and resetCount must not be negative\n");
  EXPECT_EQ(preview({.ResetDay = 5, .ResetWeekday = 3}),
            "client weekly renewal cannot be combined with reset or resetDay\n");
  EXPECT_EQ(preview({.ExpiryTime = INT64_MAX, .Reset = 1}), "expiryTime is out of range\n");
  EXPECT_EQ(preview({.ResetMax = -1}), "client resetMax must not be negative, got: -1\n");
}

}  // namespace
