#include "subscription/serving/routes.h"

#include "base/encoding.h"
#include "base/logger.h"
#include "base/text.h"
#include "net/url.h"
#include "web/base_path.h"

namespace subscription {
namespace {

std::string prefixOf(const std::string& setting) {
  return web::EscapeBasePath(net::NormalizeBasePath(setting));
}

}  // namespace

Routes::Routes(const AllSetting& settings) : subPath_(prefixOf(settings.SubPath)) {
  prefixes_.push_back({subPath_, Route::Links, "raw subscription"});
  if (settings.SubJsonEnable)
    prefixes_.push_back({prefixOf(settings.SubJsonPath), Route::Json, "JSON subscription"});
  if (settings.SubClashEnable) {
    prefixes_.push_back({prefixOf(settings.SubClashPath), Route::Clash, "Clash subscription"});
    if (prefixes_.back().Path != "/mihomo/") addAlias("Mihomo", "/mihomo/", Route::Clash);
    addAlias("Legacy Clash", "/clash-legacy/", Route::ClashLegacy);
  }
  std::ranges::stable_sort(prefixes_, std::greater(),
                           [](const Prefix& prefix) { return prefix.Path.size(); });
}

void Routes::addAlias(const char* name, const std::string& path, Route route) {
  const auto owner = std::ranges::find(prefixes_, path, &Prefix::Path);
  if (owner == prefixes_.end()) return prefixes_.push_back({path, route, name});
  logger::Warning("{} subscription alias {} is unavailable because it conflicts with the configured {} path",
                  name, Quoted(path), owner->Label);
}

std::optional<Routes::Match> Routes::Find(std::string_view path) const {
  for (const Prefix& prefix : prefixes_) {
    const std::string_view below = web::PathBelow(prefix.Path, path).value_or("");
    const std::string_view id = below.substr(0, below.find('/'));
    const std::string_view rest = below.substr(id.size());
    if (id.empty()) continue;
    if (rest.empty()) return Match{prefix.Route, UrlDecode(id)};
    if (rest == "/hwid-status" && prefix.Route == Route::Links)
      return Match{Route::HwidStatus, UrlDecode(id)};
  }
  return std::nullopt;
}

std::string_view Routes::AssetOf(std::string_view path) const {
  constexpr std::string_view folder = "/assets/";
  std::string_view rest = path;
  if (const auto below = web::PathBelow(subPath_, path); below && subPath_ != "/") {
    rest = path.substr(path.size() - below->size() - 1);  // from its "/"
    rest.remove_prefix(std::min(rest.find(folder), rest.size()));
  }
  return rest.starts_with(folder) && rest.size() > folder.size() ? rest.substr(1) : "";
}

}  // namespace subscription
