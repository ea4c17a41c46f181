// A data migration that has run.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct HistoryOfSeeders {
  std::int64_t Id = 0;
  std::string SeederName;

  static constexpr const char* Table = "history_of_seeders";
  static std::span<const Field> Fields();
};
