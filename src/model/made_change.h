// Says that a request has made its change; see store/panel/made_changes.h.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"

struct MadeChange {
  std::string Digest;  // of the request
  UnixMs MadeAt = 0;

  static constexpr const char* Table = "made_changes";
  static constexpr int GivenKey = 1;  // the first column is the key
  static std::span<const Field> Fields();
};
