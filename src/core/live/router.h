// The rules and balancers of the running core. They are replaced without a moment in which traffic takes a
// way that neither the old rules nor the new ones give it:
//
//   const RawJson lacking = router.Plan(next);
//   ...  // the loader makes a message of it
//   TRY(router.Follow(api, built, [] {}));
//
// Plan and Follow are for one thread at a time; BalancerTag is thread-safe.
#pragma once

#include <functional>
#include <map>

#include "base/threads/guarded.h"
#include "core/api/client.h"
#include "core/config/rule_tags.h"

namespace core {

class Router {
 public:
  // `routing` is the section with which the core was started.
  explicit Router(const RawJson& routing);

  // Returns the rules and balancers of `next` that the core lacks, as a section for Follow. Rules that stay
  // in their place are not among them.
  RawJson Plan(const RawJson& next);

  // Brings the core to the planned section. `lacking` is what Plan has returned. Calls `added` when the new
  // rules are there, while the old ones still decide. After a failure, only a restart of the core helps.
  Result<void> Follow(CoreApi& api, const Built& lacking, const std::function<void()>& added);

  // Returns the tag that a balancer has in the core, which can't replace one of the same tag.
  std::string BalancerTag(const std::string& balancer) const;

 private:
  struct Piece {
    std::string Text;  // as the core knows it, but for its own tag
    std::string Tag;  // in the core
  };
  using Balancers = std::map<std::string, Piece>;

  json::array planBalancers(const json::object& section);
  json::array planRules(const json::object& section);

  std::vector<Piece> rules_;
  std::vector<Piece> nextRules_;
  std::vector<std::string> unwantedRules_;
  UniqueTags ruleTags_;
  Balancers nextBalancers_;
  UniqueTags balancerTags_;  // also of earlier ones, as the core can't remove a balancer

  Guarded<Balancers> balancers_;
};

}  // namespace core
