// Replaces files that the core runs on, and puts the earlier ones back if it doesn't start with the new ones.
//
//   const LockGuard turn(core.Turn);
//   Replacement replacement(core, staging.Path());
//   TRY(replacement.Install(staging.Path() + "/new", core.Executable));
//   return replacement.Restart("core");
#pragma once

#include <string_view>
#include <vector>

#include "host/upkeep/installed_core.h"

namespace host {

class Replacement {
 public:
  // `folder` takes the earlier files. It is a PrivateFolder beside the files to replace; keep it until
  // Restart has returned.
  Replacement(const InstalledCore& core, std::string folder)
      : core_(core), folder_(std::move(folder)), earlier_(core.Running()) {}

  // Moves the file `from` to the path `to`.
  Result<void> Install(const std::string& from, const std::string& to);

  bool IsEmpty() const { return files_.empty(); }

  // Restarts the core. If it ran before and doesn't start now, everything is as it was, and the error says
  // that the previous `what` was kept.
  Result<void> Restart(std::string_view what);

 private:
  struct File {
    std::string Path;
    std::string Earlier;  // "" if the file is new
  };

  Result<void> goBack();

  const InstalledCore& core_;
  const std::string folder_;
  const std::shared_ptr<const void> earlier_;  // the process
  std::vector<File> files_;
};

// Puts the earlier files back if the panel was killed before the core had accepted the new ones, and removes
// the folders that PrivateFolder::CreateIn(parent, prefix) made.
void RemoveInterruptedReplacements(const std::string& parent, const std::string& prefix);

}  // namespace host
