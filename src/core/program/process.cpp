/*
 * Runs the core as a child process and keeps track of its end. Start opens the logs, builds the
 * command, launches the child and then attaches the log hooks; the child's listener feeds output
 * to `output_` and reports the exit to `ended`. `running_`, guarded by `mutex_`, links the two
 * sides: start sets it, `ended` clears it and wakes WaitForEnd, on which Stop relies. The panel's
 * core gets its configuration through standard input, while a core with a file of its own reads
 * that file and has neither CoreLogs nor connections.
 */
#include "core/program/process.h"

#include <csignal>
#include <filesystem>

#include <sys/resource.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/time/duration.h"
#include "core/config/names.h"
#include "core/config/socket_files.h"
#include "core/program/executable.h"

namespace core {
namespace {

constexpr std::chrono::seconds stopTime(2);
// Start waits for the version query, so this also bounds how long that can hold it up.
constexpr std::chrono::seconds versionTime(5);

// Returns a line of the core's log with what the client and the inbound are called today.
std::string inWordsOfToday(std::string_view line, const Names& names) {
  std::string shown(line);
  // `name` must be a view into `line`, as its offset is computed from the pointers. The offsets
  // are those of the unchanged line, so the later name has to be replaced first: with an inbound
  // at 10 and a client at 40, a new client name leaves 10 valid, but a longer inbound name would
  // shift 40. An empty `today` leaves the name as it is.
  const auto replace = [&](std::string_view name, const std::string& today) {
    if (!today.empty())
      shown.replace(static_cast<std::size_t>(name.data() - line.data()), name.size(), today);
  };
  const auto read = ReadAccessLine(line);
  if (!read) return shown;
  // The client stands behind the inbound.
  if (!read->Name.empty()) replace(read->Name, names.EmailOf(std::string(read->Name)));
  replace(read->InboundTag, names.Tags().TodayOf(std::string(read->InboundTag)));
  return shown;
}

}  // namespace

// A core counts as running from its start until `crashed_` has been told of its end, so that nobody starts
// another one before that. `error_` tells why the latest start has failed, or why the core has ended unasked.

Process::Process(const Environment& environment, Config config, Crashed crashed, std::string configPath)
    : environment_(environment),
      crashed_(std::move(crashed)),
      ownConfigPath_(std::move(configPath)),
      output_(ownConfigPath_.empty() ? environment.GetLogFolder() : ""),
      config_(std::make_shared<const Config>(std::move(config))) {}

Process::~Process() {
  if (IsRunning()) (void)Stop();
}

Result<void> Process::Start() {
  if (IsRunning()) return Fail("xray is already running");
  Result<void> started = start();
  if (started) return started;
  logger::Error("Failure in running xray-core process: {}", started.error().Text);
  error_.Set(started.error());
  return started;
}

Result<void> Process::start() {
  const std::string logFolder = environment_.GetLogFolder();
  logger::WarnIfFailed(MakeFolder(logFolder), "Failed to create log folder");
  std::unique_ptr<CoreLogs> logs = openLogs();
  const Command command = TRY(commandWith(logs.get()));
  RemoveStaleSockets(*GetConfig());
  // Cleared before the launch, since `ended` may set a new error as soon as the child exists.
  error_.Set({});
  intentionalStop_ = false;
  {
    // Set before the launch as well: a core that exits at once may reach `ended` first, and
    // setting this afterwards would leave a dead core counted as running.
    LockGuard lock(mutex_);
    running_ = true;
  }
  ChildProcess::Listener listener{.Line = [this](std::string_view line) { output_.Write(line); },
                                  .Ended = [this](const Finished& finished) { ended(finished); }};
  // The raw pointer stays valid when `logs` is moved to `logs_` below, because the move passes on
  // ownership and not the object.
  if (logs) listener.Record = [logs = logs.get()](std::string_view record) { logs->Take(record); };
  auto child = ChildProcess::Start(command, std::move(listener));
  if (!child) {
    LockGuard lock(mutex_);
    running_ = false;
    return tl::unexpected(child.error());
  }
  const int id = (*child)->Id();
  {
    // The swap leaves the earlier child in `child`, so that it is destroyed after the lock is
    // released; its exit callback takes the same mutex.
    LockGuard lock(mutex_);
    child_.swap(*child);
  }
  child->reset();  // an earlier one, which still uses its logs
  logs_ = std::move(logs);
  if (logs_) followLogs(id);
  refreshVersion();
  return {};
}

// The file is for people, and for a start without the database. The core has other names for some clients,
// and logs elsewhere.
Result<Command> Process::commandWith(const CoreLogs* logs) const {
  // The file is written in both cases, but a failure is fatal only for a core that reads it.
  // Otherwise it ends in a warning, as the core gets its text from standard input.
  const Result<void> written = PersistConfig();
  if (!ownConfigPath_.empty()) {
    TRY(written);
    return CoreCommand(environment_, {"-c", ownConfigPath_});
  }
  // A copy, so that the log section meant for the core shows up neither in GetConfig nor in the
  // file.
  Config config = *GetConfig();
  if (logs) config.LogConfig = {logs->Section()};
  Result<std::string> text = WriteConfig(config);
  if (!text) return tl::unexpected(written.error());
  if (!written) logger::Warning("{}", written.error().Text);
  Command command = CoreCommand(environment_, {"-c", "stdin:"});
  command.Input = *std::move(text);
  return command;
}

// Returns null for a core that keeps its logs to itself.
std::unique_ptr<CoreLogs> Process::openLogs() const {
  if (!ownConfigPath_.empty()) return nullptr;
  auto logs = CoreLogs::Open(GetConfig()->LogConfig.Text);
  if (logger::WarnIfFailed(logs, "The panel can't tell whose connections Xray has")) return nullptr;
  return *std::move(logs);
}

void Process::followLogs(int child) {
  auto connections = std::make_shared<RunConnections>(CoreSockets::Of(child));
  // The configuration is set before Begin, so that the first access line already meets it. The
  // hooks share ownership of `connections`, and SetConfig reaches the same object through
  // `connections_`.
  connections->Follow(*GetConfig());
  CoreLogs::Hooks hooks{.Accessed = [connections](std::string_view line) { connections->Hear(line); },
                        .Console = LogWriter::WriteAccess,
                        .Output = [this](std::string_view line) { output_.WriteRecord(line); }};
  if (const auto names = GetConfig()->Names)
    hooks.Shown = [names](std::string_view line) { return inWordsOfToday(line, *names); };
  logs_->Begin(std::move(hooks));
  connections_.Set(std::move(connections));
}

void Process::ended(const Finished& finished) {
  // The output and `error_` are settled before `running_` is cleared, so whoever WaitForEnd wakes
  // can read the reason at once. An unasked exit with status 2 sets `error_` and calls `crashed_`;
  // status 1 only sets `error_`; status 0 or an exit after Stop does neither.
  output_.Flush();
  const bool unasked = finished.Status != 0 && !intentionalStop_;
  const Error error{finished.Describe(), {}};
  if (unasked) error_.Set(error);
  // Exit status 1 means that the core refused its configuration, which is not a crash.
  if (unasked && finished.Status != 1) {
    const bool isTrial = !ownConfigPath_.empty();
    logger::Write(isTrial ? logger::Level::Debug : logger::Level::Error,
                  fmt::format("Failure in running xray-core: {}", error.Text));
    if (crashed_) crashed_(error);
  }
  LockGuard lock(mutex_);
  running_ = false;
  finished_.notify_all();
}

Result<void> Process::Stop() {
  if (!IsRunning()) return FailAs(XrayNotRunning, "xray is not running");
  // Must precede the signal, or `ended` could take the kill for a crash. It stays set if the wait
  // times out, so a late exit isn't reported either.
  intentionalStop_ = true;
  // The panel's own configuration file is spared even if it was passed as `configPath`.
  if (!ownConfigPath_.empty() && ownConfigPath_ != GetConfigPath(environment_))
    unlink(ownConfigPath_.c_str());
  {
    LockGuard lock(mutex_);
    child_->Signal(SIGKILL);
  }
  if (WaitForEnd(stopTime)) return {};
  return Fail("timed out waiting for xray-core process to stop after {}", FormatDuration(stopTime));
}

bool Process::WaitForEnd(std::chrono::milliseconds time) {
  UniqueLock lock(mutex_);
  // Returns true at once if nothing is running, also before the first Start.
  return finished_.wait_for(lock, time, [&]() REQUIRES(mutex_) { return !running_; });
}

bool Process::IsRunning() const {
  LockGuard lock(mutex_);
  return running_;
}

std::string Process::GetResult() const {
  const std::string line = output_.LastLine();
  if (!line.empty()) return line;
  const auto error = GetErr();
  return error ? error->Text : "";
}

std::int64_t Process::GetAPIPort() const {
  const auto config = GetConfig();
  const InboundConfig* api = FindInbound(*config, "api");
  return api ? api->Port : 0;
}

std::chrono::seconds Process::GetUptime() const {
  // Counts from the construction of the object, not from Start, and goes on after the core has
  // exited.
  return std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - made_);
}

