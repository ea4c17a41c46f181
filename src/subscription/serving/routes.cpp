/*
 * Tells from a request's path which subscription and format it asks for, or which embedded file.
 * The constructor makes a prefix of each enabled format's path, adds fixed aliases for Clash and
 * sorts the list once. Find and AssetOf only read it afterwards.
 */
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
  for (const FormatSettings& format : SubscriptionFormats())
    if (settings.*format.Enable)
      prefixes_.push_back({prefixOf(settings.*format.Path), format.Format, format.Label});
  if (settings.SubClashEnable) {
    // If the configured path is the alias itself, it already serves the same format, and a warning
    // about a conflict would mislead.
    if (prefixOf(settings.SubClashPath) != "/mihomo/")
      addAlias({"/mihomo/", SubscriptionFormat::Clash, "Mihomo"});
    addAlias({.Path = "/clash-legacy/",
              .Format = SubscriptionFormat::Clash,
              .Label = "Legacy Clash",
              .IsLegacy = true});
  }
  // With "/sub/" for links and "/sub/json/" for JSON, "/sub/json/hwid-status" must mean the JSON
  // subscription "hwid-status", not the devices of "json". Among equal paths the stable sort keeps
  // the earlier format in front.
  std::ranges::stable_sort(prefixes_, std::greater(),
                           [](const Prefix& prefix) { return prefix.Path.size(); });
}

void Routes::addAlias(Prefix alias) {
  const auto owner = std::ranges::find(prefixes_, alias.Path, &Prefix::Path);
  if (owner == prefixes_.end()) return prefixes_.push_back(std::move(alias));
  logger::Warning(
      "{} subscription alias {} is unavailable because it conflicts with the configured {}subscription path",
      alias.Label, Quoted(alias.Path), owner->Label);
}

std::optional<Routes::Match> Routes::Find(std::string_view path) const {
  for (const Prefix& prefix : prefixes_) {
    // A path outside the prefix gives an empty ID, just as the bare prefix does, and both move on
    // to the next one. The ID is cut off before it is decoded, so an escaped slash stays part of
    // it.
    const std::string_view below = web::PathBelow(prefix.Path, path).value_or("");
    const std::string_view id = below.substr(0, below.find('/'));
    const std::string_view rest = below.substr(id.size());
    if (id.empty()) continue;
    if (rest.empty()) return Match{prefix.Format, UrlDecode(id), prefix.IsLegacy};
    if (rest == "/hwid-status" && prefix.Format == SubscriptionFormat::Links)
      return Match{.Format = prefix.Format, .SubId = UrlDecode(id), .IsHwidStatus = true};
  }
  return std::nullopt;
}

std::string_view Routes::AssetOf(std::string_view path) const {
  constexpr std::string_view folder = "/assets/";
  const auto isBelow = [&](const Prefix& prefix) { return web::PathBelow(prefix.Path, path).has_value(); };
  const std::size_t at = path.find(folder);
  // The page seeks its files beside itself, so they are found below a prefix as well as at the
  // root: "/sub/assets/x.js" gives "assets/x.js" if "/sub/" is a prefix, and "/other/assets/x.js"
  // gives "".
  if (at == path.npos || (at > 0 && std::ranges::none_of(prefixes_, isBelow))) return "";
  return path.size() > at + folder.size() ? path.substr(at + 1) : "";
}

}  // namespace subscription
