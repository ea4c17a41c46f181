#include "store/commit_watch.h"

namespace store {

Result<void> CommitWatch::Resolve(Write& write) {
  if (!transactionId_) return {};
  // Asking for an id that the server hasn't reached, as after a failover, would be an error.
  const auto status = TRY(
      write.Query<std::string>("SELECT CASE WHEN ?::bigint < txid_current() THEN txid_status(?::bigint) END",
                               *transactionId_, *transactionId_));
  if (status.at(0) == "in progress") return Fail("the previous write is still in progress");
  transactionId_.reset();
  if (status.at(0) == "committed") step_();
  return {};
}

Result<void> CommitWatch::OnCommit(Write& write, std::function<void()> step) {
  // A transaction that has changed nothing has no id, and is safe to repeat.
  if (write.IsPostgres())
    transactionId_ = TRY(write.Query<std::optional<std::int64_t>>("SELECT txid_current_if_assigned()")).at(0);
  step_ = std::move(step);
  write.OnCommit([this] {
    transactionId_.reset();
    std::exchange(step_, nullptr)();
  });
  return {};
}

}  // namespace store
