#include "host/public_address.h"
#include "net/address_guard.h"
#include "net/listen_trial.h"

namespace host {
namespace {

constexpr std::chrono::seconds namePatience(4);

bool isLoopback(const net::Address& address) {
  return net::Prefix::Parse("127.0.0.0/8")->Contains(address) || address == net::Address::Parse("::1");
}

}  // namespace

bool LeadsHere(const Context& context, const std::string& name, const PublicIPs& own) {
  const auto addresses = net::Resolve(context.WithTimeout(namePatience), name, net::Families::All);
  return addresses && std::ranges::any_of(*addresses, [&](const net::Address& address) {
           const std::string text = address.Text();
           if (isLoopback(address)) return false;
           return text == own.IPv4 || text == own.IPv6 || net::TryListen(text, 0).has_value();
         });
}

}  // namespace host
