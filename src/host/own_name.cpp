#include <climits>

#include <unistd.h>

#include "host/public_address.h"
#include "net/address_guard.h"
#include "net/listen_trial.h"

namespace host {
namespace {

constexpr std::chrono::seconds namePatience(4);

bool isLoopback(const net::Address& address) {
  return net::Prefix::Parse("127.0.0.0/8")->Contains(address) || address == net::Address::Parse("::1");
}

// Whether the machine's own list of hosts may know a name that nobody else does.
bool isPrivateName(std::string_view name) {
  constexpr std::string_view endings[] = {".internal", ".lan", ".local", ".localdomain", ".localhost"};
  return !name.contains('.') ||
         std::ranges::any_of(endings, [&](std::string_view ending) { return name.ends_with(ending); });
}

}  // namespace

std::string MachineName() {
  char name[HOST_NAME_MAX + 1] = "";
  return gethostname(name, sizeof name) == 0 ? name : "";
}

bool LeadsHere(const Context& context, const std::string& name, const PublicIPs& own) {
  const auto addresses = net::Resolve(context.WithTimeout(namePatience), name, net::Families::All);
  return addresses && std::ranges::any_of(*addresses, [&](const net::Address& address) {
           const std::string text = address.Text();
           if (isLoopback(address)) return false;
           return text == own.IPv4 || text == own.IPv6 || net::TryListen(text, 0).has_value();
         });
}

bool IsPublicName(const Context& context, const std::string& name, const PublicIPs& own) {
  if (isPrivateName(name)) return false;
  const auto addresses = net::Resolve(context.WithTimeout(namePatience), name, net::Families::All);
  return addresses && std::ranges::any_of(*addresses, [&](const net::Address& address) {
           return address.Text() == own.IPv4 || address.Text() == own.IPv6;
         });
}

}  // namespace host
