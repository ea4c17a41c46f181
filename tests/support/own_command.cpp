/*
 * Keeps commands by name, entered by the constructors of global objects and looked up by Run.
 */
#include "support/own_command.h"

#include <map>

namespace test {
namespace {

// Created on first use, so global objects may register whatever their order of initialization.
auto& commands() {
  static std::map<std::string, std::function<int(const std::string&)>> all;
  return all;
}

}  // namespace

OwnCommand::OwnCommand(std::string name, std::function<int(const std::string& word)> run) {
  commands()[std::move(name)] = std::move(run);
}

// `words` must not be empty, as the name is read before the count is checked.
int OwnCommand::Run(const std::vector<std::string>& words) {
  const auto command = commands().find(words[0]);
  return command == commands().end() || words.size() != 2 ? 1 : command->second(words[1]);
}

}  // namespace test
