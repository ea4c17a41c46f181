// A network of the test's own, in which it may use any address and port.
#pragma once

#include <functional>

#include "base/process/child_process.h"

namespace test {

// Runs the test on a thread whose network has nothing but loopback; the threads that it starts inherit that
// network. Skips without root.
void WithOwnNetwork(const std::function<void()>& test);

// Leads a child process into the network of the calling thread.
Command InOwnNetwork(const std::string& words, std::string input = "");

// Runs a command there, and fails the test unless it succeeds.
void RunInOwnNetwork(const std::string& words, std::string input = "");

}  // namespace test
