// Whether this host can serve AmneziaWG inbounds in its kernel, and what it lacks for that.
#pragma once

#include "base/json/fields.h"
#include "base/mutex.h"
#include "base/process/child_process.h"
#include "base/time/time.h"

namespace servers::amneziawg {

struct Blocker {
  std::string Code;  // "root", "tools", "module" or "nft"
  std::string Detail;  // for "tools": the one that is missing

  static std::span<const Field> Fields();

  // Explains it to the operator.
  std::string Text() const;
};

struct Readiness {
  bool Ready = false;
  std::vector<Blocker> Blockers;
  std::string InstallCommand;  // installs what is missing

  static std::span<const Field> Fields();
};

// Looks at the host as it is now, which may take 20 s.
Readiness ProbeHost();

// Remembers the last answer for 10 s. Thread-safe; callers wait for a probe that is under way.
class HostReadiness {
 public:
  Readiness Get();

  // Returns the texts of all blockers.
  std::vector<std::string> Lacks();

 private:
  Mutex mutex_;
  Readiness last_ GUARDED_BY(mutex_);
  std::chrono::steady_clock::time_point validUntil_ GUARDED_BY(mutex_);
};

}  // namespace servers::amneziawg
