/*
 * Starts programs through Launched and follows them until they exit, in one of two ways.
 * RunCommand follows on the calling thread, gathers the output and lets the end of the context
 * wake it. ChildProcess::Start hands out a Child, whose own thread passes the output to the
 * Listener, then marks the end under the mutex and lastly calls Ended.
 */
#include "base/process/child_process.h"

#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <thread>

#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "base/mutex.h"
#include "base/process/launch.h"
#include "base/text/text.h"
#include "base/threads/tasks.h"

namespace {

// Becomes readable when the context ends.
class EndSignal {
 public:
  explicit EndSignal(const Context& context)
      : event_(::eventfd(0, EFD_CLOEXEC)),
        watch_(context.OnEnd([this] { ::eventfd_write(event_.Get(), 1); })) {}

  int Get() const { return event_.Get(); }

 private:
  Descriptor event_;
  // Declared after event_, so that it is gone before the descriptor its callback writes to.
  std::unique_ptr<Context::Watch> watch_;
};

// Splits a stream of bytes into lines.
class Lines {
 public:
  // Given "ab", a line break and "cd", it hands on "ab" and keeps "cd" until more bytes come.
  void Add(std::string_view bytes, const std::function<void(std::string_view)>& take) {
    constexpr std::size_t longest = 1 << 20;
    rest_ += bytes;
    std::size_t start = 0;
    for (std::size_t end; (end = rest_.find('\n', start)) != rest_.npos; start = end + 1)
      hand(std::string_view(rest_).substr(start, end - start), take);
    rest_.erase(0, start);
    // A line without an end would fill the memory, so beyond 1 MiB it is handed on in pieces.
    if (rest_.size() > longest) Finish(take);
  }
  void Finish(const std::function<void(std::string_view)>& take) {
    if (!rest_.empty()) hand(rest_, take);
    rest_.clear();
  }

 private:
  static void hand(std::string_view line, const std::function<void(std::string_view)>& take) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    take(line);
  }

  std::string rest_;
};

class Child : public ChildProcess {
 public:
  Child(Launched launched, Listener listener)
      : launched_(std::move(launched)), listener_(std::move(listener)), thread_([this] { follow(); }) {}
  // Without the kill, joining thread_ would take as long as the child cares to run.
  ~Child() override { launched_.Signal(SIGKILL); }

  int Id() const override { return launched_.Id(); }
  void Signal(int signal) override { launched_.Signal(signal); }
  bool Running() const override {
    const LockGuard lock(mutex_);
    return !ended_;
  }
  bool WaitFor(std::chrono::milliseconds time) override {
    UniqueLock lock(mutex_);
    return changed_.wait_for(lock, time, [&]() REQUIRES(mutex_) { return ended_; });
  }

 private:
  void follow() {
    const auto hand = [](const auto& listener, std::string_view text) {
      if (listener) RunGuarded("output of a child process", [&] { listener(text); });
    };
    const auto take = [&](std::string_view line) { hand(listener_.Line, line); };
    Lines lines[2];
    Finished finished;
    finished.Status = launched_.Follow(-1, [&](int stream, std::string_view bytes) {
      if (stream == 0 && listener_.Record) hand(listener_.Record, bytes);
      else lines[stream].Add(bytes, take);
      return true;
    });
    for (Lines& rest : lines) rest.Finish(take);
    {
      const LockGuard lock(mutex_);
      ended_ = true;
      changed_.notify_all();
    }
    // Called without the lock, so that the callback may ask Running. It may still be at work when
    // WaitFor has already returned true.
    if (listener_.Ended) RunGuarded("end of a child process", [&] { listener_.Ended(finished); });
  }

  Launched launched_;
  Listener listener_;
  mutable Mutex mutex_;
  std::condition_variable changed_;
  bool ended_ GUARDED_BY(mutex_) = false;
  // Declared last, so that follow() finds the other members built, and is joined before they are
  // destroyed.
  std::jthread thread_;
};

}  // namespace

std::string Finished::Describe() const {
  if (Status >= 0) return fmt::format("exit status {}", Status);
  return "signal: " + LowerAscii(::strsignal(-Status));
}

Result<Finished> RunCommand(const Context& context, const Command& command, std::size_t limit) {
  TRY(context.Check());
  Launched child = TRY(Launched::Start(command));
  const EndSignal end(context);
  Finished finished;
  bool tooMuch = false;
  finished.Status = child.Follow(end.Get(), [&](int stream, std::string_view bytes) {
    (stream == 0 ? finished.Output : finished.Errors) += bytes;
    // Both streams count together: with a limit of 100, 60 bytes on each are too many.
    tooMuch = finished.Output.size() + finished.Errors.size() > limit;
    return !tooMuch;
  });
  if (tooMuch) return Fail("{} wrote more than {} bytes", command.Program, limit);
  // The SIGKILL may have come from Follow because the context ended, which is then the error to
  // report. With another status the result stands, even if the context has ended since.
  if (finished.Status == -SIGKILL) TRY(context.Check());
  return finished;
}

Result<std::unique_ptr<ChildProcess>> ChildProcess::Start(const Command& command, Listener listener) {
  const auto output = listener.Record ? Launched::Output::Records : Launched::Output::Bytes;
  return std::make_unique<Child>(TRY(Launched::Start(command, output)), std::move(listener));
}

Result<std::string> FindProgram(const std::string& name, const std::string& path) {
  // Made absolute because the child changes to its folder before execve, and a relative path would
  // then lead elsewhere.
  if (name.contains('/')) return std::filesystem::absolute(name).string();
  for (const std::string& folder : Split(path, ':')) {
    const std::string program = folder + "/" + name;
    // Empty entries are skipped, not taken for the working directory.
    if (!folder.empty() && ::access(program.c_str(), X_OK) == 0) return program;
  }
  return Fail("{}: not found in PATH", name);
}

bool HasProgram(const std::string& name) {
  const char* path = std::getenv("PATH");
  return FindProgram(name, path ? path : "").has_value();
}
