// Tells in the panel's log what has stopped working and what works again, for whoever asks in the morning
// what happened at night. It leaves out what is logged where it happens. Not thread-safe.
#pragma once

#include <map>

#include "host/status.h"

namespace host {

class TroubleLog {
 public:
  // Writes one line for each trouble that has begun or ended since the last call.
  void Note(const Status& status);

 private:
  std::map<std::string, std::string> lasting_;  // what to write when it is over, by trouble
};

}  // namespace host
