// A balancer that subscriptions offer over several inbounds.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct SubBalancer {
  std::int64_t Id = 0;
  std::string Remark;
  std::string Strategy;  // "leastLoad", "leastPing", "random", "roundRobin"
  std::vector<std::int64_t> InboundIds;
  std::map<std::int64_t, double> MemberWeights;
  std::int64_t SortOrder = 1;
  bool Enabled = false;
  UnixMs CreatedAt = 0;
  UnixMs UpdatedAt = 0;

  static constexpr const char* Table = "sub_balancers";
  static std::span<const Field> Fields();
};