double Process::DescriptorsInUse() const {
  const LockGuard lock(mutex_);
  rlimit limit{};
  // `rlim_cur` is the soft limit, and each entry of the fd folder is one open descriptor: 256
  // entries with a limit of 1024 give 0.25. The lock keeps `child_` from being swapped meanwhile.
  if (!child_ || ::prlimit(child_->Id(), RLIMIT_NOFILE, nullptr, &limit) != 0 || limit.rlim_cur == 0)
    return 0;
  std::error_code error;
  const std::filesystem::directory_iterator open(fmt::format("/proc/{}/fd", child_->Id()), error);
  return static_cast<double>(std::distance(begin(open), end(open))) / static_cast<double>(limit.rlim_cur);
}

std::int64_t Process::MemoryInUse() const {
  const LockGuard lock(mutex_);
  if (!child_) return 0;
  const auto pages = Split(ReadFile(fmt::format("/proc/{}/statm", child_->Id())).value_or(""), ' ');
  // The second number in statm is the resident memory in pages: 5000 pages of 4096 bytes are
  // 20,480,000 bytes.
  return pages.size() < 2 ? 0 : ParseInteger(pages[1]).value_or(0) * ::sysconf(_SC_PAGESIZE);
}

std::int64_t Process::ProcessorTime() const {
  const LockGuard lock(mutex_);
  const std::string state = child_ ? ReadFile(fmt::format("/proc/{}/stat", child_->Id())).value_or("") : "";
  // What comes before is the program's name, with whatever is in it.
  const auto fields = Split(std::string_view(state).substr(state.rfind(')') + 1), ' ');
  // The text after the parenthesis begins with a space, so field 0 is empty and the state, third
  // in the file, is field 1. The user time, fourteenth in the file, is thus field 12.
  constexpr std::size_t own = 12;  // followed by the time in the kernel
  if (fields.size() <= own + 1) return 0;
  return ParseInteger(fields[own]).value_or(0) + ParseInteger(fields[own + 1]).value_or(0);
}

