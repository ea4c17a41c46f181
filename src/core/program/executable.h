// The paths of the core's executable and files, and the command that runs it.
#pragma once

#include "base/files/files.h"
#include "base/process/child_process.h"
#include "base/process/environment.h"

namespace core {

// Returns the file name of the executable for this architecture.
inline std::string GetBinaryName() {
#if defined(__aarch64__)
  return "xray-linux-arm64";
#else
  return "xray-linux-amd64";
#endif
}

std::string GetBinaryPath(const Environment& environment);
std::string GetConfigPath(const Environment& environment);

// Returns the path of the copy of the last template with which the core ran.
std::string GetLastTemplatePath(const Environment& environment);

// Whether the executable exists.
bool IsInstalled(const Environment& environment);

// Fails if the executable can't be run on this machine: it is missing, damaged or made for another one.
// Passes if the machine only lacks time or memory.
Result<void> CheckExecutable(const Environment& environment);

// Returns the folder in which the core looks for geodata files.
std::string GeodataFolder(const Environment& environment);

// Returns the path of the access log as config.json has it, or "" if it has none. Reads the file on every
// call.
Result<std::string> GetAccessLogPath(const Environment& environment);

// Like GetAccessLogPath, for the error log.
Result<std::string> GetErrorLogPath(const Environment& environment);

std::string GetIPLimitLogPath(const Environment& environment);
std::string GetIPLimitBannedLogPath(const Environment& environment);
std::string GetIPLimitBannedPrevLogPath(const Environment& environment);

// Returns a command that runs the core's executable. Its asset folder is the bin folder, unless the
// environment sets XRAY_LOCATION_ASSET:
//
//   const Finished keys = TRY(RunCommand(context, CoreCommand(environment, {"x25519"})));
Command CoreCommand(const Environment& environment, std::vector<std::string> arguments);

struct KeyPair {
  std::string Secret;  // for the server
  std::string Public;  // for its clients
};

// Has the executable make a key pair. `kind` is the core's command: "x25519", "mlkem768" or "mldsa65".
// Without a secret, a new one is drawn.
Result<KeyPair> MakeKeyPair(const Context& context, const Environment& environment, const std::string& kind,
                            const std::string& secret = "");

// Returns a folder for a configuration that the core only tries. It holds the keys of clients and servers, so
// it may not stay behind.
Result<PrivateFolder> NewTrialFolder(const Environment& environment);

// Removes the folders of a panel that was killed. Call it before the first trial.
void RemoveTrialFolders(const Environment& environment);

}  // namespace core
