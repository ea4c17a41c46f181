// Requests per second of the panel's own server beside nginx, which sends the same bytes from a file: at
// least 0.3 of it for a route that a worker handles after the login was checked, 0.8 for a file of the front
// end. Needs nginx and wrk.
#include <csignal>

#include "api/api_fixture.h"
#include "api/site.h"
#include "base/child_process.h"
#include "base/files.h"
#include "base/hash.h"
#include "base/random.h"
#include "db/record.h"
#include "table.h"
#include "web/server.h"

namespace {

using namespace std::chrono_literals;

constexpr int rounds = 5;

struct Case {
  const char* Name;
  double Least;
  std::string Path;
  std::string File;  // of the same bytes, for nginx
  double Panel = 0;
  double Nginx = 0;
};

void must(const Result<void>& done) {
  if (done) return;
  fmt::print(stderr, "{}\n", done.error().Text);
  std::exit(2);
}

std::string run(const std::string& program, const std::vector<std::string>& arguments) {
  const auto finished =
      RunCommand(Context().WithTimeout(60s), {.Program = program, .Arguments = arguments}).value();
  if (finished.Status != 0) fmt::print(stderr, "{}: {}\n", program, finished.Errors);
  return finished.Output;
}

double requestsPerSecond(const std::string& address, const std::string& cookie) {
  const std::string report = run("wrk", {"-t4", "-c64", "-d2", "-H", "Cookie: " + cookie, address});
  const std::string mark = "Requests/sec:";
  const bool failed = report.contains("Non-2xx") || !report.contains(mark);
  return failed ? 0 : std::strtod(report.c_str() + report.find(mark) + mark.size(), nullptr);
}

// Its workers outlive a master that is killed, so it is asked to end.
class Nginx {
 public:
  Nginx(const std::string& folder, std::uint16_t port) {
    must(WriteFile(folder + "/nginx.conf",
                   fmt::format("daemon off; user root; worker_processes auto; pid {0}/pid;\n"
                               "error_log {0}/error.log; events {{}}\n"
                               "http {{ access_log off; sendfile on; tcp_nopush on;\n"
                               "keepalive_requests 1000000000;\n"
                               "server {{ listen 127.0.0.1:{1}; root {0}; }} }}\n",
                               folder, port)));
    process_ =
        ChildProcess::Start({.Program = "nginx", .Arguments = {"-c", folder + "/nginx.conf"}}, {}).value();
  }
  ~Nginx() {
    process_->Signal(SIGTERM);
    process_->WaitFor(10s);
  }

 private:
  std::unique_ptr<ChildProcess> process_;
};

std::uint16_t freePort() { return web::Listener::Open("127.0.0.1", 0).value()->Port(); }

// The session of a browser in which Ann is logged in.
std::string logIn(const api::Services& panel) {
  web::Request request;
  panel.Sessions.Write(request, {.UserId = 1, .CsrfToken = "token"});
  const web::Response answer = panel.Sessions.Step(request, [](web::Request&) { return web::Response(); });
  const std::string& cookie = answer.Headers.at(0).Value;
  return cookie.substr(0, cookie.find(';'));
}

}  // namespace

int main() {
  const PrivateFolder folder = PrivateFolder::Create().value();
  const Environment environment = test::EnvironmentIn(folder.Path());
  const auto storage = wiring::Storage::Open(environment).value();
  db::Insert(storage->Database, User{.Username = "ann"}).value();
  test::WiredApi wired(*storage);

  const std::string script = RandomBytes(10'000);
  const web::Files frontEnd{{"assets/a/panel.js", {script}}};
  api::LoginLimiter limiter(SystemClock);
  EventBus events(SystemClock);
  const api::Site site(wired.Services, {limiter, events}, {frontEnd, 0}, {});
  WorkerPool workers(4);
  const auto listener = web::Listener::Open("127.0.0.1", 0).value();
  const auto server = web::Server::Start(
                          listener, site.ServerOptions(),
                          [&](web::Request& request) { return site.Answer(request); }, workers)
                          .value();

  must(WriteFile(folder.Path() + "/route.json", R"({"success":true,"msg":"","obj":"token"})"));
  must(WriteFile(folder.Path() + "/panel.js", script));
  const std::uint16_t nginxPort = freePort();
  const Nginx nginx(folder.Path(), nginxPort);

  Case cases[] = {{"route behind the login", 0.3, "/panel/csrf-token", "/route.json"},
                  {"file of the front end", 0.8, "/assets/a/panel.js", "/panel.js"}};
  const std::string cookie = logIn(wired.Services);
  for (int round = 0; round < rounds; ++round)
    for (Case& one : cases) {
      const std::string panel = fmt::format("http://127.0.0.1:{}{}", listener->Port(), one.Path);
      one.Panel = std::max(one.Panel, requestsPerSecond(panel, cookie));
      const std::string yardstick = fmt::format("http://127.0.0.1:{}{}", nginxPort, one.File);
      one.Nginx = std::max(one.Nginx, requestsPerSecond(yardstick, cookie));
    }

  bool holds = true;
  for (const Case& one : cases)
    holds &= bench::Row(fmt::format("{}: speed beside nginx", one.Name), one.Panel / one.Nginx,
                        bench::Bound::Least, one.Least,
                        fmt::format("{:.0f}/s against {:.0f}", one.Panel, one.Nginx));
  return holds ? 0 : 1;
}
