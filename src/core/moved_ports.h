// Gives the core's API and metrics other ports if another program has theirs, as that program would receive
// what is meant for the core.
#pragma once

#include "core/config/document.h"
#include "core/program/process.h"

namespace core {

// Not thread-safe.
class MovedPorts {
 public:
  // Exchanges the ports in `next` that are taken. `running` is the core that runs, or null.
  void Place(Config& next, const Process* running);

 private:
  struct Port {
    std::int64_t Wanted = 0;  // 0 if it wasn't moved
    std::int64_t Taken = 0;  // what it has in place of that
  };
  static std::int64_t place(Port& known, std::int64_t wanted, std::int64_t running, const char* whose);

  Port api_;
  Port metrics_;
};

}  // namespace core
