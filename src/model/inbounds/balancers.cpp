/*
 * Checks a balancer and fills in its defaults on a copy, which is returned if all checks pass; the
 * first that fails ends it with an error at its field. The strategy gets its default before the
 * weights are checked, as they depend on it.
 */
#include "model/inbounds/balancers.h"

#include <algorithm>
#include <limits>

#include "base/text/text.h"

namespace {

constexpr std::size_t longestRemark = 256;
constexpr std::string_view strategies[] = {"leastLoad", "leastPing", "random", "roundRobin"};

// The core reads a weight as a float.
bool isPositiveFloat(double weight) {
  // The bounds are those of a float: 1e-50 is positive as a double but would become 0, and 1e39 is
  // too large. NaN fails both comparisons.
  return weight >= std::numeric_limits<float>::denorm_min() && weight <= std::numeric_limits<float>::max();
}

Result<void> validateWeights(SubBalancer& balancer) {
  if (balancer.MemberWeights.empty()) return {};
  if (balancer.Strategy != "leastLoad")
    return FailAt({"memberWeights"}, "balancer weights only apply to the leastLoad strategy\n");
  // Weights of inbounds that aren't members go first, so a bad one among them is no error.
  std::erase_if(balancer.MemberWeights,
                [&](const auto& entry) { return std::ranges::count(balancer.InboundIds, entry.first) == 0; });
  for (const auto& [inboundId, weight] : balancer.MemberWeights)
    if (!isPositiveFloat(weight))
      return FailAt({"memberWeights"}, "balancer member weights must be a positive float32 value\n");
  return {};
}

}  // namespace

Result<SubBalancer> ValidateSubBalancer(SubBalancer balancer) {
  balancer.Remark = Trim(balancer.Remark);
  if (balancer.Remark.empty()) return FailAt({"remark", "required"}, "balancer remark is required\n");
  // This counts bytes after trimming, so non-ASCII remarks reach the limit with fewer letters.
  if (balancer.Remark.size() > longestRemark)
    return FailAt({"remark"}, "balancer remark too long (max {})\n", longestRemark);
  if (balancer.Strategy.empty()) balancer.Strategy = "random";
  if (std::ranges::count(strategies, balancer.Strategy) == 0)
    return FailAt({"strategy"}, "invalid balancer strategy: {}\n", balancer.Strategy);
  if (balancer.InboundIds.empty())
    return FailAt({"inboundIds", "required"}, "balancer must select at least one inbound\n");
  TRY(validateWeights(balancer));
  // 0 and negative orders become 1.
  balancer.SortOrder = std::max<std::int64_t>(balancer.SortOrder, 1);
  return balancer;
}
