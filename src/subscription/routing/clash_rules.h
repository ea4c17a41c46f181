// Merging the operator's routing rules into a Clash document, and checking the references in it.
#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace subscription {

// The targets that every Clash document knows.
inline constexpr std::string_view ClashBuiltInTargets[] = {"DIRECT",         "REJECT", "REJECT-DROP",
                                                           "REJECT-TINYGIF", "PASS",   "GLOBAL"};

// Whether a remote document may bring its "dns" and "sniffer" sections.
enum class RemoteDns { Dropped, Allowed };

// Merges rules that the operator typed: a YAML list of rules, a YAML map of sections, or one rule per line.
// Rules go in front of the document's, or replace them if one is a MATCH rule. Any other section replaces the
// document's. Nothing is checked.
void MergeClashRulesYAML(json::object& document, std::string_view text);

// Whether the document has rules, proxy groups or rule providers.
bool HasClashRoutingKey(const json::object& remote);

// Merges the routing sections of a remote document, ignoring all others, and checks the result with
// ValidateClashRouteGraph. After an error the document is partly merged.
Result<void> MergeRemoteClashRules(json::object& document, const json::object& remote, RemoteDns dns);

// Fails if a group, a rule provider or a rule refers to something that the document lacks.
Result<void> ValidateClashRouteGraph(const json::object& document);

// Replaces the target "REJECT-TINYGIF", for which mihomo refuses the whole document, with "REJECT".
void ReplaceRetiredClashTargets(json::object& document);

// Returns the trimmed name, or "" if `group` has none.
std::string ClashProxyGroupName(const json::value& group);

}  // namespace subscription
