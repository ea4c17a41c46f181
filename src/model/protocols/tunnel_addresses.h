// Addresses inside the tunnels of WireGuard and AmneziaWG inbounds, which share one address space. An entry
// is an address or a prefix; 10.0.0.5/24 claims all of 10.0.0.0/24, while 0.0.0.0/0 and ::/0 claim nothing.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

// Every entry as a prefix, each once, in their order. Blank ones are left out.
Result<std::vector<std::string>> NormalizeWireguardAllowedIPs(const std::vector<std::string>& entries);

bool IsPrefix(const std::string& text);

// Whether the address of an entry lies in a prefix. What doesn't read lies nowhere.
bool LiesIn(const std::string& entry, const std::string& prefix);

// The /24 around an IPv4 address, "" for other entries.
std::string WireguardAllocationBase(const std::string& entry);

// What is taken already. Quick with tens of thousands of entries.
class ClaimedAddresses {
 public:
  // The holder says who has them, as messages name it: "" for clients of the same inbound.
  void Claim(const std::vector<std::string>& entries, const std::string& holder = "");

  struct Overlap {
    std::string Entry;
    std::string Claimed;
    std::string Holder;
  };
  // The first entry that is taken, with the first claim that it meets.
  std::optional<Overlap> FindOverlap(const std::vector<std::string>& entries) const;

  // The lowest free address of a range but its first two, as a prefix. When an IPv4 range is full, the /16
  // around it may be searched as well.
  enum class Range { Fixed, MayWiden };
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
  std::map<Address, std::optional<Address>> reached_;  // by range: below it nothing gets free any more
};
