// A network of its own for a test, whose ports nobody else can take.
#pragma once

#include <string>

namespace test {

// Moves the calling thread into a new network, and with it the threads and processes that it starts later.
// The network has only loopback, with `address` as another IPv4 address if that isn't "". Returns false
// without the right to make one.
bool EnterOwnNetwork(const std::string& address = "");

// Gives the network in which the test program runs another IPv4 address. Returns false if that isn't its own.
bool AddOwnAddress(const std::string& address);

}  // namespace test
