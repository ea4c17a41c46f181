// Decides which addresses of a client exceed its IP limit. No input or output.
#pragma once

#include "model/traffic/ips.h"
#include "net/address_guard.h"

namespace changes {

// Addresses and networks that never count against a limit.
class IpLimitAllowlist {
 public:
  // `text` is a list with commas. Entries that are neither an address nor a prefix are ignored.
  explicit IpLimitAllowlist(std::string_view text = "");

  // Accepts an IPv6 address in brackets too, as the core reports it.
  bool Contains(std::string_view ip) const;

 private:
  struct Entry {
    net::Prefix Prefix;
    std::string Zone;  // of a single IPv6 address, such as "%eth0"
  };
  std::vector<Entry> entries_;
};

struct IpSelection {
  std::vector<ClientIpEntry> Recorded;  // the client's new list
  std::vector<ClientIpEntry> Candidates;  // the live addresses beyond the limit, oldest first
  std::int64_t KeptLive = 0;  // allowlisted addresses included
};

// Merges the addresses that are `observed` now into the `stored` ones, and takes out the oldest live ones
// until `limit` are left; 0 takes out none. An address is live if it is observed, whatever its time, or was
// seen less than 2 minutes ago, perhaps by a node. `now` is in Unix seconds.
IpSelection SelectIpsToBan(const std::vector<ClientIpEntry>& stored,
                           const std::vector<ClientIpEntry>& observed, std::int64_t limit,
                           const IpLimitAllowlist& allowlist, std::int64_t now);

}  // namespace changes
