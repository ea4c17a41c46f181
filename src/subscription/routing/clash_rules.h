// Merging the operator's routing rules into a Clash document.
#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"

namespace subscription {

// Whether a remote document may bring its "dns" and "sniffer" sections.
enum class RemoteDns { Dropped, Allowed };

// Merges rules that the operator typed: a YAML list of rules, a YAML map of sections, or one rule per line.
// Rules go in front of the document's, or replace them if one is a MATCH rule. Any other section replaces the
// document's. Nothing is checked.
void MergeClashRulesYAML(json::object& document, std::string_view text);

// Whether the document has rules, proxy groups or rule providers.
bool HasClashRoutingKey(const json::object& remote);

// Merges the routing sections of a remote document, ignoring all others. Fails for one that is malformed; the
// document is then partly merged.
Result<void> MergeRemoteClashRules(json::object& document, const json::object& remote, RemoteDns dns);

// Replaces the target "REJECT-TINYGIF", for which mihomo refuses the whole document, with "REJECT".
void ReplaceRetiredClashTargets(json::object& document);

// Returns the trimmed name, or "" if `group` has none.
std::string ClashProxyGroupName(const json::value& group);

}  // namespace subscription
