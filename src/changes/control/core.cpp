#include "changes/control/core.h"

#include "base/logging/logger.h"

namespace changes {

Result<void> CoreControl::StopXrayService() { return report(xray_.StopXray(), "stop", "stop"); }

Result<void> CoreControl::RestartXrayService() {
  return report(xray_.RestartXray(core::Force::Yes), "start", "running");
}

Result<void> CoreControl::SaveTemplate(const std::string& text, const std::string& outboundTestUrl,
                                       const store::OutboundRenames& renamed) {
  TRY(template_.SaveXraySetting(text, renamed));
  TRY(settings_.SetXrayOutboundTestUrl(outboundTestUrl));
  return xray_.CatchUp("the template");
}

// Sends the pages `state` if the action succeeded, and otherwise its error. Returns `done` unchanged.
Result<void> CoreControl::report(Result<void> done, std::string_view action, std::string_view state) {
  if (done) {
    hooks_.NotifyCoreState(state, "");
    return done;
  }
  logger::Error("{} xray failed: {}", action, done.error().Text);
  hooks_.NotifyCoreState("error", done.error().Text);
  return done;
}

}  // namespace changes
