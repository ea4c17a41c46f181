// The counters of a client that were last taken over from a node.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct NodeClientTraffic {
  std::int64_t Id = 0;
  std::int64_t NodeId = 0;
  std::string Email;
  std::int64_t Up = 0;
  std::int64_t Down = 0;

  static constexpr const char* Table = "node_client_traffics";
  static std::span<const Field> Fields();
};
