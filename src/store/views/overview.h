// What a report tells about each inbound. It reads neither settings nor entries, so its size doesn't grow
// with the clients.
#pragma once

#include <unordered_map>

#include "base/json/fields.h"
#include "base/time/time.h"
#include "db/handle.h"

namespace store {

struct InboundOverview {
  std::int64_t Id = 0;
  std::string Remark;
  std::string Protocol;
  std::int64_t Port = 0;
  bool Enable = false;
  std::int64_t Up = 0;  // bytes
  std::int64_t Down = 0;
  std::int64_t Total = 0;  // 0 is unlimited
  UnixMs ExpiryTime = 0;  // 0: never
  std::int64_t Clients = 0;  // not a column

  static constexpr const char* Table = "inbounds";
  static std::span<const Field> Fields();
};

// Returns all inbounds, ordered by id.
Result<std::vector<InboundOverview>> GetInboundOverviews(db::Handle& handle);

// Returns the remarks of all inbounds by their ids.
Result<std::unordered_map<std::int64_t, std::string>> GetInboundRemarks(db::Handle& handle);

// Returns nullopt if there is no such inbound.
Result<std::optional<InboundOverview>> FindInboundOverview(db::Handle& handle, std::int64_t id);

}  // namespace store
