// Addresses inside the tunnels of WireGuard and AmneziaWG inbounds, which share one address space.
//
// In this file an "entry" is one element of a client's allowedIPs: an address or a CIDR prefix. 10.0.0.5/24
// claims all of 10.0.0.0/24, while 0.0.0.0/0 and ::/0 claim nothing.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

// Rewrites every entry as a prefix and removes blank entries and duplicates, keeping the order. Fails for a
// malformed entry.
Result<std::vector<std::string>> NormalizeWireguardAllowedIPs(const std::vector<std::string>& entries);

// Returns the first IPv6 address among the entries, without its prefix length, or "" if there is none.
std::string FirstIPv6(const std::vector<std::string>& entries);

// Whether the text is an address with a prefix length.
bool IsPrefix(const std::string& text);

// Whether the entry's address is inside the prefix. False if either is malformed.
bool LiesIn(const std::string& entry, const std::string& prefix);

// Returns the /24 that contains an IPv4 entry, and "" for 0.0.0.0 and all other entries.
std::string WireguardAllocationBase(const std::string& entry);

// The set of addresses that are in use. Stays fast with tens of thousands of entries.
class ClaimedAddresses {
 public:
  // Marks the entries as used, skipping malformed ones. `holder` names their inbound in error messages; it is
  // "" for the inbound that is being changed.
  void Claim(const std::vector<std::string>& entries, const std::string& holder = "");

  struct Overlap {
    std::string Entry;  // the entry that was looked up
    std::string Claimed;  // the claimed entry that it overlaps
    std::string Holder;
  };

  // Returns the first entry that overlaps a claim, with the earliest such claim, or nullopt if all are free.
  std::optional<Overlap> FindOverlap(const std::vector<std::string>& entries) const;

  // Whether the enclosing /16 is searched when an IPv4 range is full.
  enum class Range { Fixed, MayWiden };

  // Returns the lowest free address in the prefix `base` ("" means 10.0.0.0/24) as a /32 or /128, skipping
  // the first two addresses of the range. Doesn't claim it. Fails if `base` is malformed or full.
  Result<std::string> AllocateWireguardAddress(const std::string& base, Range range);

 private:
  using Address = std::string;
  struct Claimant {
    std::size_t Order = 0;
    std::string Entry;
    std::string Holder;
  };
  struct Wide {
    Address First;
    Address Last;
    Claimant By;
  };

  const Claimant* findClaimant(const Address& first, const Address& last) const;
  std::optional<Address> lowestFree(const Address& first, const Address& last);

  std::map<Address, Claimant> hosts_;
  std::vector<Wide> wide_;
  std::size_t count_ = 0;
  std::map<Address, std::optional<Address>> reached_;  // by start of range: where the search resumes
};
