// Comparing moments of the wall clock, which may be set back meanwhile.
#pragma once

#include "base/time/time.h"

// Whether `now` has reached `due`. A moment that lies further ahead than `longest`, the longest possible
// wait, comes from a clock that was ahead, and counts as reached.
inline bool IsDue(UnixMs now, UnixMs due, std::chrono::milliseconds longest) {
  return now >= due || due - now > longest.count();
}

// Whether `moment` lies less than `span` back. A moment ahead of `now` comes from a clock that was ahead, and
// isn't recent.
inline bool IsRecent(UnixMs now, UnixMs moment, std::chrono::milliseconds span) {
  return moment <= now && now - moment < span.count();
}
