// What an operator does to the core as a whole: stop it, restart it, give it another template. Thread-safe;
// every call may take seconds.
#pragma once

#include "core/service.h"
#include "core/template/template.h"

namespace changes {

class CoreControl {
 public:
  struct Hooks {
    // Sends the open pages the state "running", "stop" or "error", the latter with its reason. Must not
    // block.
    std::function<void(std::string_view state, std::string_view error)> NotifyCoreState;
  };
  CoreControl(store::Settings& settings, core::Template& coreTemplate, core::XrayService& xray, Hooks hooks)
      : settings_(settings), template_(coreTemplate), xray_(xray), hooks_(std::move(hooks)) {}

  // Stops the core and notifies the pages of the outcome.
  Result<void> StopXrayService();

  // Restarts the core even if nothing has changed, or starts a stopped one. Notifies the pages of the
  // outcome.
  Result<void> RestartXrayService();

  // Validates and stores the template, then brings the core in step with it. If only that last step fails,
  // the template stays stored. All that the panel itself sends through a renamed outbound follows it.
  Result<void> SaveTemplate(const std::string& text, const std::string& outboundTestUrl,
                            const store::OutboundRenames& renamed);

 private:
  Result<void> report(Result<void> done, std::string_view action, std::string_view state);

  store::Settings& settings_;
  core::Template& template_;
  core::XrayService& xray_;
  const Hooks hooks_;
};

}  // namespace changes
