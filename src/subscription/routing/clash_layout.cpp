#include "subscription/routing/clash_layout.h"

#include "subscription/yaml/yaml.h"

namespace subscription {
namespace {

// The name of the proxy that stands for a subscription's own while rules are merged. Operators may read it in
// a message, if their rules bring other proxies.
constexpr std::string_view placeholder = "a client's own proxies";

// Besides the built-in targets, mihomo keeps this for itself.
constexpr std::string_view internalName = "PASS-RULE";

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

// Checks the document as it is in a subscription with these proxies, of which `members` are the names.
Result<void> validateWith(const json::array& proxies, const json::array& members, json::object document) {
  if (document["proxies"] == placeholderProxies()) {
    document["proxies"] = proxies;
    if (endsWithPlaceholderGroup(document))
      Elements(document, "proxy-groups").back() = selectorGroup(members);
  }
  return ValidateClashRouteGraph(document);
}

}  // namespace

ClashLayout::ClashLayout() : ClashLayout(baseDocument()) {}

ClashLayout::ClashLayout(json::object document)
    : takesProxies_(document["proxies"] == placeholderProxies()),
      takesGroup_(endsWithPlaceholderGroup(document)),
      reserved_{"PROXY", std::string(internalName)} {
  for (const std::string_view name : ClashBuiltInTargets) reserved_.emplace(name);
  for (const json::value& group : Elements(document, "proxy-groups"))
    reserved_.insert(ClashProxyGroupName(group));
  if (const auto fits = validateWith({}, {}, document); !fits) {
    fault_ = fits.error();
    faulty_ = document;
  }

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
  ClashLayout layout(std::move(document));
  if (layout.fault_) return tl::unexpected(*layout.fault_);
  return layout;
}

Result<std::string> ClashLayout::Write(const json::array& proxies, json::array members) const {
  if (fault_) TRY(validateWith(proxies, members, faulty_));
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
