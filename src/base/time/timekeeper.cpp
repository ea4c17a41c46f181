// A line is a clock that was never set. `trusted_` is the line on which the time was last taken for right.
// `other_` is the line on which the clock has stood since it left that one, and unset as long as it keeps to
// it. A line that comes from before the machine's start has an Up of 0.
#include "base/time/timekeeper.h"

#include <cstring>
#include <ctime>
#include <limits>

#include <fcntl.h>
#include <unistd.h>

#include "base/files/descriptor.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/time/time_zone.h"

namespace {

constexpr UnixMs adjustment = 5'000;  // a clock is moved by less every now and then
constexpr UnixMs untilTrusted = 5 * 60'000;
constexpr UnixMs betweenNotes = 60'000;

// No clock that shows less is right. Machines without a battery begin in 1970, or in the year in which their
// system was made.
constexpr UnixMs firstPossible = 1'767'225'600'000;  // 2026

}  // namespace

Timekeeper::Clocks Timekeeper::OfMachine() {
  const auto sinceBoot = [] {
    timespec time = {};
    clock_gettime(CLOCK_BOOTTIME, &time);
    return UnixMs{time.tv_sec} * 1000 + time.tv_nsec / 1'000'000;
  };
  return {SystemClock, sinceBoot, Trim(ReadFile("/proc/sys/kernel/random/boot_id").value_or(""))};
}

Timekeeper::Timekeeper(std::string path, Clocks clocks)
    : path_(std::move(path)),
      clocks_(std::move(clocks)),
      now_{clocks_.TimeOfDay(), clocks_.SinceBoot()},
      trusted_{std::max(now_.Time, firstPossible), now_.Up} {
  recall();
}

Present Timekeeper::Look() {
  const LockGuard lock(mutex_);
  look();
  if (!other_) return now_.Time;
  const UnixMs expected = trusted_.At(now_.Up);
  Present present(now_.Time, std::min(now_.Time, expected), std::max(now_.Time, expected));
  if (now_.Time < firstPossible) present = {now_.Time, expected, std::numeric_limits<UnixMs>::max()};
  present.HasJumped = hasJumped();
  return present;
}

bool Timekeeper::isOn(const Line& line) const { return std::abs(line.At(now_.Up) - now_.Time) <= adjustment; }

void Timekeeper::look() {
  now_ = {clocks_.TimeOfDay(), clocks_.SinceBoot()};
  const std::optional<Line> before = other_;
  const bool stands = other_ && isOn(*other_);
  const bool hasStood = stands && now_.Up - other_->Up >= untilTrusted && now_.Time >= firstPossible;
  if (isOn(trusted_) || hasStood) {
    trusted_ = now_;
    other_.reset();
  } else if (!stands) {
    other_ = now_;
  }
  const bool isChanged = other_ != before;
  if (isChanged || now_.Up >= nextNote_) note();
  if (isChanged && other_ && hasJumped())
    logger::Warning(
        "The clock has jumped from {} to {}. What was due in between waits until it has stood for 5 minutes",
        FormatTime(trusted_.At(now_.Up), TimeZone()), FormatTime(now_.Time, TimeZone()));
}

// A machine that was off for a while finds its clock ahead.
bool Timekeeper::hasJumped() const { return trusted_.Up != 0 || now_.Time < trusted_.At(now_.Up); }

// A note is "BOOT UP TRUSTED_TIME TRUSTED_UP", and in doubt also "OTHER_TIME OTHER_UP".
//
// In a container, the service may see another boot id than a command that wrote the note. So if both clocks
// still agree with it, the machine hasn't been restarted: that would have cost time.
void Timekeeper::recall() {
  const std::vector<std::string> words = Split(Trim(ReadFile(path_).value_or("")), ' ');
  std::vector<UnixMs> numbers;
  for (std::size_t i = 1; i < words.size(); ++i) numbers.push_back(ParseInteger(words[i]).value_or(0));
  if (numbers.size() != 3 && numbers.size() != 5) return;
  const Line trusted{numbers[1], numbers[2]};
  const Line latest = numbers.size() == 5 ? Line{numbers[3], numbers[4]} : trusted;
  const bool mayBeSameBoot = numbers[0] <= now_.Up;
  if (mayBeSameBoot && (words[0] == clocks_.Boot || isOn(latest) || isOn(trusted))) {
    trusted_ = trusted;
    if (latest != trusted) other_ = latest;
    return;
  }
  // At least the machine's uptime has passed since the note. If the note may be from this boot, only the
  // uptime since then has.
  trusted_ = {trusted.At(mayBeSameBoot ? 0 : numbers[0]), 0};
}

// Overwrites the file in place, as a full disk has no room for another one. Without a note, a start of the
// machine only leaves more of the time in doubt.
void Timekeeper::note() {
  nextNote_ = now_.Up + betweenNotes;
  std::string text = fmt::format("{} {} {} {}", clocks_.Boot, now_.Up, trusted_.Time, trusted_.Up);
  if (other_) text += fmt::format(" {} {}", other_->Time, other_->Up);
  const std::string line = fmt::format("{:<127}\n", text);  // covers whatever stood there
  const Descriptor file(open(path_.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  if (pwrite(file.Get(), line.data(), line.size(), 0) < 0)
    logger::Debug("the time isn't noted in {}: {}", path_, std::strerror(errno));
}
