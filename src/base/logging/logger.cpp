/*
 * Keeps recent messages in memory and passes them on to the console and, once opened, a file.
 * Write stores an entry in one of two rings under the lock, queues its line for the outlets, and
 * waits for them only after unlocking. Messages that contain a phrase of a living KnownTrouble are
 * demoted to debug and stay in memory alone. A file opened later first receives what the rings
 * hold, and GetLogs reads the same rings, newest entry first.
 */
#include "base/logging/logger.h"

#include <atomic>
#include <ctime>
#include <deque>
#include <set>

#include <fmt/chrono.h>
#include <poll.h>
#include <unistd.h>

#include "base/logging/log_file.h"
#include "base/logging/log_outlet.h"
#include "base/mutex.h"
#include "base/text/text.h"

namespace logger {
namespace {

// Applies to each of the two rings, so up to 20,480 entries are held.
constexpr std::size_t ringSize = 10'240;

// Returns "" beyond the last level.
std::string_view nameOf(Level level) {
  switch (level) {
    case Level::Debug: return "DEBUG";
    case Level::Info: return "INFO";
    case Level::Notice: return "NOTICE";
    case Level::Warning: return "WARNING";
    case Level::Error: return "ERROR";
    case Level::Critical: return "CRITICAL";
  }
  // ParseLevel counts upwards until it meets this, so the levels must be consecutive and begin at
  // 0.
  return "";
}

struct Entry {
  std::time_t time;
  Level level;
  std::string text;
  // Gives the order across both rings, for which `time` is too coarse with its whole seconds.
  std::uint64_t number = 0;

  std::string Line() const {
    return fmt::format("{:%Y/%m/%d %H:%M:%S} {} - {}", fmt::localtime(time), nameOf(level), text);
  }
};

// Whoever shares the terminal may have made it non-blocking.
void awaitConsole() {
  // Waits without a limit, which holds up only the outlet's own thread.
  pollfd console{.fd = STDERR_FILENO, .events = POLLOUT, .revents = 0};
  ::poll(&console, 1, -1);
}

void writeToConsole(std::string_view lines) {
  while (!lines.empty()) {
    const ssize_t written = ::write(STDERR_FILENO, lines.data(), lines.size());
    if (written > 0) lines.remove_prefix(static_cast<std::size_t>(written));
    else if (errno == EAGAIN) awaitConsole();
    else if (errno != EINTR) return;
  }
}

struct Log {
  std::atomic<Level> consoleLevel = Level::Info;
  Mutex mutex;
  std::uint64_t written GUARDED_BY(mutex) = 0;

  // Anyone can cause debug messages, by fetching subscriptions. They must not push out the others.
  std::deque<Entry> debugRing GUARDED_BY(mutex);
  std::deque<Entry> ring GUARDED_BY(mutex);

  // Two KnownTrouble may share a phrase, and the end of one must not cancel the other.
  std::multiset<std::string> known GUARDED_BY(mutex);  // phrases of KnownTrouble

  const LogOutlet console{writeToConsole};
  std::shared_ptr<const LogOutlet> file GUARDED_BY(mutex);

  // Returns the entries of both rings, oldest first.
  std::vector<const Entry*> Entries() const REQUIRES(mutex) {
    std::vector<const Entry*> entries;
    for (const auto* part : {&debugRing, &ring})
      for (const Entry& entry : *part) entries.push_back(&entry);
    // Both halves are already sorted, as numbers only grow within a ring. Debug entries 2 and 5
    // and others 1, 3 and 4 merge into 1 to 5. The pointers hold only while the lock does, since a
    // later Write may drop an entry.
    std::ranges::inplace_merge(entries, entries.begin() + std::ssize(debugRing), {}, &Entry::number);
    return entries;
  }

