/*
 * Parses the allowlist into prefixes with zones, and matches addresses against both parts.
 */
#include "base/text/text.h"
#include "changes/traffic/whereabouts.h"

namespace changes {
namespace {

// "fe80::1%eth0" becomes "fe80::1" and "%eth0".
std::pair<std::string_view, std::string_view> splitZone(std::string_view text) {
  // Without a "%", find() gives npos, which min() turns into the text's length, so the zone is
  // empty.
  const std::size_t zone = std::min(text.find('%'), text.size());
  return {text.substr(0, zone), text.substr(zone)};
}

}  // namespace

IpLimitAllowlist::IpLimitAllowlist(std::string_view text) {
  for (const std::string& entry : CommaList(text)) {
    const auto [network, zone] = splitZone(entry);
    if (const auto prefix = net::Prefix::Parse(network)) entries_.push_back({*prefix, std::string(zone)});
  }
}

bool IpLimitAllowlist::Contains(std::string_view ip) const {
  if (entries_.empty()) return false;
  if (ip.starts_with('[') && ip.ends_with(']')) ip = ip.substr(1, ip.size() - 2);
  const auto parts = splitZone(ip);
  const auto address = net::Address::Parse(parts.first);
  // Zones must be equal: the entry "fe80::1" doesn't cover "fe80::1%eth0", nor the other way
  // round.
  return address && std::ranges::any_of(entries_, [&](const Entry& entry) {
           return entry.Zone == parts.second && entry.Prefix.Contains(*address);
         });
}

}  // namespace changes
