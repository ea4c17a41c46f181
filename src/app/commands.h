// What the program does when it is called: runs the panel, or one of its maintenance commands.
#pragma once

#include "app/command_line.h"
#include "base/environment.h"

namespace app {

struct Command {
  const char* Name;
  const char* Help;
  std::span<const Flag> KnownFlags;
  Result<void> (*Run)(Environment& environment, const Flags& flags);
};

inline constexpr ErrorKind AlreadyTold;  // a failure that stands in the log

// Answers the exit status: 0, 1 when the command failed, 2 when there is no such command or flag. Results go
// to standard output, failures to standard error.
int RunCommandLine(std::span<const std::string> words);

// The tables of the commands' files.
std::span<const Command> PanelCommands();
std::span<const Command> SettingCommands();
std::span<const Command> DatabaseCommands();
std::span<const Command> InstallCommands();

}  // namespace app
