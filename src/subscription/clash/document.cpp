#include "subscription/clash/document.h"

#include <unordered_map>

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "net/url.h"
#include "subscription/clash/proxies.h"
#include "subscription/routing/resolver.h"

namespace subscription {
namespace {

enum class Dialect { Mihomo, Legacy };

struct Proxies {
  json::array Kept;
  bool AnyExpressible = false;  // by mihomo, whatever the dialect
};

Proxies getProxies(Content& content, Dialect dialect) {
  Proxies proxies;
  // Returns the proxy in its place in the list, or null.
  const auto add = [&](clash::Proxy proxy) -> json::object* {
    proxies.AnyExpressible |= proxy.has_value();
    if (proxy && dialect == Dialect::Legacy) proxy = clash::LegacyClashProxy(*proxy);
    return proxy ? &proxies.Kept.emplace_back(std::move(*proxy)).get_object() : nullptr;
  };
  for (const Entry& entry : content.Entries)
    for (const Endpoint& endpoint : entry.Endpoints)
      if (json::object* proxy = add(clash::BuildProxy(entry, endpoint)))
        (*proxy)["name"] =
            content.Names.EndpointRemark(entry, endpoint, clash::TransportInName(*entry.Inbound));
  for (const ExternalLink& link : content.External)
    if (json::object* proxy = add(clash::ClashProxyFromExternal(link.Link)))
      (*proxy)["name"] = link.Name.empty() ? link.Email : link.Name;
  return proxies;
}

// Returns whether the info entry now stands in front of other proxies.
bool applyInfoEntry(json::array& proxies, const InfoEntry& info) {
  if (!info.Leads(proxies.size())) return false;
  proxies.insert(
      proxies.begin(),
      json::object{{"name", info.Name}, {"type", "socks5"}, {"server", "127.0.0.1"}, {"port", 1080}});
  return proxies.size() > 1;
}

std::string fallbackProxyName(const json::object& proxy) {
  return fmt::format("{}-{}-{}", FindText(proxy, "type"), FindText(proxy, "server"),
                     CompactJson(proxy.at("port")));
}

// The name as it will be written: two that differ only in invalid bytes are the same there.
std::string baseName(const json::object& proxy) {
  std::string given(FindText(proxy, "name"));
  if (Trim(given).empty()) given = fallbackProxyName(proxy);
  std::string name;
  for (std::string_view rest = given; !rest.empty();) {
    const std::size_t size = CharacterSize(rest);
    name += size ? rest.substr(0, size) : "\uFFFD";
    rest.remove_prefix(std::max<std::size_t>(size, 1));
  }
  return name;
}

void ensureUniqueProxyNames(json::array& proxies, const ClashLayout& layout) {
  std::unordered_set<std::string> used;
  std::unordered_map<std::string, int> lastSuffix;  // keeps many equal names from taking quadratic time
  for (json::value& proxy : proxies) {
    const std::string base = baseName(proxy.get_object());
    std::string name = base;
    while (layout.Reserves(name) || !used.insert(name).second)
      name = fmt::format("{}-{}", base, ++lastSuffix.try_emplace(base, 1).first->second);
    proxy.at("name") = name;
  }
}

Result<ClashDocument> getClash(Content& content, Dialect dialect, const ClashLayout& layout) {
  auto [proxies, anyExpressible] = getProxies(content, dialect);
  if (!anyExpressible && !content.HasHiddenClient && !content.HasInactiveLink) return ClashDocument();
  if (dialect == Dialect::Legacy && proxies.empty())
    return FailAs(
        NoClashForWindowsProxies,
        "no Clash for Windows-compatible proxies found; use the Mihomo subscription for modern proxy types");
  const bool skipsFirst = applyInfoEntry(proxies, content.Info);
  if (proxies.empty()) return ClashDocument{.Userinfo = content.Userinfo};

  ensureUniqueProxyNames(proxies, layout);
  json::array members;
  for (std::size_t at = skipsFirst ? 1 : 0; at < proxies.size(); ++at)
    members.push_back(proxies[at].at("name"));
  auto written = layout.Write(proxies, members);
  // An app that refuses the rules would refuse the proxies with them.
  if (!written) written = ClashLayout().Write(proxies, std::move(members));
  std::string body = TRY(std::move(written));
  return ClashDocument{std::move(body), content.Userinfo};
}

std::shared_ptr<const ClashLayout> inlineLayout(const SubClashService::Options& options) {
  const auto url = net::ParseRemoteRoutingURL(options.ClashRules);
  if (!options.EnableRouting || !url || !url->empty()) return nullptr;
  auto layout = std::make_shared<const ClashLayout>(ClashLayout::WithInlineRules(options.ClashRules));
  if (layout->Fault())
    logger::Warning("Clash profiles that apps would refuse for it go without the rules of the settings: {}",
                    layout->Fault()->Text);
  return layout;
}

}  // namespace

SubClashService::SubClashService(RemoteRoutingResolver& resolver, Options options)
    : resolver_(resolver),
      options_(std::move(options)),
      plain_(std::make_shared<const ClashLayout>()),
      inline_(inlineLayout(options_)) {}

Result<ClashDocument> SubClashService::GetClash(Content& content) const {
  return getClash(content, Dialect::Mihomo, *routedLayout());
}

Result<ClashDocument> SubClashService::GetClashLegacy(Content& content) const {
  return getClash(content, Dialect::Legacy, *plain_);
}

std::shared_ptr<const ClashLayout> SubClashService::routedLayout() const {
  if (!options_.EnableRouting) return plain_;
  if (inline_) return inline_;
  const RemoteDns dns = options_.ClashRemoteDNS ? RemoteDns::Allowed : RemoteDns::Dropped;
  return resolver_.ResolveClashRoutingSource(options_.ClashRules, dns).value_or(plain_);
}

}  // namespace subscription
