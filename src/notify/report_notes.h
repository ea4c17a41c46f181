// Notes on the latest scheduled report of a channel: when it was begun, and which of its parts have yet to be
// sent. They are kept in a file, so that a report goes on where a restart of the panel, or its death, has
// interrupted it, and that one which fell into that time is made up for. Thread-safe.
#pragma once

#include <string>
#include <vector>

#include "base/files/descriptor.h"
#include "base/mutex.h"
#include "base/time/time_zone.h"

namespace notify {

class ReportNotes {
 public:
  using Parts = std::vector<std::string>;

  // Goes on with what an earlier process has noted in this file. Until then, all is only kept in memory.
  void Open(std::string path);

  // Whether the schedule has named a moment since the latest report. Nobody tells a new panel what it has
  // missed.
  bool HasMissed(const std::string& schedule, const TimeZone& zone, UnixMs now);

  // Notes a report. Without parts, it is over.
  void Begin(UnixMs now, Parts parts);

  // Whether a report was begun a moment ago, because HasMissed had found one.
  bool IsMadeUpFor() const;

  // Returns what has yet to be sent, in the order of Begin.
  Parts Left() const;

  // Call it before a message is sent, as nobody must get it twice, or once a file has arrived.
  void CrossOff(const std::string& part);

  // For a part that was not sent after all.
  void Restore(const std::string& part);

  // Drops what is left.
  void GiveUp();

 private:
  void store() REQUIRES(mutex_);
  void append(char sign, const std::string& part) REQUIRES(mutex_);

  mutable Mutex mutex_;
  std::string path_ GUARDED_BY(mutex_);
  Descriptor file_ GUARDED_BY(mutex_);
  UnixMs begunAt_ GUARDED_BY(mutex_) = 0;
  UnixMs madeUpForAt_ GUARDED_BY(mutex_) = 0;  // by the steady clock
  bool hasMissed_ GUARDED_BY(mutex_) = false;
  Parts left_ GUARDED_BY(mutex_);
};

}  // namespace notify
