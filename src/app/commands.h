// The program's commands: running the panel, and maintenance.
#pragma once

#include "app/command_line.h"
#include "base/process/environment.h"

namespace app {

struct Command {
  const char* Name;
  const char* Help;
  std::span<const Flag> KnownFlags;
  Result<void> (*Run)(Environment& environment, const Flags& flags);
};

inline constexpr ErrorKind AlreadyTold;  // already logged, so not printed again

// Runs the command in `words`, which excludes the program's name. Returns the exit status: 0 on success, 1 if
// the command failed, 2 for a usage error. Results go to standard output, errors to standard error.
int RunCommandLine(std::span<const std::string> words);

// Each file of commands provides one table.
std::span<const Command> PanelCommands();
std::span<const Command> SettingCommands();
std::span<const Command> DatabaseCommands();
std::span<const Command> InstallCommands();

}  // namespace app
