// One connection of a server, for its requests one after the other. For the sources of the server.
#pragma once

#include "web/loop.h"
#include "web/server.h"

namespace web {

// What all connections of a server share. Handlers that outlast the server keep it.
struct Site {
  ServerOptions Options;
  Handler Answer;
  WorkerPool& Workers;
};

// Takes the socket over and ends with it.
Task<> ServeHttp(Loop& loop, std::shared_ptr<const Site> site, int socket, std::string remoteAddress);

}  // namespace web
