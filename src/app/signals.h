// The signals that a running panel handles. The constructor blocks them, so they stay pending until Wait
// takes them.
#pragma once

#include <chrono>
#include <optional>

namespace app {

class Signals {
 public:
  enum Signal {
    Restart,  // SIGHUP: restart the panel's server
    RestartCore,  // SIGUSR1
    Replace,  // SIGUSR2, which the panel sends itself after an update
    End,
  };

  // Construct it before any thread is started, so that all threads inherit the signal mask. Also ignores
  // SIGPIPE.
  Signals();

  // While this exists, SIGINT and SIGTERM end the process at once. For waits during startup, when there is
  // nothing to shut down yet. No thread may be started meanwhile.
  struct EndAtOnce {
    EndAtOnce();
    ~EndAtOnce();
  };

  // Returns the next signal, or nullopt on timeout.
  std::optional<Signal> Wait(std::chrono::seconds time);

  // Sends the signal to this process.
  static void Send(Signal signal);

  // Unblocks the signals and restores SIGPIPE. Call it before exec.
  void Release();
};

}  // namespace app
