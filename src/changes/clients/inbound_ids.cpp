#include "changes/clients/inbound_ids.h"

#include "base/threads/parallel.h"

namespace changes {

std::vector<Result<void>> OnInbounds(const InboundIds& inboundIds, const InboundStep& step, int atOnce) {
  auto answers = Parallel(
      inboundIds.size(), atOnce, [&](std::size_t i) { return step(inboundIds[i]); },
      [&](std::size_t i) { return fmt::format("applying a client change to inbound {}", inboundIds[i]); });
  for (std::size_t i = 0; i < answers.size(); ++i)
    if (!answers[i] && answers[i].error().Is(Panicked))
      answers[i] = Wrap(answers[i].error(), "inbound {}", inboundIds[i]);
  return answers;
}

}  // namespace changes
