// What a template names although the core will not have it. The core accepts that: connections that are sent
// there end, without a word to anybody.
#pragma once

#include <set>

#include "base/json/json.h"

namespace core {

struct MissingTarget {
  std::string Entry;  // the rule, balancer or outbound that names it, as JSON
  std::string Fault;  // with the entry's place in the template
};

// Looks through the enabled rules, the balancers and the outbounds of a template. `outbounds` are the tags
// that the core will know.
std::vector<MissingTarget> FindMissingTargets(const json::value& configTemplate,
                                              const std::set<std::string, std::less<>>& outbounds);

}  // namespace core
