#include "changes/inbounds/share_address.h"

#include <arpa/inet.h>

#include "base/text/text.h"
#include "net/address_guard.h"

namespace changes {
namespace {

Result<std::string> inBrackets(const std::string& text, const std::string& inside) {
  in6_addr address{};
  char canonical[INET6_ADDRSTRLEN];
  if (::inet_pton(AF_INET6, inside.c_str(), &address) != 1 || IN6_IS_ADDR_V4MAPPED(&address))
    return Fail("invalid IPv6 host {}", Quoted(text));
  return fmt::format("[{}]", ::inet_ntop(AF_INET6, &address, canonical, sizeof canonical));
}

bool hasPort(std::string_view address) { return std::ranges::count(address, ':') == 1; }

std::string strategyOf(const Inbound& inbound) {
  std::string strategy = Trim(inbound.ShareAddrStrategy);
  return strategy == "custom" || strategy == "listen" ? strategy : "node";
}

// Normalizes the strategy in place and returns the address to store.
Result<std::string> normalize(Inbound& inbound) {
  if (inbound.Protocol == "mtproto") {
    inbound.ShareAddrStrategy = "listen";
    return "";
  }
  inbound.ShareAddrStrategy = strategyOf(inbound);
  return NormalizeInboundShareHost(inbound.ShareAddr);
}

}  // namespace

Result<std::string> NormalizeInboundShareHost(const std::string& text) {
  const std::string address = Trim(text);
  if (address.empty()) return "";
  if (address.find_first_of("/?#@") != std::string::npos)
    return Fail("invalid share address {}", Quoted(text));
  if (address.starts_with('[')) {
    if (address.ends_with(']')) return inBrackets(text, address.substr(1, address.size() - 2));
    return Fail("invalid IPv6 host {}", Quoted(text));
  }
  if (!address.contains(':')) return net::NormalizeHost(address);
  if (hasPort(address)) return Fail("share address must not include port");
  return inBrackets(text, address);
}

Result<void> NormalizeInboundShareAddressStrict(Inbound& inbound) {
  auto address = normalize(inbound);
  if (!address)
    return FailAt({"shareAddr", "format"}, "shareAddr must be a host or IP without scheme or port\n");
  inbound.ShareAddr = *std::move(address);
  return {};
}

void NormalizeInboundShareAddress(Inbound& inbound) {
  inbound.ShareAddr = normalize(inbound).value_or(Trim(inbound.ShareAddr));
}

std::string LegacyMtprotoShareAddr(const Inbound& inbound) {
  if (inbound.Protocol != "mtproto" || Trim(inbound.ShareAddrStrategy) != "custom") return "";
  return NormalizeInboundShareHost(inbound.ShareAddr).value_or("");
}

}  // namespace changes
