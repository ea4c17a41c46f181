// Folders for configurations that the core only tries. They hold the keys of clients and servers, so none may
// stay behind.
#pragma once

#include "base/files/files.h"
#include "base/process/environment.h"

namespace core {

Result<PrivateFolder> NewTrialFolder(const Environment& environment);

// Removes the folders of a panel that was killed. Call it before the first trial.
void RemoveTrialFolders(const Environment& environment);

}  // namespace core
