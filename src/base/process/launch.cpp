#include "base/process/launch.h"

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <future>
#include <thread>

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include "base/files/files.h"
#include "base/maps.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "base/threads/worker_pool.h"

extern "C" {  // missing from the header
#include <sys/pidfd.h>
}

namespace {

constexpr std::chrono::milliseconds betweenRecords(5);

struct Pipe {
  Descriptor read;
  Descriptor write;
};

Result<Pipe> makePipe() {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) return Fail("pipe: {}", std::strerror(errno));
  return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

// Every write arrives by itself. The kernel may give it less room than is asked for.
Result<Pipe> makeRecordPipe() {
  constexpr int room = 4 << 20;
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0)
    return Fail("socketpair: {}", std::strerror(errno));
  if (::setsockopt(ends[1], SOL_SOCKET, SO_SNDBUFFORCE, &room, sizeof room) != 0)
    ::setsockopt(ends[1], SOL_SOCKET, SO_SNDBUF, &room, sizeof room);
  return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

// Standard input is a file in memory, so that no thread has to feed a pipe while the child runs.
Result<Descriptor> makeInput(const std::string& text) {
  return text.empty() ? Descriptor(::open("/dev/null", O_RDONLY | O_CLOEXEC)) : FileInMemory(text);
}

std::map<std::string, std::string> environmentOf(const Command& command) {
  std::map<std::string, std::string> variables = command.Environment;
  for (char** variable = environ; *variable; ++variable) {
    const std::string_view text = *variable;
    const std::size_t sign = std::min(text.find('='), text.size());
    variables.emplace(text.substr(0, sign), text.substr(std::min(sign + 1, text.size())));
  }
  return variables;
}

// Everything the child needs, prepared before the fork: after it only async-signal-safe calls are allowed.
struct Plan {
  std::string program;
  std::vector<std::string> texts;
  std::vector<char*> arguments;
  std::vector<char*> environment;
  const char* folder = nullptr;
  std::vector<int> descriptors;
  int streams[3] = {};
  int report = -1;  // gets the error when the program can't be run
};

Result<Plan> planFor(const Command& command) {
  const auto variables = environmentOf(command);
  Plan plan;
  plan.program = TRY(FindProgram(command.Program, ValueIn(variables, "PATH").value_or("")));
  plan.texts.push_back(command.Program);
  plan.texts.insert(plan.texts.end(), command.Arguments.begin(), command.Arguments.end());
  const std::size_t arguments = plan.texts.size();
  for (const auto& [name, value] : variables) plan.texts.push_back(name + "=" + value);
  for (std::size_t i = 0; i < plan.texts.size(); ++i)
    (i < arguments ? plan.arguments : plan.environment).push_back(plan.texts[i].data());
  plan.arguments.push_back(nullptr);
  plan.environment.push_back(nullptr);
  plan.descriptors = command.Descriptors;
  if (!command.Folder.empty()) plan.folder = command.Folder.c_str();
  return plan;
}

void resetSignals() {
  struct sigaction standard {};
  standard.sa_handler = SIG_DFL;
  for (int signal = 1; signal < NSIG; ++signal) ::sigaction(signal, &standard, nullptr);
  sigset_t none;
  ::sigemptyset(&none);
  ::sigprocmask(SIG_SETMASK, &none, nullptr);
}

[[noreturn]] void becomeChild(const Plan& plan, pid_t parent) {
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (::getppid() != parent) ::_exit(127);  // the parent died before the prctl
  ::setsid();  // Ctrl+C at the terminal is for the panel, which ends its children in their order
  resetSignals();
  for (int i = 0; i < 3; ++i) ::dup2(plan.streams[i], i);
  ::syscall(SYS_close_range, 3U, ~0U, 4U);  // CLOSE_RANGE_CLOEXEC, for what libraries opened
  for (const int descriptor : plan.descriptors) ::fcntl(descriptor, F_SETFD, 0);
  if (!plan.folder || ::chdir(plan.folder) == 0)
    ::execve(plan.program.c_str(), plan.arguments.data(), plan.environment.data());
  const int error = errno;
  [[maybe_unused]] const ssize_t written = ::write(plan.report, &error, sizeof error);
  ::_exit(127);
}

// A child dies with the thread that forked it, so one thread forks all and lives as long as the process.
Result<pid_t> forkChild(const Plan& plan) {
  static WorkerPool& forker = *new WorkerPool(1);
  std::packaged_task<Result<pid_t>()> task([&]() -> Result<pid_t> {
    const pid_t parent = ::getpid();
    const pid_t child = ::fork();
    if (child < 0) return Fail("fork: {}", std::strerror(errno));
    if (child == 0) becomeChild(plan, parent);
    return child;
  });
  auto forked = task.get_future();
  forker.Post(std::move(task));
  return forked.get();
}

// Passes the available bytes to `take`. Returns false at the end of the stream or when `take` does.
bool readSome(int stream, const std::function<bool(std::string_view)>& take) {
  char buffer[64 * 1024];
  for (;;) {
    const ssize_t got = ::read(stream, buffer, sizeof buffer);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) return errno == EAGAIN;
    if (got == 0 || !take({buffer, static_cast<std::size_t>(got)})) return false;
  }
}

