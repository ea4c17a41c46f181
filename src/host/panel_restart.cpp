#include "host/panel_restart.h"

#include "base/logging/logger.h"

namespace host {

void PanelRestart::RestartPanel(std::chrono::milliseconds delay) {
  tasks_.Start("panel restart", [this, delay](const Context& context) {
    if (!context.Sleep(delay)) return;
    if (restart_) restart_();
    else logger::Error("panel restart: no restart hook registered (SIGHUP unsupported on Windows)");
  });
}

}  // namespace host
