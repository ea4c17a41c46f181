// A plain-text page on 127.0.0.1 with the process's memory, threads and open files, for finding leaks. The
// command `run` serves it if TOLVI_PPROF is "true".
#pragma once

#include "web/server.h"

namespace app {

class ProfilePage {
 public:
  static Result<std::unique_ptr<ProfilePage>> Start(std::uint16_t port = 6060);

 private:
  ProfilePage() = default;

  WorkerPool workers_{1};
  std::unique_ptr<web::Server> server_;
};

}  // namespace app