  bool IsKnown(std::string_view message) const REQUIRES(mutex) {
    return std::ranges::any_of(known, [&](const std::string& phrase) { return message.contains(phrase); });
  }
};

// Never destroyed, as threads may write while the process ends.
Log& theLog() {
  static Log& log = *new Log;
  return log;
}

}  // namespace

std::optional<Level> ParseLevel(std::string_view name) {
  for (Level level{}; !nameOf(level).empty(); level = static_cast<Level>(std::to_underlying(level) + 1))
    if (EqualIgnoringCase(nameOf(level), name)) return level;
  return {};
}

void SetLevel(Level least) { theLog().consoleLevel = least; }

void Write(Level level, std::string_view message) {
  while (message.ends_with('\n') || message.ends_with('\r')) message.remove_suffix(1);
  Log& log = theLog();
  // This copy keeps the outlet alive for the Await below if CloseFile runs in between.
  std::shared_ptr<const LogOutlet> file;
  LogOutlet::Ticket inFile = 0;
  std::string line;
  {
    const LockGuard lock(log.mutex);
    const bool isKnown = log.IsKnown(message);
    if (isKnown) level = Level::Debug;
    Entry entry{std::time(nullptr), level, OneLine(message)};
    line = entry.Line() + "\n";
    std::deque<Entry>& ring = level <= Level::Debug ? log.debugRing : log.ring;
    if (ring.size() == ringSize) ring.pop_front();
    // Numbering and queueing for the file share one lock, so the file has the lines in the order
    // of their numbers. Add doesn't wait for the disk, which makes it fit to call here.
    entry.number = ++log.written;
    ring.push_back(std::move(entry));
    if (isKnown) return;
    file = log.file;
    if (file) inFile = file->Add(line);
  }
  // The level limits the console alone; the file gets debug messages, too. Ticket 0 makes Await
  // return at once.
  const LogOutlet::Ticket inConsole = level >= log.consoleLevel ? log.console.Add(line) : 0;
  log.console.Await(inConsole);
  if (file) file->Await(inFile);
}

KnownTrouble::KnownTrouble(std::string phrase) : phrase_(std::move(phrase)) {
  const LockGuard lock(theLog().mutex);
  theLog().known.insert(phrase_);
}

KnownTrouble::~KnownTrouble() {
  const LockGuard lock(theLog().mutex);
  // Erasing by iterator removes one entry, while erasing by value would remove all equal ones.
  theLog().known.erase(theLog().known.find(phrase_));
}

// Goes to the console whatever the level, and into neither the rings nor the file.
void Print(std::string_view text) {
  const LogOutlet& console = theLog().console;
  console.Await(console.Add(text));
}

void OpenFile(const std::string& folder) {
  Log& log = theLog();
  auto file = LogFile::Open(folder, "korvo");
  if (!file) return Print(fmt::format("log file: {}\n", file.error().Text));
  // A std::function must be copyable, which a lambda holding a unique_ptr isn't, hence the
  // shared_ptr.
  const auto write = [file = std::shared_ptr(*std::move(file))](std::string_view lines) {
    file->Write(lines);
  };
  // Held until the rings are queued, so that no message is missing from the file, written twice or
  // placed before older ones.
  const LockGuard lock(log.mutex);
  log.file = std::make_shared<LogOutlet>(write);
  std::string ring;
  for (const Entry* entry : log.Entries()) ring += entry->Line() + "\n";
  // Added as one text to an outlet where nothing waits yet, so its limit on waiting bytes can't
  // refuse it.
  log.file->Add(ring);
}

void CloseFile() {
  std::shared_ptr<const LogOutlet> closing;  // outlives the lock, as closing takes a while
  const LockGuard lock(theLog().mutex);
  closing.swap(theLog().file);
}

std::vector<std::string> GetLogs(std::size_t count, std::string_view level) {
  // An unknown level name selects errors and worse.
  const Level least = ParseLevel(level).value_or(Level::Error);
  std::vector<Entry> entries;
  {
    const LockGuard lock(theLog().mutex);
    const std::vector<const Entry*> all = theLog().Entries();
    // At most as many as one ring holds are returned, even though both are searched. Entries are
    // copied under the lock and formatted after it, so that writers wait less.
    for (auto entry = all.rbegin(); entry != all.rend() && entries.size() < std::min(count, ringSize);
         ++entry)
      if ((*entry)->level >= least) entries.push_back(**entry);
  }
  std::vector<std::string> lines;
  lines.reserve(entries.size());
  for (const Entry& entry : entries) lines.push_back(entry.Line());
  return lines;
}

}  // namespace logger
