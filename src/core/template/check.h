// Whether the core would start with a template. Faults name their place, as "line 3, column 7" or
// "outbounds[2].streamSettings", so that the editor can show them there.
#pragma once

#include "core/program/loader.h"

namespace core {

struct TemplateHooks {
  std::function<std::string()> CoreVersion;  // of the core that runs; "Unknown" when none does
  std::function<Result<void>(const std::string& tag, const json::value& outbound)> ValidateAmneziaWGOutbound =
      [](const std::string&, const json::value&) { return Result<void>(); };
};

// May start a process.
Result<void> CheckXrayConfig(const std::string& text, Loader& loader, const TemplateHooks& hooks);

// A core of before 26.7.11 still takes unencrypted outbounds that the loader refuses by now.
bool ShouldSkipLegacyUnencryptedOutboundRejection(const std::string& coreVersion, const Error& error);

}  // namespace core
