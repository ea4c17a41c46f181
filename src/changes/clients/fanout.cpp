#include "changes/clients/fanout.h"

#include "base/parallel.h"

namespace changes {
namespace {

std::vector<Result<void>> run(const char* change, const InboundIds& inboundIds, const InboundStep& step,
                              int atOnce) {
  return Parallel(
      inboundIds.size(), atOnce, [&](std::size_t i) { return step(inboundIds[i]); },
      [&](std::size_t i) { return fmt::format("applying {} to inbound {}", change, inboundIds[i]); });
}

}  // namespace

std::vector<Result<void>> OnInbounds(const InboundIds& inboundIds, const InboundStep& step, int atOnce) {
  auto answers = run("bulk client change", inboundIds, step, atOnce);
  for (std::size_t i = 0; i < answers.size(); ++i)
    if (!answers[i] && answers[i].error().Is(Panicked))
      answers[i] = Wrap(answers[i].error(), "inbound {}", inboundIds[i]);
  return answers;
}

Result<void> OnAllInbounds(const InboundIds& inboundIds, const InboundStep& step, int atOnce) {
  const auto answers = run("client change", inboundIds, step, atOnce);
  std::vector<Error> errors;
  for (std::size_t i = 0; i < answers.size(); ++i)
    if (!answers[i]) errors.push_back(Wrap(answers[i].error(), "inbound {}", inboundIds[i]).value());
  const bool isAnyDone = errors.size() < answers.size();
  const Result<void> together = Combine(std::move(errors));
  // An exception may come after the commit.
  const bool mayBeDone = !together && together.error().Is(Panicked);
  return isAnyDone || mayBeDone ? Partly(together) : together;
}

}  // namespace changes
