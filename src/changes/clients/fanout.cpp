#include "changes/clients/fanout.h"

#include "base/parallel.h"

namespace changes {

std::vector<Result<void>> OnInbounds(const std::vector<std::int64_t>& inboundIds, const InboundStep& step,
                                     int atOnce) {
  return Parallel(
      inboundIds.size(), atOnce, [&](std::size_t i) { return step(inboundIds[i]); },
      [&](std::size_t i) { return fmt::format("applying client change to inbound {}", inboundIds[i]); });
}

Result<void> OnAllInbounds(const std::vector<std::int64_t>& inboundIds, const InboundStep& step, int atOnce) {
  const auto answers = OnInbounds(inboundIds, step, atOnce);
  std::vector<Error> errors;
  for (std::size_t i = 0; i < answers.size(); ++i)
    if (!answers[i]) errors.push_back(Wrap(answers[i].error(), "inbound {}", inboundIds[i]).value());
  const bool isPartlyDone = errors.size() < answers.size();
  Result<void> together = Combine(std::move(errors));
  return isPartlyDone ? Partly(std::move(together)) : together;
}

}  // namespace changes
