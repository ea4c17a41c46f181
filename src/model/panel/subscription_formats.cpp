/*
 * Lists each subscription format with pointers to members of AllSetting, not values, so the table
 * works with any settings object and never goes stale.
 */
#include "model/panel/subscription_formats.h"

std::span<const FormatSettings> SubscriptionFormats() {
  using F = SubscriptionFormat;
  using S = AllSetting;
  static constexpr FormatSettings formats[] = {
      {F::Links, "raw", "subUrl", "", &S::SubEnable, &S::SubPath, &S::SubURI},
      {F::Json, "json", "subJsonUrl", "JSON ", &S::SubJsonEnable, &S::SubJsonPath, &S::SubJsonURI},
      {F::Clash, "clash", "subClashUrl", "Clash ", &S::SubClashEnable, &S::SubClashPath, &S::SubClashURI},
  };
  return formats;
}
