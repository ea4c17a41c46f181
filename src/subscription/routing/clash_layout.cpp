#include "subscription/routing/clash_layout.h"

#include "subscription/yaml/writer.h"

namespace subscription {
namespace {

// The name of the proxy that stands for a subscription's proxies while rules are merged.
constexpr std::string_view placeholder = "validation-node";

// Besides the built-in targets, mihomo keeps these for itself.
constexpr std::string_view internalNames[] = {"COMPATIBLE", "PASS-RULE"};

json::value selectorGroup(json::array members) {
  members.emplace_back("DIRECT");
  json::object group{{"name", "PROXY"}, {"type", "select"}};
  group["proxies"] = std::move(members);
  return group;
}

json::array listOf(json::value element) { return json::array(1, element); }

json::array placeholderProxies() { return listOf(json::object{{"name", placeholder}, {"type", "vless"}}); }
json::value placeholderGroup() { return selectorGroup(listOf(json::string(placeholder))); }

json::object baseDocument() {
  return {{"proxies", placeholderProxies()},
          {"proxy-groups", listOf(placeholderGroup())},
          {"rules", listOf("MATCH,PROXY")}};
}

// A merge leaves the generated group last, unless it replaces it.
bool endsWithPlaceholderGroup(const json::object& document) {
  const auto groups = Elements(document, "proxy-groups");
  return !groups.empty() && groups.back() == placeholderGroup();
}

// Checks the references as they are in a subscription, where the placeholder is gone.
Result<void> validateWithoutPlaceholder(json::object document) {
  if (endsWithPlaceholderGroup(document)) Elements(document, "proxy-groups").back() = selectorGroup({});
  document.erase("proxies");
  return ValidateClashRouteGraph(document);
}

}  // namespace

ClashLayout::ClashLayout() : ClashLayout(baseDocument()) {}

ClashLayout::ClashLayout(json::object document)
    : takesProxies_(document["proxies"] == placeholderProxies()),
      takesGroup_(endsWithPlaceholderGroup(document)),
      reserved_{"PROXY"} {
  for (const std::string_view name : ClashBuiltInTargets) reserved_.emplace(name);
  for (const std::string_view name : internalNames) reserved_.emplace(name);
  for (const json::value& group : Elements(document, "proxy-groups"))
    reserved_.insert(ClashProxyGroupName(group));

  ReplaceRetiredClashTargets(document);
  std::set<std::string_view> keys;
  for (const auto& section : document) keys.insert(section.key());
  for (const std::string_view key : keys) {
    if (key == "proxies" && takesProxies_) {
      head_ = std::exchange(tail_, "") + "proxies:\n";
    } else if (key == "proxy-groups" && takesGroup_) {
      middle_ = std::exchange(tail_, "") + "proxy-groups:\n";
      const auto groups = Elements(document, key);
      for (const json::value& group : groups.first(groups.size() - 1)) AppendYamlElement(middle_, group);
    } else {
      AppendYamlMember(tail_, key, document.at(key));
    }
  }
}

ClashLayout ClashLayout::WithInlineRules(std::string_view text) {
  json::object document = baseDocument();
  MergeClashRulesYAML(document, text);
  return ClashLayout(std::move(document));
}

Result<ClashLayout> ClashLayout::WithRemoteRules(const json::object& remote, RemoteDns dns) {
  json::object document = baseDocument();
  TRY(MergeRemoteClashRules(document, remote, dns));
  const auto fits = validateWithoutPlaceholder(document);
  ClashLayout layout(std::move(document));
  if (!fits) layout.placeholderInUse_ = fits.error();
  return layout;
}

Result<std::string> ClashLayout::Write(const json::array& proxies, json::array members) const {
  const auto isPlaceholder = [](const json::value& proxy) { return FindText(proxy, "name") == placeholder; };
  if (placeholderInUse_ && std::ranges::none_of(proxies, isPlaceholder))
    return tl::unexpected(*placeholderInUse_);

  constexpr std::size_t usualProxySize = 640;
  std::string text;
  text.reserve(head_.size() + middle_.size() + tail_.size() + usualProxySize * (proxies.size() + 1));
  text += head_;
  if (takesProxies_)
    for (const json::value& proxy : proxies) AppendYamlElement(text, proxy);
  text += middle_;
  if (takesGroup_) AppendYamlElement(text, selectorGroup(std::move(members)));
  text += tail_;
  return text;
}

}  // namespace subscription
