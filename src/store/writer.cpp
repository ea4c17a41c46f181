#include "store/writer.h"

#include "base/logging/logger.h"
#include "base/threads/ranked_mutex.h"
#include "store/condition.h"

namespace store {
namespace {

constexpr std::uint64_t longestQueue = 256;

// Returns a message for the exception that `call` threw, or "" if it threw none.
std::string panicOf(const std::function<void()>& call) {
  std::string panic;
  try {
    call();
    return "";
  } catch (const std::exception& exception) {
    panic = fmt::format("traffic writer panic: {}", exception.what());
  } catch (...) {
    panic = "traffic writer panic: unknown exception";
  }
  logger::Error("{}", panic);
  return panic;
}

}  // namespace

// Whoever wants to write draws a ticket, and `served_` is the ticket that has the turn. Its holder alone
// writes, and `writing_` is his thread. Those in `left_` have given up waiting, and are passed over.

Result<void> Writer::run(const Work& work) { return RunInTurn(std::span(&work, 1)); }

Result<void> Writer::RunInTurn(std::span<const Work> bodies) {
  // The writes of a nested database are parts of the outer write, which holds the rank already.
  std::optional<RankGuard> rank;
  if (!database_.IsNested()) rank.emplace(LockRank::Write);
  if (writing_ == std::this_thread::get_id()) return Fail("a write must not submit another write");
  TRY(waitForTurn());
  const auto end = [](Writer* writer) { writer->endTurn(); };
  std::unique_ptr<Writer, decltype(end)> turn(this);  // an exception must not keep all later writes waiting
  std::vector<std::function<void()>> afterwards;
  bool mustLast = false;
  Result<void> done;
  for (const Work& body : bodies) {
    Write write(clock_());
    if (done = transact(write, body); !done) break;
    // The write has committed, so an exception in a callback doesn't fail it.
    for (const auto& step : write.onCommit_) panicOf(step);
    std::ranges::move(write.afterCommit_, std::back_inserter(afterwards));
    mustLast |= write.MustLast;
  }
  turn.reset();
  rank.reset();
  if (mustLast) keep();
  for (const auto& step : afterwards) panicOf(step);
  return done;
}

// Runs outside the turn, so that others write meanwhile. The transactions have committed, so a failure is
// only logged.
void Writer::keep() {
  if (const auto kept = database_.Keep(); !kept)
    logger::Error("a change may get lost with the power: {}", kept.error().Text);
}

Result<void> Writer::transact(Write& write, const Work& work) {
  Result<void> done;
  const std::string panic = panicOf([&] {
    done = database_.Transaction([&](db::Handle& transaction) -> Result<void> {
      write.transaction_ = &transaction;
      TRY(Condition::checkAll(write));
      return work(write);
    });
  });
  if (!panic.empty()) return Fail("{}", panic);
  if (done) Condition::noteCommit();
  return done;
}

Result<void> Writer::waitForTurn() {
  UniqueLock lock(mutex_);
  // The count includes the write that is running.
  if (!moved_.wait_for(lock, patience_,
                       [&]() REQUIRES(mutex_) { return arrived_ - served_ <= longestQueue; }))
    return Fail("traffic writer queue full");
  const std::uint64_t ticket = arrived_++;
  if (!moved_.wait_for(lock, longestWait_, [&]() REQUIRES(mutex_) { return served_ == ticket; })) {
    left_.insert(ticket);
    return Fail("other changes keep the database busy, try again");
  }
  writing_ = std::this_thread::get_id();
  return {};
}

void Writer::endTurn() {
  LockGuard lock(mutex_);
  writing_ = std::thread::id();
  do ++served_;
  while (left_.erase(served_));
  moved_.notify_all();
}

}  // namespace store
