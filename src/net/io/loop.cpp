/*
 * Runs a thread in rounds: it waits in epoll, then calls the ready watches, the expired timers and
 * the posted work, each through guarded. An eventfd ends the wait for posted work, and a timerfd
 * for the earliest timer. Timers form a binary heap and know their place in it, so one can be
 * moved or cancelled without a search. Other threads share the posted queue, under a lock; the
 * heap, the ready watches and the follow-up work belong to the loop's thread.
 */
#include "net/io/loop.h"

#include <cassert>
#include <cerrno>
#include <cstring>
#include <future>

#include <pthread.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>

#include "base/logging/logger.h"
#include "base/threads/panic.h"

namespace net {
namespace {

constexpr int eventsPerRound = 64;
constexpr std::size_t longestThreadName = 15;

thread_local Loop* ofThisThread = nullptr;

// Edge-triggered, so that the descriptor never has to be read.
bool addWakeUp(const Descriptor& poller, const Descriptor& source) {
  // The event's data stays null, so a wake-up enters ready_ as a null watch, which runWatches
  // skips.
  epoll_event event{.events = EPOLLIN | EPOLLET};
  return epoll_ctl(poller.Get(), EPOLL_CTL_ADD, source.Get(), &event) == 0;
}

std::uint32_t eventsOf(Watch::For wanted) {
  if (wanted == Watch::For::Both) return EPOLLIN | EPOLLOUT;
  return wanted == Watch::For::Reading ? EPOLLIN : EPOLLOUT;
}

}  // namespace

Loop::Loop(std::string name)
    : name_(std::move(name)),
      poller_(epoll_create1(EPOLL_CLOEXEC)),
      bell_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      alarm_(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK)) {}

Result<std::unique_ptr<Loop>> Loop::Start(std::string name) {
  std::unique_ptr<Loop> loop(new Loop(std::move(name)));
  if (!loop->poller_ || !loop->bell_ || !loop->alarm_ || !addWakeUp(loop->poller_, loop->bell_) ||
      !addWakeUp(loop->poller_, loop->alarm_))
    return Fail("start loop {}: {}", loop->name_, std::strerror(errno));
  try {
    loop->thread_ = std::thread(&Loop::run, loop.get());
  } catch (const std::system_error& error) {
    return Fail("start loop {}: {}", loop->name_, error.what());
  }
  return loop;
}

Loop::~Loop() {
  // There is no thread if Start failed halfway.
  if (!thread_.joinable()) return;
  // Set by posted work, the flag is touched on the loop's thread alone, and the post also wakes
  // the loop.
  Post([this] { stopping_ = true; });
  thread_.join();
}

void Loop::Post(Work work) {
  const LockGuard lock(mutex_);
  // One ring is enough until the queue is taken, because runPosted takes all of it at once.
  if (posted_.empty()) eventfd_write(bell_.Get(), 1);
  posted_.push_back(std::move(work));
}

void Loop::Call(const std::function<void()>& work) {
  // Waiting here for the own thread would never end.
  if (std::this_thread::get_id() == thread_.get_id()) return work();
  std::promise<void> done;
  const std::future<void> finished = done.get_future();
  Post([&, done = std::move(done)]() mutable {
    // Catches an exception before set_value, which must be reached or the caller would not learn
    // that the work is over.
    guarded(work);
    done.set_value();
  });
  finished.wait();
}

void Loop::run() {
  ofThisThread = this;
  pthread_setname_np(pthread_self(), name_.substr(0, longestThreadName).c_str());
  while (!stopping_) {
    wait();
    runWatches();
    runTimers();
    runPosted();
  }
  while (runPosted()) continue;
}

void Loop::wait() {
  epoll_event events[eventsPerRound];
  // A failed or interrupted wait gives -1, and the loop below then adds nothing.
  const int count = epoll_wait(poller_.Get(), events, eventsPerRound, setAlarm() ? -1 : 0);
  for (int i = 0; i < count; ++i) ready_.push_back(static_cast<Watch*>(events[i].data.ptr));
}

// Returns false if a timer is due already. Deadlines mostly move into the future, so an alarm that is too
// early is left as it is: one needless round is cheaper than a system call for each packet.
bool Loop::setAlarm() {
  if (timers_.empty()) return true;
  const Moment deadline = timers_.front()->deadline_;
  const Moment present = Now();
  if (deadline <= present) return false;
  // With an alarm at 10 ms and the deadline moved from there to 30 ms, the loop wakes at 10, finds
  // nothing due, and only then sets the alarm to 30.
  if (alarmAt_ > present && alarmAt_ <= deadline) return true;

  alarmAt_ = deadline;
  const std::int64_t nanoseconds = std::chrono::nanoseconds(deadline.time_since_epoch()).count();
  const itimerspec time{.it_value = {nanoseconds / std::nano::den, nanoseconds % std::nano::den}};
  timerfd_settime(alarm_.Get(), TFD_TIMER_ABSTIME, &time, nullptr);
  return true;
}

