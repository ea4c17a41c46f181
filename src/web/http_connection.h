// Serves the requests of one HTTP connection, one after the other. Internal to the server.
#pragma once

#include <atomic>

#include "web/loop.h"
#include "web/outbox.h"
#include "web/server.h"

namespace web {

// What all connections of a server share. A running handler keeps it alive, even after the server has
// stopped.
struct Site {
  ServerOptions Options;
  Handler Answer;
  WorkerPool& Workers;
  mutable std::atomic<std::size_t> TakenSeats = 0;  // by requests whose body may take its time
  mutable std::atomic<std::size_t> Connections = 0;
  const web::Outbox Outbox{Options.MostBytesUnsent};

  bool IsFull() const { return Connections >= Options.MostConnections; }

  // How many connections of each loop may have yet to send a request, so that others find a place.
  std::size_t MostNewcomers() const {
    return std::max<std::size_t>(Options.MostConnections / 2 / std::max(Options.Threads, 1), 1);
  }
};

// Takes ownership of the socket and completes when the connection closes.
Task<> ServeHttp(Loop& loop, std::shared_ptr<const Site> site, int socket, std::string remoteAddress);

}  // namespace web
