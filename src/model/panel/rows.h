// Rows in which the panel keeps its own state: settings and completed migrations.
#pragma once

#include "base/json/fields.h"

// One setting. Access it through store/panel/settings.h, which maintains one row per key.
struct Setting {
  std::int64_t Id = 0;
  std::string Key;
  std::string Value;

  static constexpr const char* Table = "settings";
  static std::span<const Field> Fields();
};

// A data migration that has run.
struct HistoryOfSeeders {
  std::int64_t Id = 0;
  std::string SeederName;

  static constexpr const char* Table = "history_of_seeders";
  static std::span<const Field> Fields();
};
