#include "subscription/collect/reach.h"

#include "base/maps.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "net/address_guard.h"

namespace subscription {
namespace {

// Returns the bytes of an IP address, or "" for any other text.
std::string bytesOf(std::string_view host) {
  return net::Address::Parse(WithoutBrackets(host)).value_or(net::Address()).Bytes;
}

bool isLoopback(const std::string& bytes) {
  return bytes.size() == 4 ? bytes.front() == 127 : bytes == std::string(15, '\0') + '\1';
}

// False for "", for loopback and unspecified addresses, and for names that mean something only on one machine
// or among its containers, such as "localhost" and "backend". Private addresses count as routable.
bool isRoutable(std::string_view host) {
  const std::string bytes = bytesOf(host);
  if (bytes.empty()) return host.contains('.') && !LowerAscii(host).ends_with(".localhost");
  return !isLoopback(bytes) && bytes.find_first_not_of('\0') != bytes.npos;
}

bool isSocket(std::string_view listen) { return listen.starts_with('@') || listen.starts_with('/'); }

}  // namespace

bool ListenIsInternalOnly(std::string_view listen) { return isSocket(listen) || isLoopback(bytesOf(listen)); }

std::string PublicHost(const std::string& requestHost, const std::vector<std::string>& configured,
                       const std::function<std::string()>& ownHost) {
  const auto address = net::Address::Parse(WithoutBrackets(requestHost));
  const bool isPossible = isRoutable(requestHost);
  if (isPossible && !(address && net::IsBlockedIP(*address))) return requestHost;
  for (const std::string& name : configured)
    if (!name.empty()) return name;
  if (isPossible) return requestHost;
  const std::string own = ownHost();
  return own.empty() ? requestHost : own;  // without a network, nobody reaches it anyway
}

std::string ResolveInboundAddress(const Inbound& inbound, const store::NodeAddresses& nodes,
                                  const std::string& otherwise) {
  if (inbound.ShareAddrStrategy == "custom")
    if (std::string custom = Trim(inbound.ShareAddr); !custom.empty()) return custom;
  const bool listensInPublic = !isSocket(inbound.Listen) && isRoutable(inbound.Listen);
  if (listensInPublic && inbound.ShareAddrStrategy == "listen") return inbound.Listen;
  if (const auto node = ValueIn(nodes, inbound.NodeID.value_or(0))) return *node;
  return listensInPublic ? inbound.Listen : otherwise;
}

}  // namespace subscription
