// The file begins with the time of the report. Each part follows on a line of its own, behind a "+", and once
// more behind a "-" when it is crossed off.
#include "notify/report_notes.h"

#include <cstring>

#include <fcntl.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/time/cron.h"

namespace notify {
namespace {

constexpr UnixMs aMoment = 10'000;

UnixMs nextOf(const std::string& text, UnixMs after, const TimeZone& zone) {
  auto schedule = ParseSchedule(text);
  if (!schedule) schedule = ParseSchedule("@daily");
  const UnixMs interval = (*schedule)->Interval().count();
  return interval ? after + interval : (*schedule)->Next(after, zone);
}

}  // namespace

void ReportNotes::Open(std::string path) {
  const LockGuard lock(mutex_);
  path_ = std::move(path);
  const std::vector<std::string> lines = Split(ReadFile(path_).value_or(""), '\n');
  begunAt_ = ParseInteger(lines.front()).value_or(0);
  for (const std::string& line : lines) {
    if (line.starts_with('+')) left_.push_back(line.substr(1));
    if (line.starts_with('-')) std::erase(left_, line.substr(1));
  }
  store();
}

// A report from a clock that was ahead tells nothing.
bool ReportNotes::HasMissed(const std::string& schedule, const TimeZone& zone, UnixMs now) {
  const LockGuard lock(mutex_);
  if (begunAt_ == 0 || begunAt_ > now) {
    begunAt_ = now;
    store();
  }
  const UnixMs due = nextOf(schedule, begunAt_, zone);
  hasMissed_ = due && due <= now;
  return hasMissed_;
}

void ReportNotes::Begin(UnixMs now, Parts parts) {
  const LockGuard lock(mutex_);
  madeUpForAt_ = std::exchange(hasMissed_, false) ? SteadyClock() : 0;
  begunAt_ = now;
  left_ = std::move(parts);
  store();
}

bool ReportNotes::IsMadeUpFor() const {
  const LockGuard lock(mutex_);
  return madeUpForAt_ && SteadyClock() - madeUpForAt_ < aMoment;
}

ReportNotes::Parts ReportNotes::Left() const {
  const LockGuard lock(mutex_);
  return left_;
}

void ReportNotes::CrossOff(const std::string& part) {
  const LockGuard lock(mutex_);
  if (std::erase(left_, part)) append('-', part);
}

void ReportNotes::Restore(const std::string& part) {
  const LockGuard lock(mutex_);
  left_.push_back(part);
  append('+', part);
}

void ReportNotes::GiveUp() {
  const LockGuard lock(mutex_);
  if (left_.empty()) return;
  left_.clear();
  store();
}

void ReportNotes::store() {
  if (path_.empty()) return;
  std::string text = std::to_string(begunAt_) + "\n";
  for (const std::string& part : left_) text += "+" + part + "\n";
  file_.Close();
  if (const auto stored = WriteFile(path_, text, 0600); !stored)
    return logger::Warning("a report isn't noted: {}", stored.error().Text);
  file_ = Descriptor(open(path_.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
}

void ReportNotes::append(char sign, const std::string& part) {
  const std::string line = sign + part + "\n";
  if (file_ && write(file_.Get(), line.data(), line.size()) < 0)
    logger::Debug("a part of a report isn't noted: {}", std::strerror(errno));
}

}  // namespace notify