void Loop::runWatches() {
  // Each entry is read just before its turn, since an earlier callback may have destroyed the
  // watch and so set it to null.
  for (Watch* const watch : ready_)
    if (watch) guarded([=] { watch->ready_.Run(); });
  ready_.clear();
}

void Loop::runTimers() {
  // Taken once for the round. SetAt puts deadlines after it, so a timer that is set again by its
  // callback waits for a later round.
  expiredUntil_ = Now();
  while (!timers_.empty() && timers_.front()->deadline_ <= expiredUntil_) {
    Timer& timer = *timers_.front();
    // Taken out of the heap before the callback, which may set the timer again or destroy it; the
    // timer isn't touched afterwards.
    unschedule(timer);
    guarded([&] { timer.expired_.Run(); });
  }
}

// Returns whether there was any work.
bool Loop::runPosted() {
  UniqueLock lock(mutex_);
  // Work posted by this batch waits for the next round, so that watches and timers get their turn
  // in between.
  auto batch = std::exchange(posted_, {});
  lock.unlock();
  for (auto& work : batch) {
    guarded([&] { work(); });
    // Frees what the work holds before the next work runs, not at the end of the batch.
    work = nullptr;
  }
  return !batch.empty();
}

void Loop::guarded(const std::function<void()>& callback) {
  const auto run = [&](const std::function<void()>& work) {
    if (const auto panic = CatchPanic(work)) logger::Error("{}: {} | {}", name_, panic->Text, panic->Stack);
  };
  run(callback);
  // Follow-up work may add more, so this repeats until none is left. An owner destroyed meanwhile
  // has let its work go, and lock then gives null.
  while (!next_.empty())
    for (const std::weak_ptr<Work>& next : std::exchange(next_, {}))
      if (const auto work = next.lock()) run([&] { (*work)(); });
}

// Only the owner of the work keeps it alive until then.
void Loop::runNext(std::weak_ptr<Work> work) {
  assert(ofThisThread);
  ofThisThread->next_.push_back(std::move(work));
}

void Loop::schedule(Timer& timer) {
  if (!timer.IsSet()) {
    timers_.push_back(&timer);
    timer.place_ = timers_.size() - 1;
  }
  settle(timer.place_);
}

void Loop::unschedule(Timer& timer) {
  const std::size_t place = std::exchange(timer.place_, Timer::unset);
  // The last timer fills the gap. If the removed one was itself the last, place now equals the
  // size and nothing is left to settle.
  timers_[place] = timers_.back();
  timers_.pop_back();
  if (place < timers_.size()) settle(place);
}

// Moves the timer at this place up or down until the heap is in order.
void Loop::settle(std::size_t place) {
  Timer* const timer = timers_[place];
  // Pulls another timer into the gap and moves the gap to where that one was; the settled timer is
  // written once, at the end.
  const auto moveTo = [&](std::size_t other) {
    timers_[place] = timers_[other];
    timers_[place]->place_ = place;
    place = other;
  };
  while (place > 0 && timer->deadline_ < timers_[(place - 1) / 2]->deadline_) moveTo((place - 1) / 2);
  // The children of place 1 are 3 and 4. The earlier of them moves up, or the other would end
  // below a later one.
  for (std::size_t child; (child = 2 * place + 1) < timers_.size(); moveTo(child)) {
    if (child + 1 < timers_.size() && timers_[child + 1]->deadline_ < timers_[child]->deadline_) ++child;
    if (timer->deadline_ <= timers_[child]->deadline_) break;
  }
  timers_[place] = timer;
  timer->place_ = place;
}

Timer::~Timer() { Cancel(); }

void Timer::SetAt(Moment deadline) {
  // Otherwise a timer that sets itself to the past would keep the loop in one round for ever.
  deadline_ = std::max(deadline, loop_.expiredUntil_ + Moment::duration(1));
  loop_.schedule(*this);
}

void Timer::Cancel() {
  if (IsSet()) loop_.unschedule(*this);
}

Watch::~Watch() { (void)Wait(For::Nothing); }

Result<void> Watch::Wait(For wanted) {
  if (wanted == wanted_) return {};
  if (wanted == For::Nothing) {
    epoll_ctl(loop_.poller_.Get(), EPOLL_CTL_DEL, descriptor_, nullptr);
    // Nulled and not erased, because runWatches may be going through the list right now.
    std::ranges::replace(loop_.ready_, this, nullptr);
  } else {
    epoll_event event{.events = eventsOf(wanted), .data = {.ptr = this}};
    // epoll refuses to add a descriptor twice or to modify one it doesn't have, so wanted_ must
    // match its state.
    const int operation = wanted_ == For::Nothing ? EPOLL_CTL_ADD : EPOLL_CTL_MOD;
    if (epoll_ctl(loop_.poller_.Get(), operation, descriptor_, &event) != 0)
      return Fail("watch a descriptor: {}", std::strerror(errno));
  }
  // Reached only on success, so a failed call leaves the earlier wait in force.
  wanted_ = wanted;
  return {};
}

}  // namespace net
