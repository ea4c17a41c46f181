// The addresses from which a client was seen on a node.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct NodeClientIp {
  std::int64_t Id = 0;
  std::string NodeGuid;
  std::string Email;
  RawJson Ips;  // a list of ClientIpEntry

  static constexpr const char* Table = "node_client_ips";
  static std::span<const Field> Fields();
};
