#include "servers/mtproto/proxy/serve.h"

#include <algorithm>

#include <unistd.h>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "servers/mtproto/proxy/api.h"
#include "web/server.h"

namespace servers::mtproto {
namespace {

Result<void> serve(const std::string& configFile) {
  Config config = TRY(ReadConfig(TRY(ReadFile(configFile))));
  config.WhereaboutsFile = configFile + WhereaboutsSuffix;
  config.ReplaysFile = "used-hellos";
  if (config.Debug) logger::SetLevel(logger::Level::Debug);
  const auto proxy = TRY(Proxy::Start(config));
  const auto listener = TRY(web::Listener::Open(config.ApiBindTo.Ip.Text(), config.ApiBindTo.Port));
  WorkerPool workers(2);
  const auto api = TRY(web::Server::Start(listener, {.Threads = 1}, ApiOf(*proxy, config.ApiToken), workers));
  if (std::ranges::any_of(config.Clients, [](const auto& client) { return client.second.HasAdTag; }))
    logger::Info("ad tags have no effect");
  while (true) ::pause();
}

}  // namespace

Error Serve(const std::string& configFile) { return serve(configFile).error(); }

}  // namespace servers::mtproto