void Process::SetConfig(Config config) {
  // The configuration is replaced as a whole and never edited, so callers that still hold the
  // earlier pointer keep a consistent one.
  auto changed = std::make_shared<const Config>(std::move(config));
  config_.Set(changed);
  if (const auto connections = connections_.Get()) connections->Follow(*changed);
}

// For people, it has the emails of today in place of names in the core.
Result<void> Process::PersistConfig() const {
  const auto config = GetConfig();
  const auto text = TRY(Wrap(WriteConfig(config->Names ? config->Names->Today(*config) : *config),
                             "Failed to generate XRAY configuration files"));
  // An unchanged file isn't written again. A missing or unreadable one compares as "" and is
  // written, readable by its owner alone.
  if (ReadFile(configPath()).value_or("") == text) return {};
  return Wrap(WriteFile(configPath(), text, 0600), "Failed to write configuration file");
}

void Process::refreshVersion() {
  const Context patience = Context().WithTimeout(versionTime);
  const auto answer = RunCommand(patience, CoreCommand(environment_, {"-version"}));
  // The version is the second word of the output. A failed, late or one-word answer gives
  // "Unknown".
  const std::vector<std::string> words = Split(answer && answer->Status == 0 ? answer->Output : "", ' ');
  version_.Set(words.size() > 1 ? words[1] : "Unknown");
}

std::string Process::configPath() const {
  return ownConfigPath_.empty() ? GetConfigPath(environment_) : ownConfigPath_;
}

}  // namespace core
