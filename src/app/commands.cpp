#include "app/commands.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>

namespace app {
namespace {

std::array<std::span<const Command>, 4> allTables() {
  return {PanelCommands(), SettingCommands(), DatabaseCommands(), InstallCommands()};
}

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
    text += fmt::format("  {:<26}{}\n", typed, flag.Help);
  }
  return text;
}

std::string usage() {
  std::string text = "usage: tolvi [COMMAND [flags]]\n\n";
  for (const auto& table : allTables())
    for (const Command& command : table) text += fmt::format("  {:<20}{}\n", command.Name, command.Help);
  return text + "\nWithout a command the panel runs. \"tolvi COMMAND -h\" tells a command's flags.\n";
}

bool asksForHelp(std::string_view word) { return word == "-h" || word == "-help" || word == "--help"; }

int refuse(std::string_view reason, const std::string& help) {
  fmt::print(stderr, "tolvi: {}\n\n{}", reason, help);
  return 2;
}

}  // namespace

int RunCommandLine(std::span<const std::string> words) {
  const std::string name = words.empty() ? "run" : words.front();
  if (asksForHelp(name)) {
    fmt::print("{}", usage());
    return 0;
  }
  if (name == "-v" || name == "--v") {
    fmt::print("{}\n", GetPanelVersion());
    return 0;
  }
  const Command* const command = find(name);
  if (!command) return refuse(fmt::format("unknown command {:?}", name), usage());
  const auto rest = words.subspan(words.empty() ? 0 : 1);
  if (std::ranges::any_of(rest, asksForHelp)) {
    fmt::print("{}", describe(*command));
    return 0;
  }
  const auto flags = Flags::Parse(command->KnownFlags, rest);
  if (!flags) return refuse(flags.error().Text, describe(*command));

  Environment environment = Environment::OfProcess();
  const auto done = command->Run(environment, *flags);
  if (done) return 0;
  if (done.error().Is(UsageError)) return refuse(done.error().Text, describe(*command));
  if (!done.error().Is(AlreadyTold)) fmt::print(stderr, "{}\n", done.error().Text);
  return 1;
}

}  // namespace app
