// A Clash document without its proxies. The routing rules are merged, checked and written as YAML once, so
// that a request only copies them.
//
// Immutable, and so thread-safe.
#pragma once

#include <optional>
#include <set>
#include <string>

#include "subscription/routing/clash_check.h"
#include "subscription/routing/clash_rules.h"

namespace subscription {

class ClashLayout {
 public:
  // One selector group "PROXY" of all proxies, and the rule that sends everything there.
  ClashLayout();

  // The default with the operator's own rules; see MergeClashRulesYAML. They may have a Fault.
  static ClashLayout WithInlineRules(std::string_view text);

  // The default with the rules of a remote document. Fails as MergeRemoteClashRules does; the document can't
  // refer to single proxies, as it is the same for all subscriptions.
  static Result<ClashLayout> WithRemoteRules(const json::object& remote, RemoteDns dns);

  // Why apps refuse the document, unless a subscription's proxies mend that: inline rules may refer to some.
  const std::optional<Error>& Fault() const { return fault_; }

  // Whether the name is that of a group or a built-in target, which no proxy may have.
  bool Reserves(std::string_view name) const { return reserved_.contains(name); }

  // Returns the whole document. `members` are the names in the group "PROXY", to which "DIRECT" is added.
  // Fails if apps would refuse it.
  Result<std::string> Write(const json::array& proxies, json::array members) const;

 private:
  explicit ClashLayout(json::object document);

  std::string head_;  // up to the proxies
  std::string middle_;  // from there to the group "PROXY"
  std::string tail_;
  bool takesProxies_ = false;  // inline rules may bring their own
  bool takesGroup_ = false;  // rules may bring their own
  std::set<std::string, std::less<>> reserved_;
  std::optional<Error> fault_;
  json::object faulty_;  // the document, if it has a fault
};

}  // namespace subscription
