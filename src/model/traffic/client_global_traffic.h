// The traffic of a client as a master panel told it to this node.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct ClientGlobalTraffic {
  std::int64_t Id = 0;
  std::string MasterGuid;
  std::string Email;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
  UnixMs UpdatedAt = 0;  // written by the caller, never stamped

  static constexpr const char* Table = "client_global_traffics";
  static std::span<const Field> Fields();
};
