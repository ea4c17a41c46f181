// The way in for every change of the panel's tables: one write at a time, in order of arrival.
//
//   return writer_.Run([&](store::Write& write) -> Result<void> {
//     TRY(store::InsertGroup(write, name));
//     write.AfterCommit(clientsChanged_);
//     return {};
//   });
//
// A write that fails because 256 others have been waiting for 5 s never ran. An exception in a write is a
// failure like any other.
//
// Run works on the caller's thread and returns when the write is over. Take locks of your own before it:
// inside a write take no lock, submit no other write, start no process and wait for no network.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include "base/time.h"
#include "db/database.h"

namespace store {

// One transaction. Functions that change tables take it as their first argument, so that nobody can call
// them outside of one; functions that only read take a db::Handle, which a Write is too.
class Write final : public db::Handle {
 public:
  const UnixMs Now;  // the same for all that is written together

  bool IsPostgres() const override { return transaction_->IsPostgres(); }
  Result<std::int64_t> Run(const std::string& sql, std::span<const db::Value> values,
                           const EachRow& each) override {
    return transaction_->Run(sql, values, each);
  }
  Result<std::int64_t> InsertRow(const std::string& sql, std::span<const db::Value> values) override {
    return transaction_->InsertRow(sql, values);
  }

  // Runs once the change is stored and before the next write begins, for calls whose order must be that of
  // the commits. Never after a failure.
  void OnCommit(std::function<void()> step) { onCommit_.push_back(std::move(step)); }

  // Runs on the caller's thread once the change is stored and the next write may begin; never after a
  // failure.
  void AfterCommit(std::function<void()> step) { afterCommit_.push_back(std::move(step)); }

 private:
  friend class Writer;
  explicit Write(UnixMs now) : Now(now) {}

  db::Handle* transaction_ = nullptr;
  std::vector<std::function<void()>> onCommit_;
  std::vector<std::function<void()>> afterCommit_;
};

class Writer {
 public:
  Writer(db::Database& database, Clock clock, std::chrono::milliseconds patience = std::chrono::seconds(5))
      : database_(database), clock_(std::move(clock)), patience_(patience) {}

  // Answers what the body answers. A failure leaves every table as it was.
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

  // Several transactions that no other write comes between. Each commits by itself; the first failure ends
  // the row and is answered.
  Result<void> RunInTurn(std::span<const Work> bodies);

 private:
  Result<void> run(const Work& work);
  Result<void> transact(Write& write, const Work& work);
  Result<void> waitForTurn();
  void endTurn();

  db::Database& database_;
  const Clock clock_;
  const std::chrono::milliseconds patience_;

  std::mutex mutex_;
  std::condition_variable moved_;
  std::uint64_t arrived_ = 0;
  std::uint64_t served_ = 0;
  std::atomic<std::thread::id> writing_;
};

}  // namespace store
