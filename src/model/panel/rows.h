// Rows in which the panel keeps its own state: settings, completed migrations, and which changes were made.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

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

// Says that the change of a request was made; see store/panel/made_changes.h.
struct MadeChange {
  std::string Digest;  // of the key that came with the request
  std::string Request;  // the digest of the request itself
  UnixMs MadeAt = 0;

  static constexpr const char* Table = "made_changes";
  static constexpr int GivenKey = 1;
  static std::span<const Field> Fields();
};
