#include "web/client_address.h"

#include "base/text/host_port.h"
#include "base/text/text.h"
#include "net/address_guard.h"
#include "net/io/endpoint.h"

namespace web {
namespace {

// Returns the canonical text of an address, or "" if the text is not an address.
std::string canonical(std::string_view text) {
  const std::string_view zone = text.substr(std::min(text.find('%'), text.size()));
  const auto address = net::Address::Parse(text.substr(0, text.size() - zone.size()));
  return address ? address->Text() + std::string(zone) : "";
}

// With or without a port, "[::1]:80" and "10.0.0.1:80" too.
std::string extractAddress(std::string_view entry) {
  const std::string text = Trim(entry);
  if (std::string address = canonical(text); !address.empty()) return address;
  const auto parts = SplitHostPort(text);
  return parts ? canonical(parts->Host) : "";
}

// Returns the rightmost hop that is not a trusted proxy. An invalid hop ends the search.
std::string forwardedFor(const std::string& header, std::string_view trusted) {
  std::string client;
  const std::vector<std::string> hops = Split(header, ',');
  for (auto hop = hops.rbegin(); hop != hops.rend(); ++hop) {
    std::string address = extractAddress(*hop);
    if (address.empty()) break;
    client = std::move(address);
    if (!IsTrustedProxy(client, trusted)) break;
  }
  return client;
}

}  // namespace

bool IsTrustedProxy(std::string_view address, std::string_view trusted) {
  const auto parsed = net::Address::Parse(address.substr(0, address.find('%')));
  if (!parsed) return false;
  return std::ranges::any_of(Split(trusted, ','), [&](const std::string& entry) {
    const auto prefix = net::Prefix::Parse(Trim(entry));
    return prefix && prefix->Contains(*parsed);
  });
}

std::string ClientAddress(const Request& request, std::string_view trusted) {
  const std::string peer = extractAddress(request.RemoteAddress);
  if (peer.empty()) return "unknown";
  if (!IsTrustedProxy(peer, trusted)) return peer;
  const std::string real = extractAddress(request.JoinedHeader("X-Real-IP"));
  const std::string forwarded = forwardedFor(request.JoinedHeader("X-Forwarded-For"), trusted);
  if (!real.empty() && !forwarded.empty() && real != forwarded && !IsTrustedProxy(real, trusted)) return peer;
  if (!forwarded.empty()) return forwarded;
  return real.empty() ? peer : real;
}

std::string NetworkOf(const std::string& address) {
  const auto ip = net::Ip::Parse(address);
  return ip ? ip->Network().Text() : address;
}

std::vector<std::string> NetworksAround(const std::string& address) {
  const auto parsed = net::Address::Parse(address.substr(0, address.find('%')));
  if (!parsed) return {};
  std::vector<std::string> networks;
  for (const int bits : parsed->Bytes.size() == 4 ? std::vector{24} : std::vector{56, 48})
    networks.push_back(fmt::format("{}/{}", net::Prefix{*parsed, bits}.First().Text(), bits));
  return networks;
}

}  // namespace web
