// The IP addresses from which clients were seen, on this panel and on its nodes.
#pragma once

#include "base/json/fields.h"

// An address, and when it was last seen.
struct ClientIpEntry {
  std::string IP;
  std::int64_t Timestamp = 0;  // seconds

  static std::span<const Field> Fields();
};

// Sorts by time, oldest first, and then by address.
void SortClientIpEntries(std::vector<ClientIpEntry>& entries);

// Sorts the entries in place and returns them as a JSON array.
std::string MarshalClientIpEntries(std::vector<ClientIpEntry>& entries);

// The addresses of one client.
struct InboundClientIps {
  std::int64_t Id = 0;
  std::string ClientEmail;
  RawJson Ips;  // a list of ClientIpEntry
  std::int64_t ClearedAt = 0;  // seconds; what was seen until then isn't shown

  static constexpr const char* Table = "inbound_client_ips";
  static std::span<const Field> Fields();
};

// The addresses of one client on one node.
struct NodeClientIp {
  std::int64_t Id = 0;
  std::string NodeGuid;
  std::string Email;
  RawJson Ips;  // a list of ClientIpEntry

  static constexpr const char* Table = "node_client_ips";
  static std::span<const Field> Fields();
};
