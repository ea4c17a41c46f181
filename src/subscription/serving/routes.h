// The paths of the subscription server.
#pragma once

#include "model/panel/subscription_formats.h"
#include "web/http.h"

namespace subscription {

class Routes {
 public:
  // Logs a warning for each fixed alias that a configured path has taken.
  explicit Routes(const AllSetting& settings);

  struct Match {
    SubscriptionFormat Format;
    std::string SubId;
    bool IsLegacy = false;  // the profile for Clash for Windows
    bool IsHwidStatus = false;  // the client's devices, not the subscription
  };
  std::optional<Match> Find(std::string_view path) const;

  // Returns the embedded file that the path asks for, such as "assets/1a2b/page.js", or "".
  std::string_view AssetOf(std::string_view path) const;

 private:
  struct Prefix {
    std::string Path;  // begins and ends with "/"
    SubscriptionFormat Format;
    std::string_view Label;
    bool IsLegacy = false;
  };
  void addAlias(Prefix alias);

  std::vector<Prefix> prefixes_;  // the longest first
};

}  // namespace subscription
