// Tells for certain whether a write has committed. If the connection to PostgreSQL is lost during COMMIT, the
// write fails although the server may have stored it, and repeating it would add its numbers twice.
//
//   writer.Run([&](store::Write& write) -> Result<void> {
//     TRY(watch.Resolve(write));
//     ...  // add what is owed
//     return watch.OnCommit(write, [] { ... });  // it is no longer owed
//   });
//
// Use it only inside the writes of one writer, which serializes the calls.
#pragma once

#include "store/writer.h"

namespace store {

class CommitWatch {
 public:
  // Runs the callback of the previous write if that committed although it failed. Fails while the server is
  // still undecided. Make it the first step of the write.
  Result<void> Resolve(Write& write);

  // Like Write::OnCommit, but a later Resolve makes up for a lost answer. Make it the last step of the write.
  Result<void> OnCommit(Write& write, std::function<void()> step);

  // Drops the callback of a write whose outcome is unknown.
  void Forget() { transactionId_.reset(); }

 private:
  std::optional<std::int64_t> transactionId_;  // of the write whose outcome is unknown
  std::function<void()> step_;
};

}  // namespace store
