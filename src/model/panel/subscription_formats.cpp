#include "model/panel/subscription_formats.h"

std::span<const FormatSettings> SubscriptionFormats() {
  using F = SubscriptionFormat;
  using S = AllSetting;
  static constexpr FormatSettings formats[] = {
      {F::Links, "raw", "sub", "", &S::SubEnable, &S::SubPath, &S::SubURI},
      {F::Json, "json", "subJson", "JSON ", &S::SubJsonEnable, &S::SubJsonPath, &S::SubJsonURI},
      {F::Clash, "clash", "subClash", "Clash ", &S::SubClashEnable, &S::SubClashPath, &S::SubClashURI},
  };
  return formats;
}
