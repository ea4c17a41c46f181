// Compares the time of day with the time since the machine was started, which nobody can set. If the former
// jumps, as when a server boots before the network has corrected its clock, nobody knows for a while which of
// both is right, and the present is a range. A time of day that has not jumped again for five minutes is
// taken for the right one.
//
// It remembers this in a file, so a restart of the panel changes nothing. After a restart of the machine, the
// time that has passed meanwhile is in doubt at first. Thread-safe.
#pragma once

#include <optional>
#include <string>

#include "base/mutex.h"
#include "base/time/time.h"

class Timekeeper {
 public:
  struct Clocks {
    Clock TimeOfDay;
    Clock SinceBoot;  // in milliseconds, suspends included
    std::string Boot;  // an id that each start of the machine draws anew
  };
  static Clocks OfMachine();

  // Remembers in the file at `path`.
  explicit Timekeeper(std::string path, Clocks clocks = OfMachine());

  Present Look();

 private:
  // A clock that showed Time when the machine had been up for Up.
  struct Line {
    UnixMs Time = 0;
    UnixMs Up = 0;

    UnixMs At(UnixMs up) const { return Time + up - Up; }  // what it shows then
    bool operator==(const Line&) const = default;
  };

  void look() REQUIRES(mutex_);
  bool isOn(const Line& line) const REQUIRES(mutex_);
  bool hasJumped() const REQUIRES(mutex_);
  void recall() REQUIRES(mutex_);
  void note() REQUIRES(mutex_);

  const std::string path_;
  const Clocks clocks_;
  Mutex mutex_;
  Line now_ GUARDED_BY(mutex_);
  Line trusted_ GUARDED_BY(mutex_);
  std::optional<Line> other_ GUARDED_BY(mutex_);
  UnixMs nextNote_ GUARDED_BY(mutex_) = 0;  // how long the machine will have been up
};
