#include "servers/amneziawg/tunnel.h"

#include <sys/socket.h>

#include "base/logging/logger.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/ports.h"
#include "net/io/socket_address.h"

namespace servers::amneziawg {
namespace {

std::function<void(std::string_view)> traceAs(const std::string& name) {
  if (name.empty()) return {};
  return [name](std::string_view line) { logger::Debug("{}{}", name, line); };
}

bool isOfThisMachine(const net::Ip& address) {
  const net::SocketAddress where = net::SocketAddress::Of({address});
  const Descriptor socket(::socket(where.Any.sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  return socket && ::bind(socket.Get(), &where.Any, where.Size()) == 0;
}

}  // namespace

Tunnel::Tunnel(net::Loop& loop, const Options& options, const std::vector<net::Ip>& addresses)
    : hasIPv4_(std::ranges::any_of(addresses, &net::Ip::IsV4)),
      hasIPv6_(!std::ranges::all_of(addresses, &net::Ip::IsV4)),
      device_(loop, options.Listen, static_cast<std::size_t>(options.MTU),
              {.Deliver = [this](std::string_view packet) { deliver(packet); },
               .Trace = traceAs(options.DebugName)}) {}

void Tunnel::deliver(std::string_view packet) {
  const bool isV4 = packet.front() >> 4 == 4;
  if (isV4 ? hasIPv4_ : hasIPv6_) stack_->Input(packet);
}

Result<std::unique_ptr<Tunnel>> Tunnel::Open(net::Loop& loop, const Options& options, Stack::Hooks hooks) {
  Stack::Options inside{.Mtu = static_cast<std::size_t>(options.MTU),
                        .LargestFromPeers = options.LargestFromPeers};
  for (const std::string& text : options.Addresses) {
    auto address = net::Ip::Parse(text.substr(0, text.find('/')));
    inside.Addresses.push_back(
        TRY(Wrap(std::move(address), "amneziawgnet: invalid interface address {}", Quoted(text))));
  }
  std::unique_ptr<Tunnel> tunnel(new Tunnel(loop, options, inside.Addresses));
  hooks.Send = [device = &tunnel->device_](std::string_view packet) { device->Send(packet); };
  auto stack =
      TRY(Wrap(Stack::Open(loop, std::move(inside), std::move(hooks)), "amneziawgnet: create netstack"));
  tunnel->stack_ = std::move(stack);
  return tunnel;
}

Result<net::Ip> ListenAddress(std::string_view listen) {
  const std::string text = Trim(listen);
  const std::string_view host = WithoutBrackets(text);
  if (IsAnyListen(host)) return net::Ip();
  const auto address = net::Ip::Parse(host);
  if (!address) return FailAt({"listen", "format"}, "listen {} is not a bindable IP", Quoted(text));
  if (!isOfThisMachine(*address))
    return FailAt({"listen", "foreign"}, "listen {} is not usable on this host", Quoted(text));
  return *address;
}

}  // namespace servers::amneziawg
