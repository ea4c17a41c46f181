/*
 * Turns signals into values that one loop can wait for. The table `meanings` says which signals
 * are meant; the constructor blocks them, Wait takes pending ones, and Release undoes the
 * blocking.
 */
#include "app/signals.h"

#include <map>

#include <signal.h>
#include <unistd.h>

namespace app {
namespace {

// Sorted by number, and Send takes the first match: End is sent as SIGINT, which is 2, not as
// SIGTERM, which is 15.
const std::map<int, Signals::Signal> meanings = {
    {SIGHUP, Signals::Restart}, {SIGUSR1, Signals::RestartCore}, {SIGUSR2, Signals::Replace},
    {SIGTERM, Signals::End},    {SIGINT, Signals::End},
};

sigset_t allOfThem() {
  sigset_t set;
  sigemptyset(&set);
  for (const auto& [number, meaning] : meanings) sigaddset(&set, number);
  return set;
}

void maskEnd(int how) {
  sigset_t set;
  sigemptyset(&set);
  for (const auto& [number, meaning] : meanings)
    if (meaning == Signals::End) sigaddset(&set, number);
  // Changes the mask of the calling thread alone.
  pthread_sigmask(how, &set, nullptr);
}

}  // namespace

Signals::EndAtOnce::EndAtOnce() { maskEnd(SIG_UNBLOCK); }
Signals::EndAtOnce::~EndAtOnce() { maskEnd(SIG_BLOCK); }

Signals::Signals() {
  const sigset_t set = allOfThem();
  pthread_sigmask(SIG_BLOCK, &set, nullptr);
  signal(SIGPIPE, SIG_IGN);
}

std::optional<Signals::Signal> Signals::Wait(std::chrono::seconds time) {
  const sigset_t set = allOfThem();
  const timespec patience = {.tv_sec = time.count(), .tv_nsec = 0};
  const int number = sigtimedwait(&set, nullptr, &patience);
  // An interrupted wait also ends here, so nullopt may come before the time is over.
  if (number < 0) return {};
  return meanings.at(number);
}

void Signals::Send(Signal signal) {
  for (const auto& [number, meaning] : meanings)
    if (meaning == signal) {
      kill(getpid(), number);
      return;
    }
}

void Signals::Release() {
  const sigset_t set = allOfThem();
  // An ignored signal and a blocked one both stay so across exec, and the next program would
  // inherit them.
  signal(SIGPIPE, SIG_DFL);
  pthread_sigmask(SIG_UNBLOCK, &set, nullptr);
}

}  // namespace app
