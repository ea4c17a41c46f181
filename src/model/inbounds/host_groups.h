// Host groups: one set of settings for several addresses and several inbounds. A group is stored as one Host
// row for each pair of address and inbound; the API reads and writes whole groups.
#pragma once

#include "model/inbounds/hosts.h"

// `Port` is for the addresses that name none; 0 stands for the inbound's.
struct HostGroup : HostSettings {
  std::string GroupId;
  std::vector<std::int64_t> InboundIds;

  // Addresses or CIDR blocks, each with an optional port: "example.com", "[2001:db8::1]:443",
  // "10.0.0.0/24:443". An empty list or an empty address stands for the inbound's own address.
  std::vector<std::string> Hosts;

  static std::span<const Field> Fields();
};

// Returns the row's group id, or "fallback_" and the row's id if it has none. No row stores such a key.
std::string HostGroupKey(const Host& row);

// Expands a group into its rows, ordered by address and then by inbound. They have no ids and no times yet.
std::vector<Host> BuildHostRows(const std::string& groupId, const HostGroup& group);

// Folds rows into groups, ordered by sort order, remark and key. A group has the settings of its first row.
std::vector<HostGroup> GroupHosts(const std::vector<Host>& rows);

// Returns the rows that copy the hosts of a node's inbound to the master's inbound. They keep the node's
// group ids.
std::vector<Host> AdoptedHostRows(const std::vector<HostGroup>& groups, std::int64_t nodeInboundId,
                                  std::int64_t centralInboundId);

// Gives `rows` the ids and creation times of the `stored` rows that they replace, since clients refer to
// hosts by id. A row replaces one with its inbound, address and port, or else any other of its inbound; the
// rest keep the id 0. Returns the stored rows that are left over.
std::vector<Host> TakeOverHostIds(std::vector<Host>& rows, std::vector<Host> stored);
