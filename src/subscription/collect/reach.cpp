#include "subscription/collect/reach.h"

#include "base/host_port.h"
#include "base/text.h"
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

bool isSocket(std::string_view listen) { return listen.starts_with('@') || listen.starts_with('/'); }

}  // namespace

bool IsRoutableHost(std::string_view host) {
  const std::string bytes = bytesOf(host);
  if (bytes.empty()) return !host.empty();
  return !isLoopback(bytes) && bytes.find_first_not_of('\0') != bytes.npos;
}

bool ListenIsInternalOnly(std::string_view listen) { return isSocket(listen) || isLoopback(bytesOf(listen)); }

std::string PublicHost(const std::string& requestHost, const std::string& domain) {
  if (IsRoutableHost(requestHost)) return requestHost;
  if (!domain.empty()) return domain;
  return isLoopback(bytesOf(requestHost)) ? "localhost" : requestHost;
}

std::string ResolveInboundAddress(const Inbound& inbound, const store::NodeAddresses& nodes,
                                  const std::string& otherwise) {
  if (inbound.ShareAddrStrategy == "custom")
    if (std::string custom = Trim(inbound.ShareAddr); !custom.empty()) return custom;
  const bool listensInPublic = !isSocket(inbound.Listen) && IsRoutableHost(inbound.Listen);
  if (listensInPublic && inbound.ShareAddrStrategy == "listen") return inbound.Listen;
  if (const auto node = inbound.NodeID ? nodes.find(*inbound.NodeID) : nodes.end(); node != nodes.end())
    return node->second;
  return listensInPublic ? inbound.Listen : otherwise;
}

}  // namespace subscription
