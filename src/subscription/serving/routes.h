// The paths of the subscription server.
#pragma once

#include "model/panel/all_setting.h"
#include "web/http.h"

namespace subscription {

enum class Route { Links, HwidStatus, Json, Clash, ClashLegacy };

class Routes {
 public:
  // Logs a warning for each fixed alias that a configured path has taken.
  explicit Routes(const AllSetting& settings);

  struct Match {
    subscription::Route Route;
    std::string SubId;
  };
  std::optional<Match> Find(std::string_view path) const;

  // Returns the embedded file that the path asks for, such as "assets/1a2b/page.js", or "".
  std::string_view AssetOf(std::string_view path) const;

 private:
  struct Prefix {
    std::string Path;  // begins and ends with "/"
    subscription::Route Route;
    const char* Label;
  };
  void addAlias(const char* name, const std::string& path, Route route);

  std::vector<Prefix> prefixes_;  // the longest first
};

}  // namespace subscription
