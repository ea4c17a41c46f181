// Tags of routing rules. The running core can remove a rule only by its tag, so each needs one of its own.
// The core mentions them in its log.
#pragma once

#include <set>

#include "base/json/json.h"

namespace core {

struct UniqueTags {
  // Returns `wanted`, or a tag made from it if it is empty or taken, and takes it.
  std::string Take(const std::string& wanted);

  std::set<std::string> Taken;
  std::size_t Number = 0;  // of the latest tag that was made
};

// Gives the rule a tag that isn't taken: its own, if possible. Returns it.
std::string TagRule(json::object& rule, UniqueTags& tags);

// Returns a routing section whose rules all have tags of their own. The same section gives the same tags.
RawJson WithRuleTags(const RawJson& routing);

}  // namespace core
