// The writer, through which changes of the panel's tables go: one transaction at a time, in order of arrival.
//
//   return writer_.Run([&](store::Write& write) -> Result<void> {
//     TRY(store::CreateGroup(write, name));
//     write.AfterCommit(clientsChanged_);
//     return {};
//   });
//
// Thread-safe. Run works on the caller's thread and returns when the write has ended. It fails without
// running its body if its turn doesn't come within 30 s, as while another program locks the database, or if
// 256 writes are waiting and no place in the queue becomes free within 5 s. An exception in a write is
// returned as an error.
//
// Take your own locks before calling Run. Inside a write, take no lock that ranks before LockRank::Write,
// submit no other write, start no process, and wait for no network other than the core's API on loopback.
//
// When Run returns, what was written survives a power failure, unless the write says that it need not.
#pragma once

#include <condition_variable>
#include <functional>
#include <set>
#include <thread>

#include "base/mutex.h"
#include "base/time/time.h"
#include "db/database.h"

namespace store {

// One transaction of the writer. Functions that change tables take it as their first argument, so that they
// can't be called outside a transaction; functions that only read take a db::Handle, which a Write is too.
class Write final : public db::Handle {
 public:
  const ::Present Present;  // what is due, for what can't be taken back
  const UnixMs Now = Present.Now;  // one timestamp for everything that this transaction writes

  bool IsPostgres() const override { return transaction_->IsPostgres(); }
  Result<std::int64_t> Run(const std::string& sql, std::span<const db::Value> values,
                           const EachRow& each) override {
    return transaction_->Run(sql, values, each);
  }
  Result<std::int64_t> InsertRow(const std::string& sql, std::span<const db::Value> values) override {
    return transaction_->InsertRow(sql, values);
  }

  // Whether Run waits for the disk. Counted traffic alone is nothing that anybody would miss after a power
  // failure.
  bool MustLast = true;

  // Registers a callback that runs after the commit and before the next write begins, for effects that must
  // happen in commit order. It doesn't run if the write fails.
  void OnCommit(std::function<void()> step) { onCommit_.push_back(std::move(step)); }

  // Registers a callback that runs on the caller's thread after the commit, when other writes can proceed
  // again. It doesn't run if the write fails.
  void AfterCommit(std::function<void()> step) { afterCommit_.push_back(std::move(step)); }

 private:
  friend class Writer;
  explicit Write(const ::Present& present) : Present(present) {}

  db::Handle* transaction_ = nullptr;
  std::vector<std::function<void()>> onCommit_;
  std::vector<std::function<void()>> afterCommit_;
};

class Writer {
 public:
  Writer(db::Database& database, PresentClock clock,
         std::chrono::milliseconds patience = std::chrono::seconds(5),
         std::chrono::milliseconds longestWait = std::chrono::seconds(30))
      : database_(database), clock_(std::move(clock)), patience_(patience), longestWait_(longestWait) {}

  // Runs `body` in a transaction and returns its result. A failure leaves every table unchanged.
  template <class Body>
  std::invoke_result_t<Body, Write&> Run(Body body) {
    std::invoke_result_t<Body, Write&> result;
    TRY(run([&](Write& write) -> Result<void> {
      result = body(write);
      if (!result) return tl::unexpected(result.error());
      return {};
    }));
    return result;
  }

  using Work = std::function<Result<void>(Write&)>;

  // Runs each body in a transaction of its own, with no other write in between. Stops at the first failure
  // and returns it; the earlier transactions stay committed.
  Result<void> RunInTurn(std::span<const Work> bodies);

 private:
  Result<void> run(const Work& work);
  Result<void> transact(Write& write, const Work& work);
  void keep();
  Result<void> waitForTurn();
  void endTurn();

  db::Database& database_;
  const PresentClock clock_;
  const std::chrono::milliseconds patience_;  // for a place in the queue
  const std::chrono::milliseconds longestWait_;  // for the turn

  Mutex mutex_;
  std::condition_variable moved_;
  std::uint64_t arrived_ GUARDED_BY(mutex_) = 0;
  std::uint64_t served_ GUARDED_BY(mutex_) = 0;
  std::set<std::uint64_t> left_ GUARDED_BY(mutex_);  // tickets whose callers have given up
  std::atomic<std::thread::id> writing_;
};

}  // namespace store
