// Where an inbound hands connections that are not its own.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct InboundFallback {
  std::int64_t Id = 0;
  std::int64_t MasterId = 0;
  std::int64_t ChildId = 0;  // 0: Dest alone tells
  std::string Name;
  std::string Alpn;
  std::string Path;
  std::string Dest;
  std::int64_t Xver = 0;
  std::int64_t SortOrder = 0;

  static constexpr const char* Table = "inbound_fallbacks";
  static std::span<const Field> Fields();
};
