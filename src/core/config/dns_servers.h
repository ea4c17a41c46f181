// The servers of a configuration's "dns" section that are in private networks or on this machine.
#pragma once

#include <map>
#include <set>

#include "base/json/json.h"

namespace core {

// Canonical IP addresses by port.
using DnsServersByPort = std::map<std::int64_t, std::set<std::string>>;

// Leaves out those with a name or a public address.
DnsServersByPort PrivateDnsServers(const json::value& dns);

}  // namespace core
