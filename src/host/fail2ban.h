// Reports whether fail2ban is there. It can block addresses beyond a client's IP limit whose connections the
// panel can't end itself (changes/traffic/ip_limit.h). Thread-safe.
#pragma once

#include "base/json/fields.h"
#include "base/process/environment.h"
#include "base/threads/ranked_mutex.h"
#include "base/time/time.h"

namespace host {

struct Fail2banStatus {
  bool Enabled = false;
  bool Installed = false;  // checked only if Enabled
  bool Usable = false;
  bool Windows = false;

  static std::span<const Field> Fields();
};

class Fail2ban {
 public:
  Fail2ban(const Environment& environment, Clock clock, std::string client = "fail2ban-client")
      : environment_(environment), clock_(std::move(clock)), client_(std::move(client)) {}

  // Runs the fail2ban client, with a timeout of 10 s, to see whether it is installed. That result is cached
  // for 30 s.
  Fail2banStatus GetFail2banStatus();

 private:
  bool isFail2banInstalled();

  const Environment& environment_;
  const Clock clock_;
  const std::string client_;

  RankedMutex<LockRank::Fail2banProbe> mutex_;
  bool installed_ GUARDED_BY(mutex_) = false;
  UnixMs knownUntil_ GUARDED_BY(mutex_) = 0;
};

}  // namespace host
