/*
 * Runs one command of the program and turns its outcome into an exit status. RunCommandLine
 * answers requests for help or the version itself, looks any other name up in the command tables,
 * and lets perform parse the flags and run the command. Errors come back as results, whose kind
 * decides whether help, usage or the bare text is printed.
 */
#include "app/commands.h"

#include <array>
#include <cstring>

#include <fmt/format.h>

#include "base/process/version.h"
#include "base/text/text.h"
#include "base/threads/panic.h"

namespace app {
namespace {

std::array<std::span<const Command>, 4> allTables() {
  return {PanelCommands(), SettingCommands(), DatabaseCommands(), InstallCommands()};
}

// The array of spans is temporary, but the pointer refers to an entry of a table behind a span, so
// it outlives the loop.
const Command* find(std::string_view name) {
  for (const auto& table : allTables())
    for (const Command& command : table)
      if (command.Name == name) return &command;
  return nullptr;
}

std::string describe(const Command& command) {
  std::string text = fmt::format("tolvi {}\n  {}\n", command.Name, command.Help);
  for (const Flag& flag : command.KnownFlags) {
    std::string typed = *flag.Name ? fmt::format("-{} ", flag.Name) : "";
    if (flag.Value) typed += flag.Value;
    text += fmt::format("  {:<26}{}{}\n", typed, flag.Help, flag.Choices ? flag.Choices() : "");
  }
  return text;
}

std::string usage() {
  std::string text = "usage: tolvi [COMMAND [flags]]\n\n";
  for (const auto& table : allTables())
    for (const Command& command : table) text += fmt::format("  {:<20}{}\n", command.Name, command.Help);
  return text +
         "\nWithout a command the panel runs. \"tolvi COMMAND -h\" tells a command's flags, \"tolvi -v\" "
         "the version.\n";
}

int refuse(std::string_view reason, const std::string& help) {
  fmt::print(stderr, "tolvi: {}\n\n{}", reason, help);
  return 2;
}

Result<void> perform(const Command& command, std::span<const std::string> words) {
  // Flags are parsed first, so a usage error or -h ends the command before the environment is
  // read.
  const Flags flags = TRY(Flags::Parse(command.KnownFlags, words));
  Environment environment = Environment::OfProcess();
  Result<void> done;
  // A panic becomes an ordinary failure here, with exit status 1.
  if (const auto panic = CatchPanic([&] { done = command.Run(environment, flags); }))
    return Fail("panic in {}: {} | {}", command.Name, panic->Text, panic->Stack);
  // A token that is shown only once must not get lost on a full disk without a word.
  if (done && std::fflush(stdout) != 0) return Fail("standard output: {}", std::strerror(errno));
  return done;
}

}  // namespace

int RunCommandLine(std::span<const std::string> words) {
  const std::string name = words.empty() ? "run" : words.front();
  if (AsksForHelp(name)) {
    fmt::print("{}", usage());
    return 0;
  }
  if (name == "-v" || name == "--v") {
    fmt::print("{}\n", GetPanelVersion());
    return 0;
  }
  const Command* const command = find(name);
  if (!command) return refuse(fmt::format("unknown command {:?}", name), usage());

  // Without words there is no name to skip, and subspan(1) of an empty span would be undefined.
  const auto done = perform(*command, words.subspan(words.empty() ? 0 : 1));
  if (done) return 0;
  if (done.error().Is(HelpWanted)) {
    fmt::print("{}", describe(*command));
    return 0;
  }
  if (done.error().Is(UsageError)) return refuse(done.error().Text, describe(*command));
  if (!done.error().Is(AlreadyTold)) fmt::print(stderr, "{}\n", Trim(done.error().Text));
  return 1;
}

}  // namespace app
