// The process's own figures as a page on this machine, for whoever looks for a leak.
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
