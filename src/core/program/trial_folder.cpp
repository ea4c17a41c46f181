#include "core/program/trial_folder.h"

namespace core {
namespace {

constexpr const char* prefix = "trial-";

}  // namespace

// Beside the configuration that runs: other panels share the system's temporary folder.
Result<PrivateFolder> NewTrialFolder(const Environment& environment) {
  return PrivateFolder::CreateIn(environment.GetBinFolderPath(), prefix);
}

void RemoveTrialFolders(const Environment& environment) {
  PrivateFolder::RemoveAllIn(environment.GetBinFolderPath(), prefix);
}

}  // namespace core
