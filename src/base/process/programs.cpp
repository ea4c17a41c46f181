/*
 * Tries the folders of a search path in their order and returns the first match that access()
 * reports as executable.
 */
#include "base/process/programs.h"

#include <cstdlib>
#include <filesystem>

#include <unistd.h>

#include "base/text/text.h"

Result<std::string> FindProgram(const std::string& name, const std::string& path) {
  if (name.contains('/')) return std::filesystem::absolute(name).string();
  for (const std::string& folder : Split(path, ':')) {
    const std::string program = folder + "/" + name;
    // An empty entry, as in "/bin::/usr/bin", is skipped, not taken for the current folder.
    if (!folder.empty() && ::access(program.c_str(), X_OK) == 0) return program;
  }
  return Fail("{}: not found in PATH", name);
}

bool HasProgram(const std::string& name) {
  const char* path = std::getenv("PATH");
  return FindProgram(name, path ? path : "").has_value();
}
