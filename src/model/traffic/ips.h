// The addresses from which a client was seen.
#pragma once

#include "base/fields.h"

struct ClientIpEntry {
  std::string IP;
  std::int64_t Timestamp = 0;  // seconds

  static std::span<const Field> Fields();
};

void SortClientIpEntries(std::vector<ClientIpEntry>& entries);  // by time, then by address
std::string MarshalClientIpEntries(std::vector<ClientIpEntry>& entries);  // sorts them

struct InboundClientIps {
  std::int64_t Id = 0;
  std::string ClientEmail;
  RawJson Ips;  // a list of ClientIpEntry

  static constexpr const char* Table = "inbound_client_ips";
  static std::span<const Field> Fields();
};

// The addresses from which a client was seen on a node.
struct NodeClientIp {
  std::int64_t Id = 0;
  std::string NodeGuid;
  std::string Email;
  RawJson Ips;  // a list of ClientIpEntry

  static constexpr const char* Table = "node_client_ips";
  static std::span<const Field> Fields();
};
