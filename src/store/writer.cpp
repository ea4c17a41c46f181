#include "store/writer.h"

#include "base/logger.h"

namespace store {
namespace {

constexpr std::uint64_t longestQueue = 256;
constexpr std::chrono::seconds patience(5);

}  // namespace

Result<void> Writer::run(const Work& work) {
  if (writing_ == std::this_thread::get_id()) return Fail("a write must not submit another write");
  TRY(waitForTurn());
  Write write(clock_());
  const Result<void> done = transact(write, work);
  if (done)
    for (const auto& step : write.onCommit_) step();
  endTurn();
  TRY(done);
  for (const auto& step : write.afterCommit_) step();
  return {};
}

Result<void> Writer::RunInTurn(std::span<const std::function<Result<void>(Write&)>> bodies) {
  if (writing_ == std::this_thread::get_id()) return Fail("a write must not submit another write");
  TRY(waitForTurn());
  std::vector<std::function<void()>> afterwards;
  Result<void> done;
  for (const auto& body : bodies) {
    Write write(clock_());
    if (done = transact(write, body); !done) break;
    for (const auto& step : write.onCommit_) step();
    afterwards.insert(afterwards.end(), write.afterCommit_.begin(), write.afterCommit_.end());
  }
  endTurn();
  for (const auto& step : afterwards) step();
  return done;
}

Result<void> Writer::transact(Write& write, const Work& work) {
  try {
    return database_.Transaction([&](db::Handle& transaction) {
      write.transaction_ = &transaction;
      return work(write);
    });
  } catch (const std::exception& exception) {
    logger::Error("traffic writer panic: {}", exception.what());
    return Fail("traffic writer panic: {}", exception.what());
  }
}

Result<void> Writer::waitForTurn() {
  std::unique_lock lock(mutex_);
  if (!moved_.wait_for(lock, patience, [&] { return arrived_ - served_ <= longestQueue; }))
    return Fail("traffic writer queue full");
  const std::uint64_t ticket = arrived_++;
  moved_.wait(lock, [&] { return served_ == ticket; });
  writing_ = std::this_thread::get_id();
  return {};
}

void Writer::endTurn() {
  std::lock_guard lock(mutex_);
  writing_ = std::thread::id();
  ++served_;
  moved_.notify_all();
}

}  // namespace store
