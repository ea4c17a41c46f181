// Waiting by the wall clock, which may be set back meanwhile.
#pragma once

#include "base/time.h"

// Whether `now` has reached `due`. A moment that lies further ahead than `longest`, the longest possible
// wait, comes from a clock that was ahead, and counts as reached.
inline bool IsDue(UnixMs now, UnixMs due, std::chrono::milliseconds longest) {
  return now >= due || due - now > longest.count();
}
