// Requests per second of the panel's own server beside nginx, which sends the same bytes from a file: at
// least 0.3 of it for a route that a worker handles after the login was checked, 0.8 for a file of the front
// end. Needs nginx and wrk.
#include "api/api_fixture.h"
#include "api/site.h"
#include "base/encoding/hash.h"
#include "base/files/files.h"
#include "base/random.h"
#include "db/record.h"
#include "load.h"
#include "table.h"
#include "web/server.h"

namespace {

constexpr int rounds = 5;

struct Case {
  const char* Name;
  double Least;
  std::string Path;
  std::string File;  // of the same bytes, for nginx
  double Panel = 0;
  double Nginx = 0;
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
  LoginLimiter limiter(SystemClock);
  EventBus events(SystemClock);
  const api::Site site(wired.Services, {limiter, events}, {frontEnd, 0}, {});
  WorkerPool workers(4);
  const auto listener = web::Listener::Open("127.0.0.1", 0).value();
  const auto server = web::Server::Start(
                          listener, site.ServerOptions(),
                          [&](web::Request& request) { return site.Answer(request); }, workers)
                          .value();

  bench::Check(WriteFile(folder.Path() + "/route.json", R"({"success":true,"msg":"","obj":"token"})"));
  bench::Check(WriteFile(folder.Path() + "/panel.js", script));
  const std::uint16_t nginxPort = freePort();
  const bench::Nginx nginx(folder.Path(), nginxPort);

  Case cases[] = {{"route behind the login", 0.3, "/panel/csrf-token", "/route.json"},
                  {"file of the front end", 0.8, "/assets/a/panel.js", "/panel.js"}};
  const std::string cookie = "Cookie: " + logIn(wired.Services);
  for (int round = 0; round < rounds; ++round)
    for (Case& one : cases) {
      const std::string panel = fmt::format("http://127.0.0.1:{}{}", listener->Port(), one.Path);
      one.Panel = std::max(one.Panel, bench::RequestsPerSecond(panel, cookie));
      const std::string yardstick = fmt::format("http://127.0.0.1:{}{}", nginxPort, one.File);
      one.Nginx = std::max(one.Nginx, bench::RequestsPerSecond(yardstick, cookie));
    }

  bool holds = true;
  for (const Case& one : cases)
    holds &= bench::Row(fmt::format("{}: speed beside nginx", one.Name), one.Panel / one.Nginx,
                        bench::Bound::Least, one.Least,
                        fmt::format("{:.0f}/s against {:.0f}", one.Panel, one.Nginx));
  return holds ? 0 : 1;
}
