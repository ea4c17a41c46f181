// HTTP load from wrk, and nginx as the yardstick for serving it.
#pragma once

#include <csignal>

#include "base/files/files.h"
#include "base/process/child_process.h"
#include "table.h"

namespace bench {

// Loads the URL for two seconds. Returns 0 if a request failed.
inline double RequestsPerSecond(const std::string& url, const std::string& header) {
  const auto finished =
      Check(RunCommand(Context().WithTimeout(std::chrono::seconds(60)),
                       {.Program = "wrk", .Arguments = {"-t4", "-c64", "-d2", "-H", header, url}}));
  if (finished.Status != 0) fmt::print(stderr, "wrk: {}\n", finished.Errors);
  const std::string& report = finished.Output;
  const std::string mark = "Requests/sec:";
  const bool failed = report.contains("Non-2xx") || !report.contains(mark);
  return failed ? 0 : std::strtod(report.c_str() + report.find(mark) + mark.size(), nullptr);
}

// Serves the files of a folder.
class Nginx {
 public:
  Nginx(const std::string& folder, std::uint16_t port) {
    Check(WriteFile(folder + "/nginx.conf",
                    fmt::format("daemon off; user root; worker_processes auto; pid {0}/pid;\n"
                                "error_log {0}/error.log; events {{}}\n"
                                "http {{ access_log off; sendfile on; tcp_nopush on;\n"
                                "keepalive_requests 1000000000;\n"
                                "server {{ listen 127.0.0.1:{1}; root {0}; }} }}\n",
                                folder, port)));
    process_ =
        Check(ChildProcess::Start({.Program = "nginx", .Arguments = {"-c", folder + "/nginx.conf"}}, {}));
  }

  // Its workers outlive a master that is killed, so it is asked to end.
  ~Nginx() {
    process_->Signal(SIGTERM);
    process_->WaitFor(std::chrono::seconds(10));
  }

 private:
  std::unique_ptr<ChildProcess> process_;
};

}  // namespace bench
