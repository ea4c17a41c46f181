// The signals that a running panel answers. They wait from the moment this is made until they are asked for.
#pragma once

#include <chrono>
#include <optional>

namespace app {

class Signals {
 public:
  enum Signal {
    Restart,  // hang-up: the panel's server anew
    RestartCore,  // user signal 1
    Replace,  // user signal 2, which the panel sends itself after an update
    End,
  };

  // Make it before the first thread, which would take signals otherwise.
  Signals();

  // While this lives, interrupt and terminate end the process at once: for a wait before there is anything to
  // end in order. No thread may begin meanwhile.
  struct EndAtOnce {
    EndAtOnce();
    ~EndAtOnce();
  };

  // Absent when none came in that time.
  std::optional<Signal> Wait(std::chrono::seconds time);

  static void Send(Signal signal);  // to this process

  // The state that a new program expects.
  void Release();
};

}  // namespace app
