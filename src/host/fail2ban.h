// Whether fail2ban can act on the limits of addresses that clients have. Any thread may use it.
#pragma once

#include "base/environment.h"
#include "base/fields.h"
#include "base/ranked_mutex.h"
#include "base/time.h"

namespace host {

struct Fail2banStatus {
  bool Enabled = false;
  bool Installed = false;  // not looked at unless enabled
  bool Usable = false;
  bool Windows = false;

  static std::span<const Field> Fields();
};

class Fail2ban {
 public:
  Fail2ban(const Environment& environment, Clock clock, std::string client = "fail2ban-client")
      : environment_(environment), clock_(std::move(clock)), client_(std::move(client)) {}

  Fail2banStatus GetFail2banStatus();  // what it found out counts for 30 s

 private:
  bool isFail2banInstalled();

  const Environment& environment_;
  const Clock clock_;
  const std::string client_;

  RankedMutex<LockRank::Fail2banProbe> mutex_;
  bool installed_ = false;
  UnixMs knownUntil_ = 0;
};

}  // namespace host