int statusOf(pid_t child) {
  int status = 0;
  while (::waitpid(child, &status, 0) < 0 && errno == EINTR) {
  }
  return WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status);
}

}  // namespace

Result<Launched> Launched::Start(const Command& command, Output how) {
  Plan plan = TRY(planFor(command));
  const Descriptor input = TRY(makeInput(command.Input));
  Pipe output = TRY(how == Output::Records ? makeRecordPipe() : makePipe());
  Pipe errors = TRY(makePipe());
  Pipe report = TRY(makePipe());
  plan.streams[0] = input.Get();
  plan.streams[1] = output.write.Get();
  plan.streams[2] = errors.write.Get();
  plan.report = report.write.Get();

  Launched launched;
  launched.id_ = TRY(forkChild(plan));
  launched.process_ = Descriptor(::pidfd_open(launched.id_, 0));
  if (!launched.process_) {  // without a pidfd it can't be signalled or watched
    const auto failure = Fail("start {}: {}", command.Program, std::strerror(errno));
    ::kill(launched.id_, SIGKILL);
    statusOf(launched.id_);
    return failure;
  }
  report.write.Close();
  int error = 0;
  if (::read(report.read.Get(), &error, sizeof error) == sizeof error) {
    statusOf(launched.id_);
    return FailAs(CannotExecute, "start {}: {}", command.Program, std::strerror(error));
  }
  for (const int stream : {output.read.Get(), errors.read.Get()}) ::fcntl(stream, F_SETFL, O_NONBLOCK);
  launched.streams_[0] = std::move(output.read);
  launched.streams_[1] = std::move(errors.read);
  launched.output_ = how;
  return launched;
}

void Launched::Signal(int signal) const { ::pidfd_send_signal(process_.Get(), signal, nullptr, 0); }

int Launched::Follow(int wake, const std::function<bool(int stream, std::string_view bytes)>& take) {
  const auto read = [&](int stream) {
    return readSome(streams_[stream].Get(), [&](std::string_view bytes) {
      if (take(stream, bytes)) return true;
      Signal(SIGKILL);
      return false;
    });
  };
  pollfd events[] = {{streams_[0].Get(), POLLIN, 0},
                     {streams_[1].Get(), POLLIN, 0},
                     {process_.Get(), POLLIN, 0},
                     {wake, POLLIN, 0}};
  while (!events[2].revents) {
    // Waking up for every record would cost more than the record.
    if (output_ == Output::Records && events[0].revents) std::this_thread::sleep_for(betweenRecords);
    if (::poll(events, std::size(events), -1) < 0) continue;
    if (events[3].revents) {
      Signal(SIGKILL);
      events[3].fd = -1;
    }
    // Read once more after the exit, but don't wait for EOF: grandchildren may keep the pipes open.
    for (int stream = 0; stream < 2; ++stream)
      if (events[stream].fd >= 0 && (events[stream].revents || events[2].revents) && !read(stream))
        events[stream].fd = -1;
  }
  return statusOf(id_);
}
