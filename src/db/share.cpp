/*
 * Limits how many statements one user of a database runs at once. Run and Snapshot each take a
 * Turn first, which waits for a free slot and gives it back when the call returns, and they go on
 * to the database only if Check finds that a slot was won.
 */
#include "db/share.h"

namespace db {
namespace {

constexpr std::chrono::seconds longestWaitForTurn(10);

}  // namespace

class Share::Turn {
 public:
  explicit Turn(Share& share) : share_(share) {
    UniqueLock lock(share_.mutex_);
    isTaken_ = share_.freed_.wait_for(lock, longestWaitForTurn,
                                      [this]() REQUIRES(share_.mutex_) { return share_.free_ > 0; });
    if (isTaken_) --share_.free_;
  }

  ~Turn() {
    if (!isTaken_) return;
    {
      const LockGuard lock(share_.mutex_);
      ++share_.free_;
    }
    share_.freed_.notify_one();  // who wakes needs the mutex at once
  }

  Result<void> Check() const {
    if (isTaken_) return {};
    return Fail("the database is too busy");
  }

 private:
  Share& share_;
  bool isTaken_;
};

Result<std::int64_t> Share::Run(const std::string& sql, std::span<const Value> values, const EachRow& each) {
  const Turn turn(*this);
  TRY(turn.Check());
  return database_.Run(sql, values, each);
}

Result<void> Share::Snapshot(const std::function<Result<void>(Handle&)>& work) {
  // The turn is held while `work` runs. A Run on this same share inside it would need a second
  // one, and with a single connection would fail after the full wait.
  const Turn turn(*this);
  TRY(turn.Check());
  return database_.Snapshot(work);
}

}  // namespace db
