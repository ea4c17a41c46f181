// Finds the programs that the host offers.
#pragma once

#include <string>

#include "base/result.h"

// Returns the path of a program that can be run: a name with a slash as it is, another one as it is found in
// the folders of `path`, which are separated by colons.
Result<std::string> FindProgram(const std::string& name, const std::string& path);

// Whether the panel's own PATH has the program.
bool HasProgram(const std::string& name);
