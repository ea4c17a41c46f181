#include "net/own_hosts.h"

#include <memory>

#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/c_library.h"
#include "base/files/descriptor.h"
#include "base/threads/parallel.h"

namespace net {
namespace {

using namespace std::chrono_literals;

constexpr auto lookupPatience = 4s;
constexpr int lookupsAtOnce = 16;
constexpr std::chrono::milliseconds goodFor = 10min;
constexpr std::chrono::milliseconds rememberedFor = 1h;  // after the last question

}  // namespace

std::vector<LocalAddress> OwnHosts::Known(const std::string& host) {
  std::call_once(hasRead_, [this] { readOwnAddresses(); });
  const auto state = state_.Lock();
  Host& known = state->Hosts[host];
  if (const auto literal = Address::Parse(host)) known.Addresses = {*literal};
  known.AskedFor = clock_();
  known.Answer = state->OwnAmong(known.Addresses);
  return known.Answer;
}

bool OwnHosts::LookUpNew(const Context& context) {
  std::vector<std::string> names;
  {
    const auto state = state_.Lock();
    for (const auto& [name, host] : state->Hosts)
      if (!host.LookedUp && !Address::Parse(name)) names.push_back(name);
  }
  lookUp(context, names);
  return !names.empty();
}

bool OwnHosts::Refresh(const Context& context) {
  const UnixMs now = clock_();
  std::vector<std::string> names;
  {
    const auto state = state_.Lock();
    std::erase_if(state->Hosts,
                  [&](const auto& host) { return host.second.AskedFor + rememberedFor.count() < now; });
    for (const auto& [name, host] : state->Hosts)
      if ((!host.LookedUp || host.LookedUp + goodFor.count() < now) && !Address::Parse(name))
        names.push_back(name);
  }
  lookUp(context, names);
  readOwnAddresses();
  const auto state = state_.Lock();
  bool hasChanged = false;
  for (auto& [name, host] : state->Hosts) {
    std::vector<LocalAddress> answer = state->OwnAmong(host.Addresses);
    hasChanged |= answer != host.Answer;
    host.Answer = std::move(answer);
  }
  return hasChanged;
}

void OwnHosts::lookUp(const Context& context, const std::vector<std::string>& names) {
  RunParallel(names.size(), lookupsAtOnce, [&](std::size_t i) {
    auto found = Resolve(context.WithTimeout(lookupPatience), names[i]);
    if (!found && context.Ended()) return;  // it may not have been its turn
    const auto state = state_.Lock();
    Host& host = state->Hosts[names[i]];
    host.LookedUp = clock_();
    if (found) host.Addresses = *std::move(found);
  });
}

void OwnHosts::readOwnAddresses() {
  std::vector<Address> onInterfaces = InterfaceAddresses();
  std::vector<std::string> seenByOthers = publicAddresses_();
  const auto state = state_.Lock();
  state->OnInterfaces = std::move(onInterfaces);
  state->SeenByOthers = std::move(seenByOthers);
}

std::vector<LocalAddress> OwnHosts::State::OwnAmong(const std::vector<Address>& addresses) const {
  static const Prefix loopback = Prefix::Parse("127.0.0.0/8").value();
  static const Address unspecified[] = {Address::Parse("0.0.0.0").value(), Address::Parse("::").value()};
  std::vector<LocalAddress> own;
  for (const Address& address : addresses) {
    if (loopback.Contains(address) || std::ranges::count(unspecified, address) ||
        std::ranges::count(OnInterfaces, address))
      own.push_back({.Value = address});
    else if (std::ranges::count(SeenByOthers, address.Text()))
      own.push_back({.Value = address, .IsForwarded = true});
  }
  return own;
}

namespace {

// Connecting a UDP socket sends nothing, but chooses the address.
std::string sourceTowards(const char* destination) {
  const addrinfo numeric{.ai_flags = AI_NUMERICHOST, .ai_socktype = SOCK_DGRAM};
  addrinfo* found = nullptr;
  if (getaddrinfo(destination, "53", &numeric, &found) != 0) return {};
  const Owned<addrinfo, freeaddrinfo> target(found);
  const Descriptor socket(::socket(target->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_storage own{};
  socklen_t size = sizeof own;
  if (connect(socket.Get(), target->ai_addr, target->ai_addrlen) != 0) return {};
  if (getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&own), &size) != 0) return {};
  char text[INET6_ADDRSTRLEN + IF_NAMESIZE] = "";
  getnameinfo(reinterpret_cast<sockaddr*>(&own), size, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
  return text;
}

template <class Binary>
Address addressFrom(const Binary& binary) {
  return {std::string(reinterpret_cast<const char*>(&binary), sizeof binary)};
}

}  // namespace

std::string OwnAddress() {
  const std::string address = sourceTowards("198.51.100.1");
  return address.empty() ? sourceTowards("2001:db8::1") : address;
}

std::vector<Address> InterfaceAddresses() {
  ifaddrs* found = nullptr;
  if (getifaddrs(&found) != 0) return {};
  const Owned<ifaddrs, freeifaddrs> owner(found);
  std::vector<Address> addresses;
  for (const ifaddrs* next = found; next; next = next->ifa_next) {
    if (!next->ifa_addr) continue;
    if (const sockaddr* address = next->ifa_addr; address->sa_family == AF_INET)
      addresses.push_back(addressFrom(reinterpret_cast<const sockaddr_in*>(address)->sin_addr));
    else if (address->sa_family == AF_INET6)
      addresses.push_back(addressFrom(reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr));
  }
  return addresses;
}

}  // namespace net
