/*
 * Tells whether the fail2ban client can be run, by running it with -h and keeping the answer for a
 * while; where the environment doesn't enable fail2ban, nothing is run.
 */
#include "host/fail2ban.h"

#include "base/process/child_process.h"
#include "base/time/time.h"

namespace host {
namespace {

constexpr std::chrono::seconds jailPatience(10);
constexpr std::chrono::milliseconds remembered(30'000);

}  // namespace

std::span<const Field> Fail2banStatus::Fields() {
  static constexpr Field fields[] = {
      Key<&Fail2banStatus::Enabled>("enabled"),
      Key<&Fail2banStatus::Installed>("installed"),
      Key<&Fail2banStatus::Usable>("usable"),
      Key<&Fail2banStatus::Windows>("windows"),
  };
  return fields;
}

Fail2banStatus Fail2ban::GetFail2banStatus() {
  if (!environment_.IsFail2BanEnabled()) return {};
  const bool installed = isFail2banInstalled();
  return {.Enabled = true, .Installed = installed, .Usable = installed};
}

bool Fail2ban::isFail2banInstalled() {
  const LockGuard lock(mutex_);
  if (!IsDue(clock_(), knownUntil_, remembered)) return installed_;
  // The lock is held meanwhile, so concurrent callers wait and then share the answer. A timeout or
  // a status other than 0 counts as not installed, and is remembered as well.
  const auto finished =
      RunCommand(Context().WithTimeout(jailPatience), {.Program = client_, .Arguments = {"-h"}});
  installed_ = finished && finished->Status == 0;
  // Reads the clock again, so that a slow probe doesn't shorten the 30 s.
  knownUntil_ = clock_() + remembered.count();
  return installed_;
}

}  // namespace host
