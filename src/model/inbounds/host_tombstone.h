// A deleted host, for the clients that still name it.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct HostTombstone {
  std::int64_t HostId = 0;
  std::int64_t InboundId = 0;

  static constexpr const char* Table = "host_tombstones";
  static constexpr int GivenKey = 1;
  static std::span<const Field> Fields();
};
