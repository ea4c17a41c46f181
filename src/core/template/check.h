// Validates a template before it is stored. Errors name their location, such as "line 3, column 7" or
// "outbounds[2].streamSettings", so that the editor can highlight it.
#pragma once

#include "core/program/loader.h"
#include "store/outbounds/references.h"

namespace core {

struct TemplateHooks {
  // Validates an AmneziaWG outbound, which the panel serves and the loader can't check.
  std::function<Result<void>(const std::string& tag, const json::value& outbound)> ValidateAmneziaWGOutbound =
      [](const std::string&, const json::value&) { return Result<void>(); };

  // Asks the core about a whole template that passed CheckXrayConfig and is about to be saved, with these
  // outbounds renamed.
  std::function<Result<void>(const std::string& text, const store::OutboundRenames& renamed)> Try =
      [](auto&, auto&) { return Result<void>(); };
};

// Checks the syntax, the scripts and the stream settings, and has the loader validate the outbounds. Returns
// the first error. May start a process.
Result<void> CheckXrayConfig(const std::string& text, Loader& loader, const TemplateHooks& hooks);

}  // namespace core
