#include "changes/traffic/ip_selection.h"

#include <unordered_set>

#include "base/text.h"
#include "store/traffic/ips.h"

namespace changes {
namespace {

constexpr std::int64_t liveWindow = 120;  // seconds

// "fe80::1%eth0" becomes "fe80::1" and "%eth0".
std::pair<std::string_view, std::string_view> splitZone(std::string_view text) {
  const std::size_t zone = std::min(text.find('%'), text.size());
  return {text.substr(0, zone), text.substr(zone)};
}

// Makes a time unknown that lies ahead, as the clock has been set back since. Up to `liveWindow` is
// tolerated, because the clocks of nodes may differ.
std::vector<ClientIpEntry> withoutFuture(std::vector<ClientIpEntry> entries, std::int64_t now) {
  for (ClientIpEntry& entry : entries)
    if (entry.Timestamp - now > liveWindow) entry.Timestamp = 0;
  return entries;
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
  return address && std::ranges::any_of(entries_, [&](const Entry& entry) {
           return entry.Zone == parts.second && entry.Prefix.Contains(*address);
         });
}

IpSelection SelectIpsToBan(const std::vector<ClientIpEntry>& stored,
                           const std::vector<ClientIpEntry>& observed, std::int64_t limit,
                           const IpLimitAllowlist& allowlist, std::int64_t now) {
  // The core's time is when the address last opened a connection, so that of a long one may be hours old.
  const auto recent =
      store::MergeClientIpEntries(withoutFuture(stored, now), {}, now - store::ClientIpLifetime);
  std::vector<ClientIpEntry> merged = store::MergeClientIpEntries(recent, withoutFuture(observed, now), 0);
  if (limit <= 0) return {.Recorded = std::move(merged)};

  std::unordered_set<std::string_view> connected;
  for (const ClientIpEntry& entry : observed) connected.insert(entry.IP);
  SortClientIpEntries(merged);

  IpSelection selection;
  std::vector<ClientIpEntry>& counting = selection.Candidates;
  for (ClientIpEntry& entry : merged) {
    const bool isLive = connected.contains(entry.IP) || now - entry.Timestamp < liveWindow;
    const bool counts = isLive && !allowlist.Contains(entry.IP);
    if (isLive && !counts) ++selection.KeptLive;
    (counts ? counting : selection.Recorded).push_back(std::move(entry));
  }
  const std::int64_t kept = std::min<std::int64_t>(limit, std::ssize(counting));
  selection.KeptLive += kept;
  selection.Recorded.insert(selection.Recorded.end(), counting.end() - kept, counting.end());
  counting.erase(counting.end() - kept, counting.end());
  return selection;
}

}  // namespace changes
