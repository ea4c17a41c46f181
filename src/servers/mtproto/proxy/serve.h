// The process that serves one MTProto inbound: a proxy, and the API on loopback with which the panel changes
// and reads it.
#pragma once

#include "base/result.h"

namespace servers::mtproto {

// Behind the configuration file's name, the name of the file in which the process leaves for the next one
// where its clients were.
inline constexpr const char* WhereaboutsSuffix = ".clients";

// Serves as the configuration file says, until the process is killed. Returns why it can't. All processes
// must have the same working directory: there they share what Replays remembers.
Error Serve(const std::string& configFile);

}  // namespace servers::mtproto
