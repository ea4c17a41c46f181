#include "core/program/log_pipes.h"

#include <cassert>
#include <cstring>

#include <fcntl.h>
#include <unistd.h>

#include "base/text/text.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr int pipeSize = 1 << 20;

// Waking up for every line would cost more than the line. The pipe holds those of several seconds meanwhile.
constexpr auto pause = 5ms;

void forEachLine(std::string_view lines, const std::function<void(std::string_view)>& use) {
  while (!lines.empty()) {
    const std::size_t end = lines.find('\n');
    use(lines.substr(0, end));
    lines.remove_prefix(std::min(end, lines.size() - 1) + 1);
  }
}

void follow(int pipe, LogCopy* copy, const std::function<void(std::string_view)>& hear) {
  std::string unread;  // begins with a line
  char buffer[64 * 1024];
  for (;;) {
    const ssize_t got = ::read(pipe, buffer, sizeof buffer);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return;
    unread.append(buffer, static_cast<std::size_t>(got));
    const std::size_t end = unread.rfind('\n') + 1;
    const std::string_view lines = std::string_view(unread).substr(0, end);
    if (hear) forEachLine(lines, hear);
    if (copy && !lines.empty()) copy->Add(lines);
    unread.erase(0, end);
    if (static_cast<std::size_t>(got) < sizeof buffer) std::this_thread::sleep_for(pause);
  }
}

}  // namespace

Result<std::unique_ptr<LogPipes>> LogPipes::Open(std::string_view section) {
  if (!section.empty()) TRY(CheckJson(section));
  const LogSection logs(section);
  std::unique_ptr<LogPipes> pipes(new LogPipes);
  if (!logs.Mask.empty()) {
    pipes->mask_ = AddressMask::Read(logs.Mask);
    if (!pipes->mask_) return Fail("no mask for addresses: {}", Quoted(logs.Mask));
  }
  const std::string access = TRY(pipes->add(logs.Access));
  // The core doesn't start with a file that it can't open, and would mask both logs or none. Its standard
  // output comes to the panel anyway.
  const std::string error = logs.Error.Is == LogTarget::File ? TRY(pipes->add(logs.Error)) : "";
  pipes->section_ = logs.With(access, error);
  return pipes;
}

// Returns the path by which the core finds the new pipe.
Result<std::string> LogPipes::add(const LogTarget& target) {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) return Fail("pipe: {}", std::strerror(errno));
  ::fcntl(ends[0], F_SETPIPE_SZ, pipeSize);
  pipes_.push_back({.Target = target, .Read = Descriptor(ends[0]), .Write = Descriptor(ends[1])});
  return fmt::format("/proc/self/fd/{}", ends[1]);
}

std::vector<int> LogPipes::Descriptors() const {
  std::vector<int> descriptors;
  for (const Pipe& pipe : pipes_) descriptors.push_back(pipe.Write.Get());
  return descriptors;
}

void LogPipes::Begin(const Hooks& hooks) {
  for (Pipe& pipe : pipes_) {
    assert(pipe.Write);  // it is the first call
    pipe.Write.Close();  // the pipe ends with the core
    pipe.Copy = copyTo(pipe.Target, hooks);
    const auto hear = &pipe == &pipes_.front() ? hooks.Accessed : nullptr;
    pipe.Reader = std::jthread(follow, pipe.Read.Get(), pipe.Copy.get(), hear);
  }
}

std::unique_ptr<LogCopy> LogPipes::copyTo(const LogTarget& target, const Hooks& hooks) const {
  if (target.Is == LogTarget::None) return nullptr;
  const auto shown = [this, shown = hooks.Shown](std::string_view line) { return Masked(shown(line)); };
  if (target.Is == LogTarget::Console)
    return std::make_unique<LogCopy>([shown, console = hooks.Console](std::string_view lines) {
      forEachLine(lines, [&](std::string_view line) { console(shown(line)); });
    });
  return std::make_unique<LogCopy>(
      [shown, file = std::make_shared<SharedLogFile>(target.Path)](std::string_view lines) {
        std::string written;
        forEachLine(lines, [&](std::string_view line) { written.append(shown(line)).append("\n"); });
        file->Append(written);
      });
}

std::string LogPipes::Masked(std::string_view line) const {
  return mask_ ? mask_->Apply(line) : std::string(line);
}

}  // namespace core
