#include "servers/amneziawg/egress.h"

#include "base/random.h"

namespace servers::amneziawg {
namespace {

constexpr int portAttempts = 64;
constexpr std::int64_t firstFreePort = 40'000;
constexpr std::int64_t freePorts = 22'789;  // those above belong to the core and to relays

}  // namespace

Result<std::unique_ptr<EgressServer>> EgressServer::Open(net::Loop& loop, const std::string& password,
                                                         const Exits& exits) {
  std::unique_ptr<EgressServer> server(new EgressServer(loop, password, exits));
  const Result<void> usual = server->listen(UsualPort);
  Result<void> listening = usual;
  for (int i = 0; !listening && i < portAttempts; ++i)
    listening = server->listen(static_cast<std::uint16_t>(firstFreePort + RandomBelow(freePorts)));
  if (!listening) return Wrap(usual.error(), "amneziawgnet: egress listen");
  logger::WarnIfFailed(usual, "amneziawgnet: egress port {} unavailable, using a free port", UsualPort);
  logger::Info("amneziawgnet: egress socks listening on {}", server->listener_->Local().Text());
  return server;
}

Result<void> EgressServer::listen(std::uint16_t port) {
  const net::Endpoint local{net::Ip::FromBytes({"\x7f\0\0\1", 4}), port};
  const auto accepted = [this](std::unique_ptr<net::TcpSocket> core, const net::Endpoint&) {
    accept(std::move(core));
  };
  listener_ = TRY(net::TcpListener::Open(sources_.Loop, local, accepted));
  return {};
}

void EgressServer::accept(std::unique_ptr<net::TcpSocket> core) {
  const auto place = visits_.emplace(visits_.end());
  *place = std::make_unique<EgressVisit>(sources_, std::move(core), [this, place] { visits_.erase(place); });
}

}  // namespace servers::amneziawg
