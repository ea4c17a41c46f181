#include "subscription/serving/routes.h"

#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "net/url.h"
#include "web/base_path.h"

namespace subscription {
namespace {

std::string prefixOf(const std::string& setting) {
  return web::EscapeBasePath(net::NormalizeBasePath(setting));
}

}  // namespace

Routes::Routes(const AllSetting& settings) {
  prefixes_.push_back({prefixOf(settings.SubPath), Route::Links, "raw subscription"});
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
  const auto isBelow = [&](const Prefix& prefix) { return web::PathBelow(prefix.Path, path).has_value(); };
  const std::size_t at = path.find(folder);
  if (at == path.npos || (at > 0 && std::ranges::none_of(prefixes_, isBelow))) return "";
  return path.size() > at + folder.size() ? path.substr(at + 1) : "";
}

}  // namespace subscription
