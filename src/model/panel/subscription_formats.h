// The table of the formats in which apps fetch subscriptions, each with its settings. Their rules, the paths
// of the server and the addresses that people are given follow from it.
#pragma once

#include "model/panel/all_setting.h"

enum class SubscriptionFormat { Links, Json, Clash };

struct FormatSettings {
  SubscriptionFormat Format;
  std::string_view Word;  // "json": what a host calls it that is left out of it
  std::string_view UrlKey;  // "subJsonUrl": of its address, for the client's page
  std::string_view Label;  // "JSON ": for messages
  bool AllSetting::*Enable;
  std::string AllSetting::*Path;
  std::string AllSetting::*Uri;  // the operator's own address, which may be ""
};

std::span<const FormatSettings> SubscriptionFormats();
