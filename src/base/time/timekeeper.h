// Compares the time of day with the time since the machine was started, which nobody can set. If the former
// jumps, as when a server boots before the network has corrected its clock, nobody knows for a while which of
// both is right, and the present is a range. A time of day that has not jumped again for five minutes is
// taken for the right one.
//
// It remembers this in a file, so a restart of the panel changes nothing. After a restart of the machine, the
// time that has passed meanwhile is in doubt at first. Thread-safe.
#pragma once

#include <mutex>
#include <optional>
#include <string>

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

  void look();
  bool isOn(const Line& line) const;
  bool hasJumped() const;
  void recall();
  void note();

  const std::string path_;
  const Clocks clocks_;
  std::mutex mutex_;
  Line now_;
  Line trusted_;
  std::optional<Line> other_;
  UnixMs nextNote_ = 0;  // how long the machine will have been up
};
