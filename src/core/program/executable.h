// Where the core's program and its files are, and how it is started.
#pragma once

#include "base/child_process.h"
#include "base/environment.h"

namespace core {

// "xray-linux-amd64"
inline std::string GetBinaryName() {
#if defined(__aarch64__)
  return "xray-linux-arm64";
#else
  return "xray-linux-amd64";
#endif
}

std::string GetBinaryPath(const Environment& environment);
std::string GetConfigPath(const Environment& environment);
std::string GeodataFolder(const Environment& environment);  // where the core looks for its data files

// Files that the core's configuration names; "" when it names none.
Result<std::string> GetAccessLogPath(const Environment& environment);
Result<std::string> GetErrorLogPath(const Environment& environment);

std::string GetIPLimitLogPath(const Environment& environment);
std::string GetIPLimitBannedLogPath(const Environment& environment);
std::string GetIPLimitBannedPrevLogPath(const Environment& environment);

// A run of the core's program, which finds its data files in the bin folder unless the operator says
// otherwise:
//
//   const Finished keys = TRY(RunCommand(context, CoreCommand(environment, {"x25519"})));
Command CoreCommand(const Environment& environment, std::vector<std::string> arguments);

}  // namespace core
