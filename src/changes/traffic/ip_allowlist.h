// Addresses and networks that never count against an IP limit.
#pragma once

#include <string>
#include <vector>

#include "net/address_guard.h"

namespace changes {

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

}  // namespace changes
